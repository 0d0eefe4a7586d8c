/*
 * Uploads a file to an existing release: it checks the route, settles the file's name in the
 * query, and streams the bytes through the client it is given. All of it runs inside `thenClosed`,
 * so a refusal passes through there just as an upload does.
 */
import { refusal } from '../api/apiRequest.ts';
import type { ApiAnswer, ApiRoute } from '../api/forgeApi.ts';
import { type ReleaseFile, thenClosed, UPLOAD_LIMIT_MS } from '../files/releaseFile.ts';
import type { ForgeClient } from '../forgeClient.ts';

const ASSETS = /^releases\/\d+\/assets$/;

/** Adds a file to a release that is there. GitHub takes the bytes at its upload address, under the release's own path. */
export function sendToGitHubRelease(
  uploads: Pick<ForgeClient, 'send'>,
  route: ApiRoute,
  file: ReleaseFile,
): Promise<ApiAnswer> {
  return thenClosed(file, async () => {
    // Checked before anything is sent. The pattern must match the whole rest: `releases/12/assets`
    // passes, `releases/latest/assets` and `releases/12` don't.
    if (!route.own || route.method !== 'POST' || !ASSETS.test(route.rest ?? '')) {
      const form = '/repos/{owner}/{repo}/releases/{id}/assets?name={file}';
      throw refusal(`a file goes only to a release of this project, by POST at ${form}`);
    }
    // Splits at the first question mark only, and the group keeps what follows it: `a?name=x?y`
    // gives `a` and `name=x?y`.
    const [place = '', written = ''] = route.path.split(/\?(.*)/s);
    const query = new URLSearchParams(written);
    // A name written in the route wins; a missing or empty one gives way to the file's own.
    if (!query.get('name')) query.set('name', file.name);
    const { status, headers, text } = await uploads.send({
      method: 'POST',
      path: `${place}?${query}`,
      body: file.stream,
      headers: { 'Content-Type': file.mediaType, 'Content-Length': String(file.size) },
      timeLimitMs: UPLOAD_LIMIT_MS,
    });
    return { status, headers, body: text };
  });
}
