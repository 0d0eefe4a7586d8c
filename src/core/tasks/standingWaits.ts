import type { CiRepair } from '../../shared/records/changeChecks.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import { TaskGraphRefusal } from './refusals.ts';
import type { TaskGraph } from './taskGraph.ts';
import { pathTo, walkTasks } from './walk.ts';
import { circleRefusal, circleWords } from './words.ts';

/** What started work waits for: a linked task, or one that must land before its checks can pass. */
export interface DependencyWait {
  readonly kind: 'blocks' | 'baseline';
  readonly on: TaskRecord;
}

interface WaitingTasks {
  readonly graph: Pick<TaskGraph, 'blockers'>;
  get(id: string): TaskRecord | undefined;
  resolve(reference: string): TaskRecord | undefined;
}

/** The task's waits, also those on a task that has closed by now: whoever waits has yet to hear of it. */
export function standingDependencyWaits(tasks: WaitingTasks, task: TaskRecord): readonly DependencyWait[] {
  const linked = tasks.graph.blockers(task.id).map((on) => ({ kind: 'blocks', on }) as const);
  const named = baselineDiagnoses(task).flatMap(({ dependencyTask }) =>
    dependencyTask === undefined ? [] : (tasks.resolve(dependencyTask) ?? []),
  );
  const baselines = new Map(named.map((on) => [on.id, { kind: 'baseline', on } as const]));
  return [...linked, ...baselines.values()];
}

/** Refuses a wait on a task that itself waits, through whatever others, for the one that would wait. */
export function refuseCircularWait(tasks: WaitingTasks, waiter: TaskRecord, on: TaskRecord): void {
  const circle = circleOf(tasks, waiter, on);
  if (circle) throw new TaskGraphRefusal(circleRefusal(on, waiter, circleWords(circle)));
}

/** The tasks by which `on` waits for the one that would wait for it; nothing when it doesn't. */
export function circleOf(
  tasks: WaitingTasks,
  waiter: TaskRecord,
  on: TaskRecord,
): readonly TaskRecord[] | undefined {
  const waitsOf = (id: string) => {
    const task = tasks.get(id);
    if (task === undefined || isClosedTask(task)) return [];
    return standingDependencyWaits(tasks, task).map((wait) => wait.on.id);
  };
  for (const step of walkTasks([on.id], waitsOf)) {
    if (step.id === waiter.id) return [...pathTo(step), on.id].flatMap((id) => tasks.get(id) ?? []);
  }
  return undefined;
}

/** A diagnosis holds for the version that it was made on. */
function baselineDiagnoses({ delivery }: TaskRecord): NonNullable<CiRepair['diagnoses']> {
  return (delivery?.ciRepair?.diagnoses ?? []).filter(
    ({ classification, headSha }) => classification === 'baseline-blocked' && headSha === delivery?.headSha,
  );
}
