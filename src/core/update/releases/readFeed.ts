import { Readable } from 'node:stream';
import type { ReleaseSource } from '../../../shared/records/releaseSource.ts';
import type { UpdateChannel } from '../../../shared/records/updateChannel.ts';
import { readBoundedBody } from '../../common/boundedBody.ts';
import { feedFileUrl, PUBLIC_RELEASE_NAMES } from './releaseNames.ts';
import { parseUpdateTargets, type UpdateTarget } from './updateTargets.ts';

const FEED_FILE_MAX_BYTES = 1024 * 1024;
const FEED_ANSWER_MS = 30_000;

/** The release that a channel offers now; nothing when it has none yet. Rejects when nobody gave a readable answer. */
export async function readUpdateTarget(
  source: Pick<ReleaseSource, 'feedUrl'>,
  channel: UpdateChannel,
): Promise<UpdateTarget | undefined> {
  const name = PUBLIC_RELEASE_NAMES.targetsFile;
  const targets = parseUpdateTargets(await readFeedFile(source, name));
  if (!targets) throw new Error(`${name} is not what a reader may follow.`);
  return targets.targets[channel];
}

/** The parsed text of one file of the feed. */
export async function readFeedFile(source: Pick<ReleaseSource, 'feedUrl'>, name: string): Promise<unknown> {
  const address = feedFileUrl(source, name);
  const answer = await fetch(address, {
    cache: 'no-store',
    redirect: 'error',
    signal: AbortSignal.timeout(FEED_ANSWER_MS),
  });
  if (!answer.ok || !answer.body) throw new Error(`${address} answered ${answer.status}.`);
  const body = await readBoundedBody(Readable.fromWeb(answer.body), FEED_FILE_MAX_BYTES);
  return JSON.parse(body.toString());
}
