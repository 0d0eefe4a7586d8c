import type { MergeWay } from '../../shared/forge/forgeKinds.ts';
import { isFullCommitId } from './commitId.ts';
import { ForgeAllowanceSpent, ForgeError, type ForgeMergeUnconfirmed } from './failures.ts';
import type { ForgeChange, ForgeLocation, LastCheck } from './forge.ts';
import type { ForgeAnswer, ForgeClient, ForgeRequest } from './forgeClient.ts';
import { tookNoEffect } from './writeOutcome.ts';

/** For a change that comes from the person's fork: the people of the project that it goes to decide. */
export function refuseContribution({ source }: ForgeLocation): void {
  if (!source) return;
  const words =
    'This change is a contribution: the people of the project that it goes to merge it, not the app.';
  throw new ForgeError('refused', words, { beforeSend: true });
}

export interface MergeOrder {
  readonly change: ForgeChange & { readonly number: number };
  /** The approved version. */
  readonly head: string;
  readonly way: MergeWay;
  readonly lastCheck?: LastCheck | undefined;
}

/** Refuses a merge without a whole version, or in a way that wasn't read from the project. */
export function mergeOrder(
  label: string,
  change: ForgeChange,
  head: string,
  way: MergeWay | undefined,
  lastCheck?: LastCheck,
): MergeOrder {
  const { number } = change;
  if (way !== undefined && number !== undefined && isFullCommitId(head)) {
    return { change: { ...change, number }, head, way, lastCheck };
  }
  const missing =
    way === undefined ? 'the way to merge it was not read from the project' : 'it has no version';
  throw new ForgeError('refused', `${label} was not merged: ${missing}`, { beforeSend: true });
}

/** The words of a merge's commit: the title, and under it the plain summary, or the description where there is none. */
export function mergeMessage({ title, body, squashMessage }: ForgeChange): string {
  return [title, squashMessage ?? body].filter(Boolean).join('\n\n');
}

/** Refuses to merge a change that holds another version than the approved one. */
export function requireHead({ change, head }: MergeOrder, label: string, now: string): void {
  if (now === head) return;
  const words = `${label} was not merged: ${change.branch} moved past the approved version`;
  throw new ForgeError('refused', words, { beforeSend: true });
}

/** Sends a merge once, after the caller's last check. One that may have begun is only read back. */
export async function sendMerge(
  client: Pick<ForgeClient, 'send'>,
  request: ForgeRequest,
  lastCheck: LastCheck | undefined,
  unconfirmed: (cause: unknown) => ForgeMergeUnconfirmed,
): Promise<ForgeAnswer> {
  let left = false;
  const beforeSend = async () => {
    await lastCheck?.();
    left = true;
  };
  try {
    return await client.send({ ...request, beforeSend });
  } catch (error) {
    if (!left || tookNoEffect(error)) throw error;
    throw unconfirmed(error);
  }
}

/** Throws what a status means; after one that leaves it open, the merge may have been made. */
export function acceptMerge(
  client: Pick<ForgeClient, 'accept'>,
  request: ForgeRequest,
  answer: ForgeAnswer,
  unconfirmed: (cause: unknown) => ForgeMergeUnconfirmed,
): void {
  try {
    client.accept(request, answer);
  } catch (error) {
    if (error instanceof ForgeAllowanceSpent || tookNoEffect(error)) throw error;
    throw unconfirmed(error);
  }
}
