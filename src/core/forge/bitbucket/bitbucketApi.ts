/*
 * Puts Bitbucket's dialect together from the shared helpers for parsing, placing and calling.
 * `route` checks and places a request without sending it; `call` sends the path and copies the
 * next page's address from the body into a `link` header, which `nextPath` then turns back into a
 * path.
 */
import { z } from 'zod';
import { parseApiRequest } from '../api/apiRequest.ts';
import type { ForgeApi } from '../api/forgeApi.ts';
import { nextPagePath } from '../api/nextPagePath.ts';
import { type ApiOfNamed, placedByName } from '../api/placedByName.ts';
import { rawCall } from '../api/rawCall.ts';
import { withNextLink } from '../api/withNextLink.ts';
import { jsonOf } from '../forgeClient.ts';
import type { BitbucketClient } from './bitbucketClient.ts';
import { sendToDownloads } from './bitbucketDownloads.ts';
import { BITBUCKET_WRITES } from './bitbucketWrites.ts';

/**
 * Matched against what follows the project in the path: `pipelines/` fits, `pipelines/7` doesn't.
 */
const PIPELINES = /^pipelines\/?$/i;
const CREATED = 201;
const startedSchema = z.object({ build_number: z.number() });

/** How Bitbucket Cloud takes the crew's raw requests. It names the next page in its answer's body. */
export function bitbucketApi(client: BitbucketClient, project: ApiOfNamed): ForgeApi {
  const { place, apiBase, owner, name } = project;
  return {
    place,
    defaultPerPage: 10,
    perPageParam: 'pagelen',
    pageParam: 'page',
    writes: BITBUCKET_WRITES,
    // Both rules are needed: a branch such as `zw%2Fone` is one segment, and `pipelines/` keeps
    // its last slash.
    route: (method, path, bodyBytes) =>
      placedByName(parseApiRequest(method, path, bodyBytes, { holdPaths: true, endInSlash: true }), {
        ...{ area: 'repositories', owner, name, runs: PIPELINES },
      }),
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
