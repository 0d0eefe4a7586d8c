import { type KnownForgeHost, kindOfHost } from '../../shared/forge/forgeKinds.ts';
import { forgeOf, forgePlace } from '../../shared/forge/forgeOf.ts';
import { ForgeAuthRequiredError } from './failures.ts';

/** What git says when a host wants a sign-in, or another one. */
const WANTS_SIGN_IN =
  /could not read (?:Username|Password)|Authentication failed|returned error: 401|HTTP Basic: Access denied/i;

/**
 * The sign-in that git lacked for an address, where the app can have one: with a host that it knows, and not over ssh,
 * whose keys are the person's own.
 */
export function forgeAuthRequired(
  address: string,
  gitFailure: string,
  known: readonly KnownForgeHost[] = [],
): ForgeAuthRequiredError | undefined {
  if (!/^https?:/i.test(address) || !WANTS_SIGN_IN.test(gitFailure)) return undefined;
  const { host } = forgeOf(address, known);
  const kind = host && kindOfHost(host, known);
  if (!host || !kind) return undefined;
  const place = forgePlace({ kind, host }) ?? host;
  return new ForgeAuthRequiredError(`${place} wants a sign-in for ${address}.`, host, place);
}
