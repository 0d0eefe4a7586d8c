import { type ForgeKind, GITHUB_COM, kindByName } from '../forge/forgeKinds.ts';

/** The kinds of code host that a company runs on a host of its own. */
const PER_HOST_KINDS: ReadonlySet<string> = new Set(['gitlab', 'github-enterprise', 'bitbucket']);

/** The code host whose sign-in a row of the integrations is; nothing for any other row. */
// Waits for integrations.
export function forgeSignInHost(row: {
  readonly kind: string;
  readonly host?: string | undefined;
}): string | undefined {
  if (row.kind === 'github') return GITHUB_COM;
  return PER_HOST_KINDS.has(row.kind) ? row.host : undefined;
}

/** The sign-in that a card leads to: a host alone, or its kind, a colon and the host. */
export function forgeSignInTarget(words: string): { readonly host: string; readonly kind?: ForgeKind } {
  const [, named = '', host = words] = /^([a-z-]+):(.*\D.*)$/.exec(words) ?? [];
  const kind = named === 'github-enterprise' ? 'github' : kindByName(named);
  return { host, ...(kind && { kind }) };
}
