import { parseUrl } from '../../../shared/common/parseUrl.ts';
import { hostOfAddress } from '../../../shared/forge/forgeOf.ts';
import { decodedSegment } from '../api/apiRequest.ts';

const SHORT_SSH = /^[^@/\s]+@[^:/\s]+:(?!\/\/)(.+)$/;
const FULL_NAME = /^[\w.~-]+(?:\/[\w.-]+)+$/;
/** The addresses of a Bitbucket Data Center server, to clone from and to look at, have other words before the names. */
const ON_SERVER =
  /^(?:scm\/(?<key>[^/]+)|projects\/(?<shown>[^/]+)\/repos|users\/(?<person>[^/]+)\/repos)\/(?<name>[^/]+)/;

/**
 * The full name of the one project that a written name or address means; nothing when it names none exactly. Where
 * owners can be nested, every group belongs to it.
 */
export function exactName(written: string, nestedNamespace: boolean): string | undefined {
  const path = pathIn(written.trim());
  // What follows this on GitLab is a view of the project.
  const [project = ''] = nestedNamespace ? path.split('/-/') : [path];
  const segments = project.split('/').filter((segment) => segment !== '');
  const isAddress = path !== written.trim();
  // A page of the project can stand behind its name.
  const named = isAddress && !nestedNamespace ? ownerAndName(segments) : segments;
  const fullName = named.join('/').replace(/\.git$/, '');
  const hasItsLength = nestedNamespace || named.length === 2;
  return hasItsLength && FULL_NAME.test(fullName) ? fullName : undefined;
}

function ownerAndName(segments: readonly string[]): readonly string[] {
  const { key, shown, person, name } = ON_SERVER.exec(segments.join('/'))?.groups ?? {};
  return name === undefined ? segments.slice(0, 2) : [key ?? shown ?? `~${person}`, name];
}

/** Whether what was written could be on this host: an address names its own. */
export function couldBeOn(host: string, written: string): boolean {
  const named = pathIn(written.trim()) === written.trim() ? undefined : hostOfAddress(written);
  return named === undefined || named === host.toLowerCase().replace(/:\d+$/, '');
}

/** Case, spaces, dashes and underscores never tell names apart. */
export function sameLetters(name: string): string {
  return name.toLowerCase().replace(/[\s_-]/g, '');
}

function pathIn(written: string): string {
  const short = SHORT_SSH.exec(written)?.[1];
  if (short !== undefined) return short;
  const url = written.includes('://') ? parseUrl(written) : undefined;
  return url === undefined ? written : (decodedSegment(url.pathname) ?? url.pathname).slice(1);
}
