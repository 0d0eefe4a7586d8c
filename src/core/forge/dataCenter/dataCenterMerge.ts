import type { MergeWay } from '../../../shared/forge/forgeKinds.ts';
import { ForgeBaseMoved, ForgeError, ForgeMergeUnconfirmed } from '../failures.ts';
import type { PutInResult } from '../forge.ts';
import { jsonOf } from '../forgeClient.ts';
import { acceptMerge, type MergeOrder, mergeMessage, requireHead, sendMerge } from '../sendMerge.ts';
import { beforeSending } from '../writeOutcome.ts';
import { type DataCenterClient, wordsOf } from './dataCenterClient.ts';
import { type DataCenterPull, pullSchema } from './dataCenterRecords.ts';

/** How the server calls each way to merge. */
export const STRATEGIES: Readonly<Record<MergeWay, string>> = {
  squash: 'squash',
  rebase: 'rebase-no-ff',
  merge: 'no-ff',
};

/** The server's answer when the pull request changed since that version, or can't be merged. */
const REFUSED = 409;
const OUT_OF_DATE = /PullRequestOutOfDateException/;

export interface MergedPull {
  readonly place: string;
  /** The pull request's path on the server. */
  readonly path: string;
  readonly read: () => Promise<DataCenterPull>;
}

/** Merges a pull request at the version that is read right before: the server refuses any other. */
export async function mergeAtDataCenter(
  client: DataCenterClient,
  { place, path, read }: MergedPull,
  order: MergeOrder,
): Promise<PutInResult> {
  const { change, way, lastCheck } = order;
  const label = `#${change.number}`;
  const { version, fromRef, title, description } = await beforeSending(read());
  requireHead(order, label, fromRef.latestCommit);
  const message = mergeMessage({ ...change, title, body: description ?? '' });
  const body = { version, message, strategyId: STRATEGIES[way], autoSubject: false };
  const request = { method: 'POST', path: `${path}/merge?version=${version}`, body };
  const unconfirmed = (cause?: unknown) => {
    const words = `${place} was asked to merge ${label} and has not said that it did`;
    return new ForgeMergeUnconfirmed(words, undefined, { cause });
  };
  const answer = await sendMerge(client, request, lastCheck, unconfirmed);
  if (answer.status === REFUSED) {
    const words = `Nothing was merged: ${wordsOf(jsonOf(answer)) ?? `${label} changed meanwhile`}`;
    // A push, or only other words on the pull request, made its version an older one.
    if (OUT_OF_DATE.test(answer.text)) throw new ForgeBaseMoved(words, { status: REFUSED });
    throw new ForgeError('refused', words, { status: REFUSED });
  }
  acceptMerge(client, request, answer, unconfirmed);
  const merged = pullSchema.safeParse(jsonOf(answer)).data;
  const sha = merged?.properties?.mergeCommit?.id;
  if (merged?.id !== change.number || merged.state !== 'MERGED' || sha === undefined) throw unconfirmed();
  return { sha };
}
