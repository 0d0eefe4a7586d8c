import { type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { named, type SettleRefusal } from '../../tasks/refusals.ts';
import { copyPlaceOf, type HeldWork } from '../../tasks/taskCopies.ts';
import type { TaskWorkStatus } from '../../workspace/workspace.ts';

/** Such as "2 commits not on the main branch and uncommitted edits"; empty where it holds nothing. */
export function heldWorkWords({ unlandedCommits: commits, dirty }: TaskWorkStatus): string {
  return [
    ...(commits > 0 ? [`${commits} commit${commits === 1 ? '' : 's'} not on the main branch`] : []),
    ...(dirty ? ['uncommitted edits'] : []),
  ].join(' and ');
}

/** Why nobody can say what the copy of a task holds. */
export function unreadCopyWords(task: TaskRecord): string {
  return copyPlaceOf(task).at === 'elsewhere'
    ? "its working copy lies on another computer, and can't be reached from here"
    : 'its working copy can not be read now';
}

/** Why the steerwright may not drop the task without the captain's yes: work would go that is nowhere else. */
export function heldWorkRefusal(task: TaskRecord, work: HeldWork): SettleRefusal | undefined {
  if (work === undefined) return undefined;
  const holds = work === null ? '' : heldWorkWords(work);
  if (work !== null && holds === '') return undefined;
  const handle = taskHandle(task);
  const why =
    work === null
      ? `${unreadCopyWords(task)}, so nobody can say that it holds nothing`
      : `its working copy holds ${holds}`;
  const args = { task_id: handle, mode: 'discard', confirm: true };
  return {
    refused: 'work-not-landed',
    task: named(task),
    tasks: [],
    ways: [{ label: "Drop it with its work, on the captain's yes", tool: 'settle_task', args }],
    text: `Cannot drop ${handle}: ${why}. Pass confirm once the captain agrees that it goes.`,
  };
}
