import { type ApiShape, decodedSegment, withPlainLetters } from './apiRequest.ts';
import type { ApiRoute } from './forgeApi.ts';

/** The API of a host whose paths name a project's owner and its name. */
export interface ApiOfNamed {
  readonly place: string;
  readonly apiBase: string;
  /** Empty for an account without a project. */
  readonly owner: string;
  readonly name: string;
}

export interface NamedProject extends Pick<ApiOfNamed, 'owner' | 'name'> {
  /** What a path to any project begins with, such as "repos". */
  readonly area: string;
  /** What runs its checks when it is sent there, from the project's own part of the path on. */
  readonly runs: RegExp;
}

/** Places a raw request at such a host, which takes the names in any case. */
export function placedByName(
  { method, write, segments, query }: ApiShape,
  { area, owner, name, runs }: NamedProject,
): ApiRoute {
  const [first, ofOwner, named] = segments.map((segment) => decodedSegment(segment)?.toLowerCase());
  const search = query && `?${query}`;
  const own =
    first === area && name !== '' && ofOwner === owner.toLowerCase() && named === name.toLowerCase();
  if (!own) return { method, write, own, rerun: false, path: `/${segments.join('/')}${search}` };
  const rest = segments.slice(3).map(withPlainLetters).join('/');
  const path = `/${area}/${owner}/${name}${rest && `/${rest}`}${search}`;
  return { method, write, own, rerun: method === 'POST' && runs.test(rest), path, rest };
}
