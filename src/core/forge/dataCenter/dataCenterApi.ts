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
import { thenClosed } from '../files/releaseFile.ts';
import { type DataCenterClient, withQuery } from './dataCenterClient.ts';
import type { ProjectKey } from './dataCenterRecords.ts';
import { DATA_CENTER_WRITES } from './dataCenterWrites.ts';
import { keepsNone } from './keepsNone.ts';

export const DATA_CENTER_DEFAULT_PAGE_LENGTH = 25;
/** The offset of a page's first item. */
export const DATA_CENTER_PAGE_PARAM = 'start';

/** The parts of the API whose writes the grammar knows; what another one does to the project is not the task's own. */
const KNOWN_PARTS: ReadonlySet<string> = new Set(['api', 'branch-utils', 'comment-likes', 'git', 'insights']);

export interface ApiOfProject {
  readonly place: string;
  readonly serverUrl: string;
  /** Nothing for an account without a project. */
  readonly project: ProjectKey | undefined;
}

/** How a Data Center server takes the crew's raw requests. It tells where the next page begins in its answer's body. */
export function dataCenterApi(client: DataCenterClient, options: ApiOfProject): ForgeApi {
  const { place, serverUrl, project } = options;
  return {
    place,
    defaultPerPage: DATA_CENTER_DEFAULT_PAGE_LENGTH,
    perPageParam: 'limit',
    pageParam: DATA_CENTER_PAGE_PARAM,
    writes: DATA_CENTER_WRITES,
    route: (method, path, bodyBytes) => parseDataCenterApiRequest(method, path, project, bodyBytes),
    nextPath: (link) => nextPagePath(link, serverUrl),
    call: async (method, path, body) =>
      withNextLink(await rawCall(client, method, path, body), ({ isLastPage, nextPageStart: start }) =>
        isLastPage === false && typeof start === 'number'
          ? serverUrl + withQuery(path, { [DATA_CENTER_PAGE_PARAM]: start })
          : undefined,
      ),
    sendFile: (_route, file) => thenClosed(file, async () => keepsNone(place)),
  };
}

/** Places a raw request, whose path is named whole, from "/rest" on. */
export function parseDataCenterApiRequest(
  method: string,
  path: string,
  project: ProjectKey | undefined,
  bodyBytes = 0,
): ApiRoute {
  return placed(parseApiRequest(method, path, bodyBytes, { holdPaths: true }), project);
}

function placed({ method, write, segments, query }: ApiShape, project: ProjectKey | undefined): ApiRoute {
  const [root, part = '', , projects, key, repos, slug] = segments.map(
    (segment) => decodedSegment(segment) ?? segment,
  );
  if (root !== 'rest') throw refusal('a path of this server begins with /rest/api/latest');
  const own =
    KNOWN_PARTS.has(part) &&
    projects === 'projects' &&
    repos === 'repos' &&
    key?.toLowerCase() === project?.key.toLowerCase() &&
    slug?.toLowerCase() === project?.slug;
  const search = query && `?${query}`;
  if (!own || project === undefined) {
    return { method, write, own: false, rerun: false, path: `/${segments.join('/')}${search}` };
  }
  const others = segments.slice(7).map(withPlainLetters);
  const spelled = ['projects', encodeURIComponent(project.key), 'repos', encodeURIComponent(project.slug)];
  const sent = ['rest', part, segments[2], ...spelled, ...others].join('/');
  // What belongs to another part than the main one says so.
  const rest = [...(part === 'api' ? [] : [part]), ...others].join('/');
  return { method, write, own, rerun: false, path: `/${sent}${search}`, rest };
}
