import { API_RESPONSE_MAX_BYTES } from '../api/apiLimits.ts';
import { type ApiShape, decodedSegment, parseApiRequest, refusal } from '../api/apiRequest.ts';
import type { ApiRoute, ForgeApi } from '../api/forgeApi.ts';
import { ForgeError } from '../failures.ts';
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

    async call(method, path, body) {
      const sent = body === undefined ? {} : { body };
      const answer = await client.send({
        method,
        path,
        ...sent,
        maxBytes: API_RESPONSE_MAX_BYTES,
        cut: true,
      });
      const { status, headers, text, isCut } = answer;
      if (status >= 300 && status < 400 && status !== 304) {
        throw new ForgeError('refused', 'It answered with a redirect, and none is followed.', { status });
      }
      return { status, headers, body: text, ...(isCut && { isCut }) };
    },

    withoutSecrets(body) {
      let isFound = false;
      const cleaned = JSON.parse(JSON.stringify(body), (key, value) => {
        if (key !== CLONE_TOKEN || !value) return value;
        isFound = true;
        return undefined;
      });
      if (!isFound) return { body };
      return { body: cleaned, note: `${CLONE_TOKEN}, a temporary clone credential, was left out.` };
    },
  };
}

/** The next page's path; one outside the API has none. */
export function nextPagePath(link: string | null, apiBase: string): string | null {
  const address = /<([^<>]*)>\s*;[^,]*\brel="next"/.exec(link ?? '')?.[1];
  const next = address === undefined ? null : URL.parse(address);
  const base = new URL(apiBase);
  const basePath = base.pathname.replace(/\/$/, '');
  if (next?.origin !== base.origin || !next.pathname.startsWith(`${basePath}/`)) return null;
  const path = next.pathname.slice(basePath.length);
  return path.toLowerCase() === '/graphql' ? null : path + next.search;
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

/** Letters, digits and the marks that never need it lose their percent-encoding. */
function withPlainLetters(segment: string): string {
  return segment.replace(/%[\da-f]{2}/gi, (code) => {
    const letter = String.fromCharCode(Number.parseInt(code.slice(1), 16));
    return /[\w.~-]/.test(letter) ? letter : code;
  });
}
