import type { SECRET_READS } from '../../shared/records/secretBring.ts';

/** How deep a JSON source may nest before it is refused. */
export const JSON_DEPTH_MAX = 64;
/** The largest value that is taken for a secret. */
const VALUE_BYTES = 256 * 1024;

export type CannotBring = 'empty' | 'too-large' | 'not-text';
/** Values by name, or why one can't be brought. The values are text that the caller doesn't keep. */
export type ReadValues = ReadonlyMap<string, { readonly value: string } | { readonly cannot: CannotBring }>;

/** Reads the named secrets out of what a tool said; nothing where the whole source can't be trusted. */
export function readSource(
  bytes: Uint8Array,
  reads: (typeof SECRET_READS)[number],
  names: readonly string[] | undefined,
  trims = false,
): ReadValues | undefined {
  const text = textOf(bytes);
  if (text === undefined) return;
  const found =
    reads === 'value'
      ? new Map([[names?.[0] ?? '', text.replace(/\r?\n$/, '')]])
      : reads === 'json'
        ? jsonFields(text, names ?? [])
        : reads === 'env0'
          ? pairs(text.split('\0'))
          : pairs(envLines(text));
  if (!found) return;
  const wanted = names ? new Set(names) : undefined;
  return new Map(
    [...found]
      .filter(([name]) => wanted?.has(name) ?? true)
      .map(([name, value]) => [name, checked(trims && typeof value === 'string' ? value.trim() : value)]),
  );
}

function checked(value: unknown): { readonly value: string } | { readonly cannot: CannotBring } {
  if (typeof value !== 'string' || value.includes('\0')) return { cannot: 'not-text' };
  if (value === '') return { cannot: 'empty' };
  return Buffer.byteLength(value) > VALUE_BYTES ? { cannot: 'too-large' } : { value };
}

function textOf(bytes: Uint8Array): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return;
  }
}

function pairs(entries: Iterable<string>): ReadonlyMap<string, string> {
  return new Map(
    [...entries].flatMap((entry) => {
      const at = entry.indexOf('=');
      return at > 0 ? [[entry.slice(0, at), entry.slice(at + 1)] as const] : [];
    }),
  );
}

const ENV_LINE =
  /^[ \t]*(?:export[ \t]+)?([A-Za-z_][\w.-]*)[ \t]*=[ \t]*(?:"((?:[^"\\]|\\[\s\S])*)"[^\n]*|'([^']*)'[^\n]*|([^\n]*))$/gm;
const ESCAPES: Readonly<Record<string, string>> = { n: '\n', r: '\r', t: '\t' };

/** Each line as a name and its value; one in quotation marks may go over several lines. */
function* envLines(text: string): Iterable<string> {
  for (const [, name, double, single, bare = ''] of text.replaceAll('\r\n', '\n').matchAll(ENV_LINE)) {
    const value =
      double?.replace(/\\([\s\S])/g, (_, letter: string) => ESCAPES[letter] ?? letter) ??
      single ??
      bare.replace(/[ \t]+#.*$/, '').trimEnd();
    yield `${name}=${value}`;
  }
}

/**
 * The wanted fields of one JSON object. A name that stands there twice is ambiguous, and refuses all of it: readers differ
 * in which one they take.
 */
function jsonFields(text: string, names: readonly string[]): ReadonlyMap<string, unknown> | undefined {
  if (!isShallow(text)) return;
  const seen = new Set<string>();
  let isAmbiguous = false;
  try {
    const value: unknown = JSON.parse(text);
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return;
    for (const name of topNames(text)) {
      isAmbiguous ||= seen.has(name);
      seen.add(name);
    }
    if (isAmbiguous) return;
    const fields = new Map(Object.entries(value));
    return new Map(names.flatMap((name) => (fields.has(name) ? [[name, fields.get(name)] as const] : [])));
  } catch {
    return;
  }
}

const TOKENS = /"(?:[^"\\]|\\.)*"|[{}[\],:]/gs;

function isShallow(text: string): boolean {
  let depth = 0;
  for (const [token] of text.matchAll(TOKENS)) {
    if (token === '{' || token === '[') depth += 1;
    if (token === '}' || token === ']') depth -= 1;
    if (depth > JSON_DEPTH_MAX) return false;
  }
  return true;
}

/** The names of an object's own fields, as they stand in a text that is known to be JSON. */
function* topNames(text: string): Iterable<string> {
  let depth = 0;
  let last = '';
  for (const [token] of text.matchAll(TOKENS)) {
    if (token === ':' && depth === 1) yield JSON.parse(last) as string;
    if (token === '{' || token === '[') depth += 1;
    if (token === '}' || token === ']') depth -= 1;
    last = token;
  }
}
