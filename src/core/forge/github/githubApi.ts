/*
 * Adapts GitHub's REST API to `ForgeApi`, through which raw requests are routed and sent. A
 * request is first parsed and then placed, which marks whether it is the project's own and whether
 * it reruns something. `startedRun` and `startsRun` rely on those marks and on the rest of the
 * path to tell which requests set a run going.
 */
import { z } from 'zod';
import { type ApiShape, decodedSegment, parseApiRequest, refusal } from '../api/apiRequest.ts';
import type { ApiRoute, ForgeApi } from '../api/forgeApi.ts';
import { nextPagePath } from '../api/nextPagePath.ts';
import { type ApiOfNamed, placedByName } from '../api/placedByName.ts';
import { rawCall, withoutField } from '../api/rawCall.ts';
import { type ForgeClient, jsonOf } from '../forgeClient.ts';
import { sendToGitHubRelease } from './githubReleases.ts';
import { GITHUB_WRITES } from './githubWrites.ts';

const RERUN = /^actions\/(?:runs\/[^/]+\/rerun(?:-failed-jobs)?|jobs\/[^/]+\/rerun)$/;
const OF_RUN = /^actions\/runs\/(\d+)\/rerun/;
const DISPATCH = /^actions\/workflows\/[^/]+\/dispatches$/;
const CLONE_TOKEN = 'temp_clone_token';

const startedSchema = z.object({ workflow_run_id: z.number() });

/** How GitHub takes the crew's raw requests. Files of releases go to an address of their own. */
export function githubApi(client: ForgeClient, uploads: ForgeClient, project: ApiOfNamed): ForgeApi {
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
    look: (path) => rawCall(client, 'GET', path, undefined, true),
    sendFile: (route, file) => sendToGitHubRelease(uploads, route, file),
    startedRun: ({ own, rerun, rest = '' }, { status, body }) => {
      if (!own || status < 200 || status >= 300) return undefined;
      // A rerun's number is read from its path: `actions/runs/7/rerun` gives 7. The path of a
      // job's rerun holds no run, so the resulting `NaN` becomes `undefined`.
      if (rerun) return Number(OF_RUN.exec(rest)?.[1]) || undefined;
      // A dispatch path names only the workflow, so the run's number has to come from the answer;
      // a body that does not fit the schema gives `undefined`.
      return DISPATCH.test(rest)
        ? startedSchema.safeParse(jsonOf({ text: body })).data?.workflow_run_id
        : undefined;
    },
    startsRun: ({ own, method, rest = '' }) => own && method === 'POST' && DISPATCH.test(rest),
    withoutSecrets: (body) => withoutField(body, CLONE_TOKEN, 'a temporary clone credential'),
  };
}

function placed(shape: ApiShape, { owner, name }: ApiOfNamed): ApiRoute {
  const [first = '', , repo] = shape.segments;
  // `/repos/acme` has no third segment and stops here, before placement by owner and name.
  if (decodedSegment(first) === 'repos' && repo === undefined) {
    throw refusal("a project's path begins with /repos/{owner}/{repo}");
  }
  return placedByName(shape, { area: 'repos', owner, name, runs: RERUN });
}
