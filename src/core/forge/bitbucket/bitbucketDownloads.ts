import { randomUUID } from 'node:crypto';
import { Readable } from 'node:stream';
import { refusal } from '../api/apiRequest.ts';
import type { ApiAnswer, ApiRoute } from '../api/forgeApi.ts';
import { type ReleaseFile, thenClosed, UPLOAD_LIMIT_MS } from '../files/releaseFile.ts';
import type { BitbucketClient } from './bitbucketClient.ts';

/** Adds a file to the project's Downloads, which is where Bitbucket keeps what people release. */
export function sendToDownloads(
  client: BitbucketClient,
  { write, own, method, rest = '', path }: ApiRoute,
  file: ReleaseFile,
): Promise<ApiAnswer> {
  return thenClosed(file, async () => {
    if (!write || !own || method !== 'POST' || !/^downloads\/?$/i.test(rest)) {
      const place = "the repository's Downloads, at /repositories/{workspace}/{repo_slug}/downloads";
      throw refusal(`a release file goes only to ${place}`);
    }
    const { status, headers, text } = await client.send({
      method,
      path,
      ...formWith(file),
      timeLimitMs: UPLOAD_LIMIT_MS,
    });
    return { status, headers, body: text };
  });
}

/** A form with the file as its one part, sent as it is read. */
function formWith({ name, mediaType, size, stream }: ReleaseFile) {
  const boundary = `ambrovex-${randomUUID()}`;
  // As browsers write it, so that no name can end the header.
  const written = name.replace(/["\r\n]/g, (char) => encodeURIComponent(char));
  const head = Buffer.from(
    `--${boundary}\r\nContent-Disposition: form-data; name="files"; filename="${written}"\r\n` +
      `Content-Type: ${mediaType}\r\n\r\n`,
  );
  const tail = Buffer.from(`\r\n--${boundary}--\r\n`);
  async function* parts() {
    yield head;
    yield* stream;
    yield tail;
  }
  return {
    body: Readable.from(parts(), { objectMode: false }),
    headers: {
      'Content-Type': `multipart/form-data; boundary=${boundary}`,
      'Content-Length': String(head.length + size + tail.length),
    },
  };
}
