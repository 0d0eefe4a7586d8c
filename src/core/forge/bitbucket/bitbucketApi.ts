import { z } from 'zod';
import {
  type ApiShape,
  decodedSegment,
  parseApiRequest,
  refusal,
  withPlainLetters,
} from '../api/apiRequest.ts';
import type { ApiRoute, ForgeApi } from '../api/forgeApi.ts';
import { nextPagePath } from '../api/nextPagePath.ts';
import { rawCall } from '../api/rawCall.ts';
import { withNextLink } from '../api/withNextLink.ts';
import { jsonOf } from '../forgeClient.ts';
import type { BitbucketClient } from './bitbucketClient.ts';
import { sendToDownloads } from './bitbucketDownloads.ts';
import { BITBUCKET_WRITES } from './bitbucketWrites.ts';

const PIPELINES = /^pipelines\/?$/i;
const CREATED = 201;
const startedSchema = z.object({ build_number: z.number() });

export interface ApiOfProject {
  readonly place: string;
  readonly apiBase: string;
  /** Empty for an account without a project. */
  readonly owner: string;
  readonly name: string;
}

/** How Bitbucket Cloud takes the crew's raw requests. It names the next page in its answer's body. */
export function bitbucketApi(client: BitbucketClient, project: ApiOfProject): ForgeApi {
  const { place, apiBase } = project;
  return {
    place,
    defaultPerPage: 10,
    perPageParam: 'pagelen',
    pageParam: 'page',
    writes: BITBUCKET_WRITES,
    route: (method, path, bodyBytes) =>
      placed(parseApiRequest(method, path, bodyBytes, { holdPaths: true, endInSlash: true }), project),
    nextPath: (link) => nextPagePath(link, apiBase),
    call: async (method, path, body) =>
      withNextLink(await rawCall(client, method, path, body), ({ next }) =>
        typeof next === 'string' ? next : undefined,
      ),
    sendFile: (route, file) => sendToDownloads(client, route, file),
    startedRun: ({ own, method, rest = '' }, { status, body }) =>
      own && method === 'POST' && PIPELINES.test(rest) && status === CREATED
        ? startedSchema.safeParse(jsonOf({ text: body })).data?.build_number
        : undefined,
  };
}

function placed({ method, write, segments, query }: ApiShape, project: ApiOfProject): ApiRoute {
  const [first, owner, name] = segments.map((segment) => decodedSegment(segment) ?? segment);
  const search = query && `?${query}`;
  if (first === 'repositories' && write && !name) {
    throw refusal("a project's path begins with /repositories/{workspace}/{repo_slug}");
  }
  const own =
    first === 'repositories' &&
    project.name !== '' &&
    owner?.toLowerCase() === project.owner.toLowerCase() &&
    name?.toLowerCase() === project.name.toLowerCase();
  if (!own) return { method, write, own, rerun: false, path: `/${segments.join('/')}${search}` };
  const rest = segments.slice(3).map(withPlainLetters).join('/');
  const path = `/repositories/${project.owner}/${project.name}${rest && `/${rest}`}${search}`;
  return { method, write, own, rerun: method === 'POST' && PIPELINES.test(rest), path, rest };
}
