/** What one line of a discovery program says. */
export type Sighting =
  | { readonly kind: 'added'; readonly name: string; readonly where: string }
  | { readonly kind: 'removed'; readonly name: string; readonly where: string }
  | { readonly kind: 'reached'; readonly name?: string; readonly at: string }
  | { readonly kind: 'refused'; readonly isDenied: boolean };

/** kDNSServiceErr_PolicyDenied: the person hasn't let the app see the local network. */
const POLICY_DENIED = -65_570;
const HOST = /^(?!-)[\w.-]{1,253}$/;

/** A line of `dns-sd`, whose names run to the end of the line and may hold blanks. */
export function dnsSdSighting(line: string): Sighting | undefined {
  const error = /(?:Error code|call failed) (-?\d+)/.exec(line)?.[1];
  if (error !== undefined) return { kind: 'refused', isDenied: Number(error) === POLICY_DENIED };
  const [, sign, where, name] = /^\s*\S+\s+(Add|Rmv)\s+\S+\s+(\d+)\s+\S+\s+\S+\s+(\S.*)$/.exec(line) ?? [];
  if (where !== undefined && name !== undefined) {
    return { kind: sign === 'Add' ? 'added' : 'removed', name, where };
  }
  return reached(/can be reached at (\S+?)\.?:\d+/.exec(line)?.[1]);
}

/** A line of `avahi-browse --parsable`: a sign, then fields between semicolons, their odd characters as numbers. */
export function avahiSighting(line: string): Sighting | undefined {
  const [sign, network = '', protocol = '', named = '', , , host] = line.split(';');
  const name = unescaped(named);
  const where = `${network} ${protocol}`;
  if (sign === '+') return { kind: 'added', name, where };
  if (sign === '-') return { kind: 'removed', name, where };
  return sign === '=' ? reached(host, name) : undefined;
}

function reached(at: string | undefined, name?: string): Sighting | undefined {
  // It goes into an address that is dialled.
  return at !== undefined && HOST.test(at)
    ? { kind: 'reached', at, ...(name !== undefined && { name }) }
    : undefined;
}

function unescaped(text: string): string {
  const bytes = text.replace(/\\(\d{3})|\\(.)/g, (_, code: string | undefined, sign: string) =>
    code === undefined ? encodeURIComponent(sign) : `%${Number(code).toString(16).padStart(2, '0')}`,
  );
  try {
    return decodeURIComponent(bytes.replace(/%(?![\da-f]{2})/gi, '%25'));
  } catch {
    return text;
  }
}
