import {
  type ApiShape,
  decodedSegment,
  parseApiRequest,
  refusal,
  withPlainLetters,
} from '../api/apiRequest.ts';
import type { ApiRoute, ForgeApi } from '../api/forgeApi.ts';
import { nextPagePath } from '../api/nextPagePath.ts';
import { rawCall, withoutField } from '../api/rawCall.ts';
import type { ForgeClient } from '../forgeClient.ts';
import { GITHUB_WRITES } from './githubWrites.ts';

const RERUN = /^actions\/(?:runs\/[^/]+\/rerun(?:-failed-jobs)?|jobs\/[^/]+\/rerun)$/;
const CLONE_TOKEN = 'temp_clone_token';

export interface ApiOfProject {
  readonly place: string;
  readonly apiBase: string;
  /** Empty for an account without a project. */
  readonly owner: string;
  readonly name: string;
}

/** How GitHub takes the crew's raw requests. */
export function githubApi(client: ForgeClient, project: ApiOfProject): ForgeApi {
  const { place, apiBase } = project;
  return {
    place,
    defaultPerPage: 30,
    perPageParam: 'per_page',
    pageParam: 'page',
    writes: GITHUB_WRITES,
    route: (method, path, bodyBytes) => placed(parseApiRequest(method, path, bodyBytes), project),
    nextPath: (link) => nextPagePath(link, apiBase),

    call: (method, path, body) => rawCall(client, method, path, body),
    withoutSecrets: (body) => withoutField(body, CLONE_TOKEN, 'a temporary clone credential'),
  };
}

function placed({ method, write, segments, query }: ApiShape, project: ApiOfProject): ApiRoute {
  const [first, owner, name, ...others] = segments.map((segment) => decodedSegment(segment) ?? segment);
  const search = query && `?${query}`;
  if (first === 'repos' && name === undefined) {
    throw refusal("a project's path begins with /repos/{owner}/{repo}");
  }
  const own =
    first === 'repos' &&
    project.name !== '' &&
    owner?.toLowerCase() === project.owner.toLowerCase() &&
    name?.toLowerCase() === project.name.toLowerCase();
  if (!own) {
    return { method, write, own, rerun: false, path: `/${segments.join('/')}${search}` };
  }
  const rest = segments.slice(3).map(withPlainLetters).join('/');
  const path = `/repos/${project.owner}/${project.name}${rest && `/${rest}`}${search}`;
  return { method, write, own, rerun: method === 'POST' && RERUN.test(others.join('/')), path, rest };
}
