import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { updateDownloadChecksum, updateDownloadStopped } from '../../shared/i18n/messages.ts';
import { dataPath } from '../common/dataFolder.ts';
import { makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';
import type { ReleaseBuild } from './releases/builds.ts';
import { type UpdatePreparation, UpdateProblem } from './updateWay.ts';

/** No build comes near it, and a server that never ends can't fill the disk. */
const MAX_BYTES = 1024 ** 3;

/** Where a build lies while an update is under way. */
export function updatesIn(userData: string): string {
  return dataPath(userData, 'updates');
}

/**
 * Fetches a release's build, and answers its path. Whatever differs from what was published is gone again, with the whole
 * folder.
 */
export async function downloadBuild(
  { url, sha256 }: ReleaseBuild,
  userData: string,
  { signal, downloaded }: UpdatePreparation,
): Promise<string> {
  const folder = updatesIn(userData);
  await rm(folder, { recursive: true, force: true });
  makeOwnerOnlyFolder(folder);
  const file = join(folder, basename(new URL(url).pathname));
  const digest = createHash('sha256');
  try {
    const answer = await fetch(url, { signal });
    if (!answer.ok || !answer.body) throw new Error(`${url} answered ${answer.status}.`);
    const total = Number(answer.headers.get('content-length'));
    let received = 0;
    const counted = new TransformStream<Uint8Array, Uint8Array>({
      transform: (piece, controller) => {
        received += piece.length;
        if (received > MAX_BYTES) throw new Error(`${url} is larger than any build.`);
        digest.update(piece);
        if (total > 0) downloaded(Math.min((received / total) * 100, 100));
        controller.enqueue(piece);
      },
    });
    const sink = createWriteStream(file, { mode: 0o600 });
    await pipeline(Readable.fromWeb(answer.body.pipeThrough(counted)), sink, { signal });
  } catch (cause) {
    await rm(folder, { recursive: true, force: true });
    throw signal.aborted ? cause : new UpdateProblem(updateDownloadStopped, { cause });
  }
  if (digest.digest('hex') === sha256) return file;
  await rm(folder, { recursive: true, force: true });
  throw new UpdateProblem(updateDownloadChecksum);
}
