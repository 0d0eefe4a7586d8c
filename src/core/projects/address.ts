import { parseUrl } from '../../shared/common/parseUrl.ts';
import type { KnownForgeHost } from '../../shared/forge/forgeKinds.ts';
import { forgeOf, forgePlace } from '../../shared/forge/forgeOf.ts';
import { projectsAddressHoldsPassword } from '../../shared/i18n/messages.ts';

const WEB = /^https?:$/;
/** What code hosts write before their keys; such a word stands for a password wherever it is put. */
const HOST_KEY = /^(?:gh[oprsu]_|github_pat_|glpat-|ATBB|ATCTT|x-token-auth$|oauth2$)/;

/** One text for one repository, in whichever of its forms the address is written. */
export function addressKey(address: string, known: readonly KnownForgeHost[]): string {
  const { kind, host = '', owner = '', name = '' } = forgeOf(address, known);
  if (kind === 'none') return localPath(address);
  // Code hosts take "Acme/Web" and "acme/web" for one; of another server nobody knows, and its port may be another's.
  if (kind !== 'git') return `${host}/${owner}/${name}`.toLowerCase();
  return `${host}:${parseUrl(address)?.port ?? ''}/${owner}/${name}`;
}

/** The name of the address's repository, such as "web" of "https://host/acme/web.git". */
export function repositoryName(address: string): string {
  return forgeOf(address).name ?? localPath(address).split(/[/\\]/).at(-1) ?? '';
}

/** Refuses an address that carries a password or a key: git would save it in the clear. */
export function refuseSignInIn(address: string): void {
  const url = parseUrl(address);
  if (url === undefined || (url.password === '' && !HOST_KEY.test(url.username))) return;
  const place = forgePlace(forgeOf(address)) ?? url.hostname;
  throw new Error(projectsAddressHoldsPassword({ place }));
}

/** The address as it is kept and shown: a person's own git settings can carry a sign-in in it. */
export function withoutSignIn(address: string): string {
  const url = parseUrl(address);
  if (url === undefined || (url.username === '' && url.password === '')) return address;
  const user = WEB.test(url.protocol) ? '' : `${url.username}@`;
  return address.replace(/^([^:]+:\/\/)[^/]*@/, `$1${user}`);
}

function localPath(address: string): string {
  const path = address.trim().replace(/^file:\/\//, '');
  return path.replace(/[/\\]+$/, '').replace(/(?:[/\\]\.git|\.git)$/, '');
}
