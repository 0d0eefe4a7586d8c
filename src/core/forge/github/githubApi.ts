import { type ApiShape, decodedSegment, parseApiRequest, refusal } from '../api/apiRequest.ts';
import type { ApiRoute, ForgeApi } from '../api/forgeApi.ts';
import { nextPagePath } from '../api/nextPagePath.ts';
import { type ApiOfNamed, placedByName } from '../api/placedByName.ts';
import { rawCall, withoutField } from '../api/rawCall.ts';
import type { ForgeClient } from '../forgeClient.ts';
import { GITHUB_WRITES } from './githubWrites.ts';

const RERUN = /^actions\/(?:runs\/[^/]+\/rerun(?:-failed-jobs)?|jobs\/[^/]+\/rerun)$/;
const CLONE_TOKEN = 'temp_clone_token';

/** How GitHub takes the crew's raw requests. */
export function githubApi(client: ForgeClient, project: ApiOfNamed): ForgeApi {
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

function placed(shape: ApiShape, { owner, name }: ApiOfNamed): ApiRoute {
  const [first = '', , repo] = shape.segments;
  if (decodedSegment(first) === 'repos' && repo === undefined) {
    throw refusal("a project's path begins with /repos/{owner}/{repo}");
  }
  return placedByName(shape, { area: 'repos', owner, name, runs: RERUN });
}
