/*
 * Words what is said of batches, without reading or keeping any state. Lines for Activity are
 * handed on to the message functions of the i18n module, which get the project, the batch's label
 * and whatever else the sentence names; lines for crewmates, pull requests and hosts are English
 * strings put together here. Callers pass in the finished facts, and a `reason` goes into the
 * middle of a sentence, so it has to read on after "because".
 */
import {
  batchFormed,
  batchMerged,
  batchNoWay,
  batchQueued,
  batchRetried,
  batchStuck,
  batchTrialFailed,
  batchUnanswered,
  batchUnreadable,
  feedBatchMergedOne,
} from '../../shared/i18n/messages.ts';

interface Named {
  readonly project: string;
  /** The batch's pull request, as its host labels it. */
  readonly label: string;
}

/** What is said of batches: lines in Activity in the reader's language, and English for crewmates and hosts. */
export const BATCH_WORDS = {
  formed: (batch: Named, count: number) => batchFormed({ ...batch, count }),
  // A single change has a message of its own that takes no count; a count of 0 or of 2 and more
  // goes into the counted one.
  merged: (batch: Named, count: number) =>
    count === 1 ? feedBatchMergedOne({ ...batch }) : batchMerged({ ...batch, count }),
  noWay: (batch: Named) => batchNoWay({ ...batch }),
  queued: (batch: Named, host: string) => batchQueued({ ...batch, host }),
  retried: (batch: Named) => batchRetried({ ...batch }),
  // The message takes one string, so `['build', 'lint']` goes in as "build, lint".
  trialFailed: (batch: Named, checks: readonly string[]) =>
    batchTrialFailed({ ...batch, checks: checks.join(', ') }),
  unanswered: (batch: Named, host: string) => batchUnanswered({ ...batch, host }),
  stuck: (project: string, reason: string) => batchStuck({ project, reason }),
  unreadable: (project: string) => batchUnreadable({ project }),

  leftOut: (reason: string) => `Left out of its batch because ${reason}.`,
  clashLeft: () => 'The change that it clashed with has left the batch, so it goes in line again.',
  // The version is cut to its first ten characters for reading; a shorter one stays whole.
  rebuild: (reason: string, batch: string) =>
    `To be built anew on version ${batch.slice(0, 10)} of the open batch, because ${reason}.`,
  ended: 'The batch is no longer held at that version. Read where it stands now before you answer again.',
  notCarried:
    'The batch no longer carries all of these changes. Read where it stands now before you answer again.',
  leftSince: 'Changes have left the batch since, so the held version does not merge as it is.',
  unconfirmed: (host: string) => `${host} was asked to merge it and has not said whether it did.`,
  staysOpen:
    'Its open batch could not be closed, so where its changes go stays as it is. Try again in a while.',
  moved: "the project's address changed",
  notTaken: (host: string, words: string) => `${host} does not take it: ${words}`,
  foreign: 'Its branch holds commits that this app did not push.',
  // Said where no check is at fault, so it names a missing review as a possible cause only.
  blocked: (host: string) =>
    `All its checks passed, and ${host} does not let it merge yet. A review may be missing.`,
  refused: (host: string) => `${host} had begun to merge it and refused it.`,
  outOfQueue: (host: string) => `${host} took it out of its merge queue without merging it.`,
  longStory: 'Its story is too long to stand here.',
  superseded: (label: string, url: string) => `This change was merged with ${label}: ${url}`,
} as const;

/** Why a project can't have batches. */
export const SQUASH_ONLY_WORDS =
  'This project allows only squash merges, which would turn all changes of a batch into one commit. Allow rebase merges or merge commits there first.';

/** Why a project of somebody else's can't. */
export const CONTRIBUTION_WORDS =
  'This project belongs to somebody else, who takes contributions one by one, so they can not go in together.';
