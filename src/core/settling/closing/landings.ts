/*
 * Merges a task's branch into the project folder on this computer and then closes the task as
 * landed. The work is read step by step, with a refusal at the first thing that stands in the way,
 * and the awaited reads all come before one last look at the live record. That look, the verdict
 * and the start of the merge follow each other without an await, so what was checked still holds
 * when the merge begins. The close comes only after the merge has succeeded, and writes its
 * evidence through a callback.
 */
import { existsSync } from 'node:fs';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { isClosedTask, type MergeActor, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import { copyPlaceOf } from '../../tasks/taskCopies.ts';
import { firstGitError } from '../../workspace/landing.ts';
import type { TaskCopy } from '../../workspace/workspace.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { SettleAsk, SettleOutcome } from '../settlingCore.ts';
import { type VerdictHost, verdictOn } from '../verdict/gatherMergeFacts.ts';
import { unreadCopyWords } from './heldWork.ts';
import { mergeRefusal } from './mergeRefusal.ts';
import { closeActor, mergeAskOf, refused } from './settleChecks.ts';

type Host = VerdictHost &
  Pick<SettleServiceHost, 'changes' | 'closings' | 'crew' | 'taskCopies' | 'workspace'>;

/** Brings finished work into the folder where the captain keeps its project, and closes its task. */
export class Landings {
  readonly #host: Host;

  constructor(host: Host) {
    this.#host = host;
  }

  /** Where the ask names a version, the work is brought in only while it is at that. */
  async land(task: TaskRecord, ask: SettleAsk): Promise<SettleOutcome> {
    const { tasks, taskCopies, workspace, repoOf, crew } = this.#host;
    const { id: taskId, branch, repoId } = task;
    const handle = taskHandle(task);
    // Noted before the first await, as the mark that `#lastLook` compares with; taken later, it
    // would miss a change made during the reads.
    const { generation } = tasks.policiesOf(task);
    // The registered place of the project goes before the one on the task, which serves where no
    // project is found.
    const repoDir = repoOf(task)?.path ?? task.repoDir;
    if (branch === '') return refused(`Cannot merge: ${handle} has no branch of its own.`);
    if (!existsSync(repoDir))
      return refused(await crew.inPlaceWork.folderMissing(repoId ?? '', 'land', task));
    const copy = { branch, repoDir };
    const work = await taskCopies.heldWork(task);
    if (copyPlaceOf(task).at === 'elsewhere') {
      // What was committed there since the last turn comes here first.
      const isHere = work !== null && (await taskCopies.branchHead(task).catch(() => null)) !== null;
      // Both reads have to succeed: the copy must be readable and its branch must have a head
      // here. A failed lookup of the branch counts as no head.
      if (!isHere) {
        return refused(`Cannot merge ${handle}: ${unreadCopyWords(task)}.`, {
          plain: 'its work lies on another computer',
        });
      }
    }
    // Edits alone are refused because nothing would go in. With 2 unlanded commits and edits
    // besides, the merge goes on with the commits and the answer mentions the edits; without
    // either, this check doesn't stop it.
    if (work?.dirty && work.unlandedCommits === 0) {
      return refused(
        `Cannot merge: ${handle} has committed nothing that is not in the project yet, and its working copy holds uncommitted edits.`,
        { plain: 'its work is not committed' },
      );
    }
    // The merge takes the branch and not the copy, so commits made elsewhere in the copy would be
    // left behind while the task is closed as landed.
    if (!(await this.#isOnBranch(taskId, copy))) {
      return refused(
        `Cannot merge: the working copy of ${handle} is at a commit other than its branch ${branch}, which is all that would go in. Its crewmate brings its commits there first.`,
        { plain: 'its work lies on another branch' },
      );
    }
    // Read after the checks above, so that the verdict judges the version the branch has now. Null
    // becomes undefined, which is how an unknown head is passed on.
    const head = (await workspace.branchHead(repoDir, branch)) ?? undefined;
    const stopped = this.#lastLook(taskId, generation);
    if (stopped) return refused(`Cannot merge: ${stopped}.`, { plain: stopped });
    const [reason] = verdictOn(this.#host, taskId, { ...mergeAskOf('land', ask), seen: { head } });
    // Has to come before the refusal, which resolves the task anew and so describes it with the
    // head that was just seen.
    if (reason?.gate === 'version') tasks.delivery.recordCheckFacts(taskId, { headSha: head });
    if (reason) return mergeRefusal(tasks.graph.mustResolve(taskId), reason, 'land');
    // A failure becomes a string with its secrets blacked out, and the type of `landed` then tells
    // failure from success. The raw error must not get into the refusal, which is shown.
    const landed = await workspace
      .landTaskWork(copy, { subject: this.storyOf(task)?.title })
      .catch((error: unknown) => redactSecretWords(errorWords(error)));
    if (typeof landed === 'string') {
      // The short form takes the first git error in the words, or all of them where none is found.
      return refused(`Cannot merge: ${landed}`, { plain: firstGitError(landed) || landed });
    }
    await this.#close(taskId, landed.mode, ask.actor);
    // Rests on the reading from before the merge.
    const left = work?.dirty
      ? ' Uncommitted edits of its working copy were not merged; the project keeps them out of sight.'
      : '';
    return { ok: true, text: `Merged ${handle} "${task.title}" into ${landed.into}.${left}` };
  }

  /** Whether the task's branch is what its working copy has committed; a copy that is gone holds nothing else. */
  async #isOnBranch(
    taskId: string,
    { repoDir, branch }: Pick<TaskCopy, 'branch' | 'repoDir'>,
  ): Promise<boolean> {
    const { changes, workspace } = this.#host;
    const committed = await changes.committedHead(taskId).catch(() => undefined);
    // The branch head is read again here, so a branch that moved since the copy was first looked
    // at is compared as it stands.
    return committed === undefined || committed === (await workspace.branchHead(repoDir, branch));
  }

  /** What came about while the work was looked at, and stops it from going in. */
  #lastLook(taskId: string, generation: number): string | undefined {
    // Synchronous on purpose, and on a record resolved anew: an await in here would let the task
    // change again before the merge starts.
    const { tasks, crew } = this.#host;
    const task = tasks.graph.mustResolve(taskId);
    if (crew.sessions.isClosing) return 'the app is closing';
    if (isClosedTask(task)) return 'its task was closed';
    if (crew.sessions.conversationBusy(taskId)) return 'its crewmate went on working';
    return tasks.policiesOf(task).generation === generation
      ? undefined
      : 'its merges were left to the captain to decide';
  }

  /** The story that the work goes in under, where no change of a code host carries one. */
  storyOf({ id, pendingSettle, delivery }: TaskRecord): { readonly title: string } | undefined {
    // A title kept with the pending settle wins over the current presentation, so a later edit
    // doesn't change the subject of a merge that already has one.
    const kept = pendingSettle?.story?.title;
    if (typeof kept === 'string') return { title: kept };
    return delivery?.presentation && this.#host.stories.readyPresentation(id);
  }

  #close(taskId: string, landedMode: string, actor: MergeActor = 'steerwright'): Promise<boolean> {
    const { closings, tasks, now } = this.#host;
    const by = closeActor(actor);
    // The work is in, whatever was filed under the task meanwhile.
    const close = { status: 'done', reason: 'landed', actor: by, leavesParts: true } as const;
    // The landed mode and the time of the merge go on the record before the follow-up steps are
    // activated, so those start from a task that already reads as merged.
    return closings.closeTask(taskId, close, () => {
      tasks.delivery.recordChangeEvidence(taskId, { landedMode, mergedAt: now() });
      tasks.delivery.activateRequiredActions(taskId);
      tasks.delivery.activateAfterMergeSteps(taskId, by);
    });
  }
}
