import { refusal } from '../api/apiRequest.ts';
import type { ApiAnswer, ApiRoute } from '../api/forgeApi.ts';
import { rawCall } from '../api/rawCall.ts';
import { ForgeError } from '../failures.ts';
import { type ReleaseFile, thenClosed, UPLOAD_LIMIT_MS } from '../files/releaseFile.ts';
import { unlessNotFound } from '../unlessNotFound.ts';
import type { GitLabClient } from './gitlabClient.ts';

/** The package of the project in which GitLab keeps the files that its releases link to. */
const PACKAGE = 'release-files';
const RELEASE = /^(\/projects\/[^/]+)\/releases\/([^/?]+)$/;

/** Adds a file to a release that is there: GitLab keeps it in a package, and the release links to it. */
export function sendToRelease(
  client: GitLabClient,
  { place, apiBase }: { readonly place: string; readonly apiBase: string },
  route: ApiRoute,
  file: ReleaseFile,
): Promise<ApiAnswer> {
  return thenClosed(file, async () => {
    const [, project = '', tag = ''] = (route.own && RELEASE.exec(route.path)) || [];
    if (!route.write || tag === '') {
      throw refusal('a file goes only to a release of this project, at /projects/{id}/releases/{tag}');
    }
    if ((await unlessNotFound(client.json({ path: route.path }))) === undefined) {
      const words = `The release ${decodeURIComponent(tag)} was not found on ${place}, so the file stays here`;
      throw new ForgeError('not-found', words, { beforeSend: true });
    }
    const version = packageName(decodeURIComponent(tag));
    const kept = `${project}/packages/generic/${PACKAGE}/${version}/${packageName(file.name)}`;
    const { status, headers, text } = await client.send({
      method: 'PUT',
      path: kept,
      body: file.stream,
      headers: { 'Content-Type': file.mediaType, 'Content-Length': String(file.size) },
      timeLimitMs: UPLOAD_LIMIT_MS,
    });
    if (status < 200 || status >= 300) return { status, headers, body: text };
    const link = { name: file.name, url: `${apiBase}${kept}`, link_type: 'other' };
    return rawCall(client, 'POST', `${route.path}/assets/links`, JSON.stringify(link));
  });
}

/** GitLab's packages know only these characters. */
function packageName(name: string): string {
  return name.replace(/[^\w.+-]/g, '-');
}
