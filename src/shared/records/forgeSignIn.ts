// Waits for the integrations.

import { GITHUB_COM } from '../forge/forgeKinds.ts';

/** The kinds of code host that a company runs on a host of its own. */
const PER_HOST_KINDS: ReadonlySet<string> = new Set(['gitlab', 'github-enterprise']);

/** The code host whose sign-in a row of the integrations is; nothing for any other row. */
export function forgeSignInHost(row: {
  readonly kind: string;
  readonly host?: string | undefined;
}): string | undefined {
  if (row.kind === 'github') return GITHUB_COM;
  return PER_HOST_KINDS.has(row.kind) ? row.host : undefined;
}
