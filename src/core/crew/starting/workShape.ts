import { isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import type { SpawnIntent } from '../../../shared/records/taskIntent.ts';
import type { Deliverable, WorkShape } from '../../../shared/records/workShape.ts';
import { isInPlace } from '../../tasks/workInPlace.ts';

const ANSWERS: readonly string[] = ['retrieval', 'research', 'plan', 'reproduce', 'review'];
const CHANGES: readonly string[] = ['implement', 'fix', 'chore'];

/** What work of a kind hands back. Where nobody knows the kind, only work that may change nothing is an answer. */
export function deliverableFor(
  intent: Pick<SpawnIntent, 'constraints'> | null,
  kind: string | undefined,
): Deliverable {
  if (kind !== undefined && ANSWERS.includes(kind)) return 'answer';
  if (kind !== undefined && CHANGES.includes(kind)) return 'change';
  return intent?.constraints?.some((constraint) => constraint.kind === 'read-only') ? 'answer' : 'change';
}

/** What a task hands back: as it was stamped, else as its kind says. A review reads, and ships nothing. */
export function deliverableOf({ shape, intent }: Pick<TaskRecord, 'shape' | 'intent'>): Deliverable {
  if (shape?.deliverable) return shape.deliverable;
  return deliverableFor(intent, shape?.review_of === undefined ? shape?.kind : 'review');
}

/** Whether the work is a change on a branch of its own. What is done in the captain's own folder has none. */
export function isOwnChange(task: Pick<TaskRecord, 'shape' | 'intent'>): boolean {
  return deliverableOf(task) === 'change' && !isInPlace(task);
}

/** Whether its crewmate brings the change to a merge card. A program goes on from the branches of its parts. */
export function isHandedIn(task: Pick<TaskRecord, 'shape' | 'intent'>): boolean {
  return isOwnChange(task) && !task.shape?.program_part;
}

/** The outside issue of the task that work is built on, which the work knows of and doesn't close by itself. */
export function issueFromBasis(basis: Pick<TaskRecord, 'shape'> | undefined): WorkShape['issue'] {
  return basis?.shape?.issue;
}

/** Refuses work on another task's commits in a project that doesn't have them. */
export function refuseOtherProject(
  task: TaskRecord,
  field: 'branch_from' | 'review_of',
  repoId: string | null,
): void {
  if (task.repoId === repoId) return;
  const way = task.repoId === null ? 'leave repo_id out' : `pass repo_id ${task.repoId}`;
  throw new Error(
    `${field} ${taskHandle(task)} works in another project, so its commits are not there: ${way}.`,
  );
}

/** Work that another task starts from; refuses one whose work isn't there to start from. */
export function branchFromSource(
  tasks: { resolve(reference: string): TaskRecord | undefined },
  reference: string,
  repoId: string | null,
): TaskRecord {
  const source = tasks.resolve(reference);
  if (source === undefined) {
    throw new Error(`Unknown task "${reference}" in branch_from. Use a task id from crew_status.`);
  }
  const key = taskHandle(source);
  refuseOtherProject(source, 'branch_from', repoId);
  if (source.deviceId !== null && !isClosedTask(source)) {
    throw new Error(
      [
        `branch_from ${key}'s working copy is on another computer, so nothing here can branch from it yet.`,
        `What works now: leave branch_from out and name its branch ${source.branch}, if it pushed it, in the brief for the new crewmate to start from.`,
        `Or call again with branch_from once ${key}'s work is home and saved.`,
      ].join(' '),
    );
  }
  return source;
}
