/*
 * Translates between a task's approved change and the batches of its project. In one direction it
 * puts together the record that a batch carries, from the task, its published story and the
 * unmerged work below it. In the other it turns the change's place in the batches into an answer
 * for whoever asked for the merge, or into an instruction for the crewmate. ChangeMerge uses the
 * first to join or revise a batch and the second to report how the change stands.
 */
import { said, saidLine } from '../../../shared/i18n/said.ts';
import type { BatchChange, BatchPlace } from '../../../shared/records/batch.ts';
import { storyRevision } from '../../../shared/records/changeStory.ts';
import { coveringApproval } from '../../../shared/records/mergeApproval.ts';
import { BATCH_WAITING_WORDS } from '../../../shared/words/batches.ts';
import type { Forge } from '../../forge/forge.ts';
import { nameFor } from '../../git/naming.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { MergeOutcome } from '../settlingCore.ts';

type Host = Pick<SettleServiceHost, 'namingRule' | 'stories' | 'tasks'>;

/** A task's change as its project's batch carries it, told by the story that is confirmed at that version. */
export function batchChangeOf(
  { namingRule, stories, tasks }: Host,
  taskId: string,
  head: string,
  at: number,
): BatchChange {
  const task = tasks.graph.mustResolve(taskId);
  const ledger = stories.ledger(taskId);
  // The published revision counts, not a later draft. Without a story the title falls back to the
  // task's own title under the naming rule, and a missing commit message becomes an empty body.
  const story = storyRevision(ledger, ledger?.published?.revision);
  // When the task builds on another whose work is still unmerged, that one's id, branch and head
  // travel along, so the record says what has to come before it.
  const below = tasks.graph.unmergedBuiltOn(task);
  const { prNumber: number } = task.delivery ?? {};
  return {
    taskId,
    branch: task.branch,
    head,
    title: story?.title ?? nameFor(task.title, namingRule()),
    body: stories.commitMessage(taskId) ?? '',
    at,
    ...(number !== undefined && { number }),
    ...(below && { after: below.task.id, base: below.branch, baseHead: below.head }),
  };
}

/** The same for a version that an approval covers, whose time is the change's place in line. */
export function approvedChange(host: Host, taskId: string, head: string): BatchChange {
  // Callers come with a head that an approval covers. Without one the time falls back to 0, which
  // lies before any real approval in the line.
  const { at = 0 } = coveringApproval(host.tasks.get(taskId)?.delivery, head) ?? {};
  return batchChangeOf(host, taskId, head, at);
}

/** What its crewmate does about an approved version that no batch takes as it is; nothing for one that is on its way. */
export function stepAfterBatch(place: BatchPlace, head: string): string | undefined {
  // Undefined for a change that is waiting, merged or still on its way in a batch, and that
  // undefined is passed on below as "nothing to do".
  const why = whyNotTaken(place);
  // A version that brought nothing to the batch has nothing to mend, so the crewmate is asked to
  // report that instead of pushing again.
  if (place.state === 'left-out' && place.kind === 'nothing') {
    return `${why} If all of your work is in there already, say so to the steerwright and end your turn.`;
  }
  return (
    why &&
    `${why} Mend it in a new version, push that, and say with check_change conflictRepair from ${head} what it changed: the approval then covers it, or the captain decides anew.`
  );
}

function whyNotTaken(place: BatchPlace): string | undefined {
  switch (place.state) {
    case 'sent-back':
      return 'Its batch sent that version back, and no other takes it.';
    case 'left-out':
      return `That version was left out of its batch because ${place.reason}.`;
    case 'failed':
      return `The checks of the held batch failed with that version: ${place.checks.join(', ')}.`;
    case 'in-batch': {
      const { alone, hold } = place;
      // A failure is put down to this change when it was alone in the batch. Alone and held for
      // checks ['lint'] gives "The checks of its batch failed: lint."; with others beside it the
      // same hold gives undefined, as any of them may have caused it.
      const isOwnFailure = alone && hold?.reason === 'checks';
      return isOwnFailure ? `The checks of its batch failed: ${hold.checks.join(', ')}.` : undefined;
    }
    default:
      return undefined;
  }
}

/** How an approved change stands in its project's batches, as the answer to a merge. */
export function batchOutcome(forge: Pick<Forge, 'label' | 'place'>, place: BatchPlace): MergeOutcome {
  // Only a merged change answers with ok true; the other states name a `stop`. There is no
  // default, so a new state of BatchPlace has to get its own case here.
  switch (place.state) {
    case 'merged': {
      const { head, sha, number, at } = place.receipt;
      const fills = { batch: forge.label({ number }), place: forge.place };
      const { text: line, said: lineSaid } = saidLine(said('mergedWithBatch', fills));
      return { ok: true, text: `${line}.`, line, lineSaid, receipt: { head, sha, at } };
    }
    case 'waiting': {
      const waits = BATCH_WAITING_WORDS.toLowerCase();
      const text = `Approved and in line: ${waits}. The change merges with this project's next batch, as one commit of its own.`;
      return { ok: false, text, plain: waits, stop: 'queue' };
    }
    case 'in-batch':
      return inBatch(forge, place);
    case 'failed': {
      const text = `Cannot merge yet - the checks of the held batch failed with this fix: ${place.checks.join(', ')}. Its crewmate mends it in a new version.`;
      return { ok: false, text, plain: 'the checks of its batch failed', notGreen: true, stop: 'checks' };
    }
    case 'left-out': {
      const text = `Cannot merge: the change was left out of its batch because ${place.reason}.`;
      // Everything but a conflict is reported as 'moved', the kind 'nothing' included.
      return { ok: false, text, plain: place.reason, stop: place.kind === 'conflict' ? 'conflict' : 'moved' };
    }
    case 'sent-back': {
      // The sentence adds its own full stop, so one at the end of the reason is dropped: "Breaks
      // login." would otherwise end in two.
      const reason = place.sendBack.reason.replace(/\.$/, '');
      const text = `Cannot merge: the change was sent back from its batch: ${reason}.`;
      return { ok: false, text, plain: `its batch sent it back: ${reason}`, stop: 'moved' };
    }
  }
}

function inBatch(
  forge: Pick<Forge, 'label'>,
  { number, hold, alone }: Extract<BatchPlace, { readonly state: 'in-batch' }>,
): MergeOutcome {
  // A batch may not have a number yet; it is then called "its batch" in the text.
  const label = number === undefined ? 'its batch' : forge.label({ number });
  // The same condition as in whyNotTaken. The two must agree, or the captain would read of a
  // failure that the crewmate isn't told to mend.
  if (alone && hold?.reason === 'checks') {
    const text = `Cannot merge yet - the checks of its batch, ${label}, failed: ${hold.checks.join(', ')}. Its crewmate reads them there and repairs the change in a new version.`;
    return { ok: false, text, plain: 'the checks of its batch failed', notGreen: true, stop: 'checks' };
  }
  // Reached as well when the checks failed but other changes are in the batch: this one still
  // counts as queued.
  const state = hold ? 'which is held' : 'whose checks run';
  const text = `Approved, and in its project's batch ${label}, ${state}. It merges with that.`;
  return { ok: false, text, plain: 'it merges with its batch', stop: 'queue' };
}
