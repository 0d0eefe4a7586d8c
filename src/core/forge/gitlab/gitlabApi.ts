/*
 * Turns raw requests to GitLab into routes that say whether they write, rerun something or belong
 * to the task's own project. Shared parsing comes first, then the project's segment is compared
 * with the full name and respelled from it. Links to a next page go through the same comparison,
 * so a followed page is placed like the first. The object built here ties this to the client's
 * calls, file uploads and the removal of a secret field.
 */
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
import type { GitLabClient } from './gitlabClient.ts';
import { sendToRelease } from './gitlabReleases.ts';
import { GITLAB_WRITES } from './gitlabWrites.ts';

/**
 * Matched against the whole path behind the project, without a leading slash: "jobs/7/retry" fits,
 * "pipelines/9/cancel" doesn't.
 */
const RERUN = /^(?:jobs\/[^/]+\/(?:retry|play)|pipelines\/[^/]+\/retry)$/;
const RUNNERS_TOKEN = 'runners_token';

export interface ApiOfProject {
  readonly place: string;
  readonly apiBase: string;
  /** Nothing for an account without a project. */
  readonly fullName: string | undefined;
}

/** How GitLab takes the crew's raw requests. */
export function gitlabApi(client: GitLabClient, { place, apiBase, fullName }: ApiOfProject): ForgeApi {
  return {
    place,
    defaultPerPage: 20,
    perPageParam: 'per_page',
    pageParam: 'page',
    writes: GITLAB_WRITES,
    route: (method, path, bodyBytes) => parseGitLabApiRequest(method, path, fullName, bodyBytes),
    nextPath: (link) => nextGitLabPagePath(link, apiBase, fullName),
    call: (method, path, body) => rawCall(client, method, path, body),
    sendFile: (route, file) => sendToRelease(client, { place, apiBase }, route, file),
    // Creating a pipeline is the singular "pipeline"; retrying one is a rerun instead.
    startsRun: ({ own, method, rest }) => own && method === 'POST' && rest === 'pipeline',
    withoutSecrets: (body) => withoutField(body, RUNNERS_TOKEN, 'the key to add runners with'),
  };
}

/** Places a raw request. One to another project, or about no project, is never the task's own. */
export function parseGitLabApiRequest(
  method: string,
  path: string,
  fullName: string | undefined,
  bodyBytes = 0,
): ApiRoute {
  return placed(parseApiRequest(method, path, bodyBytes, { holdPaths: true }), fullName);
}

/** The next page's path, in which the task's project is spelled as everywhere. */
export function nextGitLabPagePath(
  link: string | null,
  apiBase: string,
  fullName: string | undefined,
): string | null {
  const next = nextPagePath(link, apiBase);
  // Without a next page nothing matches, the project stays empty and the null is returned as it
  // is.
  const [, project = '', rest = ''] = /^\/projects\/([^/?]+)(.*)$/s.exec(next ?? '') ?? [];
  return isNamed(project, fullName) ? `/projects/${encodeURIComponent(fullName)}${rest}` : next;
}

function placed({ method, write, segments, query }: ApiShape, fullName: string | undefined): ApiRoute {
  const [first = '', project = '', ...others] = segments;
  const isOfProject = decodedSegment(first) === 'projects';
  // Holds for other projects too. "acme%2Fsite" passes, but "acme%252Fsite" has "%25" and is
  // refused.
  if (isOfProject && /%(?!2f)/i.test(project)) {
    throw refusal(`"${project}" holds an encoded character: a project is its full name with "%2F" in it`);
  }
  const search = query && `?${query}`;
  if (!isOfProject || !isNamed(project, fullName)) {
    return { method, write, own: false, rerun: false, path: `/${segments.join('/')}${search}` };
  }
  // The same rest is tested for a rerun and put into the path, so what is judged is what is sent.
  const rest = others.map(withPlainLetters).join('/');
  const path = `/projects/${encodeURIComponent(fullName)}${rest && `/${rest}`}${search}`;
  return { method, write, own: true, rerun: method === 'POST' && RERUN.test(rest), path, rest };
}

/** GitLab takes a project's name in any case for the same. */
function isNamed(segment: string, fullName: string | undefined): fullName is string {
  // A segment that can't be decoded gives undefined, which equals no name.
  return fullName !== undefined && decodedSegment(segment)?.toLowerCase() === fullName.toLowerCase();
}
