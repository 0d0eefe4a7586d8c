import type { ZwEvent } from '../records/event.ts';
import type { TaskBoard, TaskView } from '../records/taskBoard.ts';
import type { WorkPosture } from '../records/workPosture.ts';
import { INTELLIGENCE_LEVELS, type IntelligenceLevel } from '../records/workShape.ts';
import { type CrewTask, isCrewmate, isLiveProgram } from './crewTask.ts';
import type { CrewWait } from './orbit/companions.ts';
import type { ComputerOrbits } from './orbit/computerOrbits.ts';
import type { WorkWait } from './orbit/crewmate.ts';
import type { CrewProgram } from './orbit/programs.ts';
import type { CrewStatus } from './orbitFrame.ts';
import { pinnedCrewOf } from './sky/fixedStars.ts';

/** The orbits that the wiring speaks to. */
export type CrewModel = Pick<
  ComputerOrbits,
  | 'present'
  | 'has'
  | 'phaseOf'
  | 'spawn'
  | 'setStatus'
  | 'setTier'
  | 'setPlacement'
  | 'leaveOnceReached'
  | 'signal'
  | 'setReview'
  | 'setDependencies'
  | 'setPrograms'
  | 'setPinned'
>;

/** Whether a crewmate's turn runs. */
export function crewStatusOf(activity: TaskView['activity']): CrewStatus {
  return activity === 'running' || activity === 'starting' ? 'working' : 'idle';
}

/** Places everybody of the board who isn't on the stage yet, as if they had been out all along, and keeps whoever was on the way home. */
export function seedCrew(model: CrewModel, tasks: readonly CrewTask[], now: number): void {
  for (const task of tasks.filter(isCrewmate)) {
    const { id, executionDeviceId } = task;
    const tier = levelOf(task.tier);
    if (executionDeviceId !== undefined) model.setPlacement(id, executionDeviceId);
    const { status, wait } = standing(task.activity, task.workPosture);
    model.spawn(id, status, now, true, tier);
    model.setStatus(id, status, wait);
    if (tier) model.setTier(id, tier);
  }
  applyCrewDependencies(model, tasks, now);
}

/** Lets go of whoever the board no longer lists as out: nobody heard how they ended. */
export function reconcileCrew(model: CrewModel, { tasks }: Pick<TaskBoard, 'tasks'>, now: number): void {
  const out = new Set(tasks.filter(isCrewmate).map(({ id }) => id));
  for (const id of model.present) if (!out.has(id)) model.leaveOnceReached(id, 'away', now);
}

/** Follows one event of the stream. */
export function applyCrewEvent(model: CrewModel, event: ZwEvent, now: number): void {
  if (event.type === 'task_started') {
    model.spawn(event.taskId, 'working', now);
  } else if (event.type === 'task_report') {
    model.signal(event.taskId, 'report', now);
  } else if (event.type === 'task_event') {
    if (event.reached) model.signal(event.taskId, 'steer', now);
  } else if (event.type === 'task_changed') {
    applyChange(model, event, now);
  }
}

/** The programs, reviews and waits of the board, as far as those concerned are on the stage. */
export function applyCrewDependencies(model: CrewModel, tasks: readonly CrewTask[], now: number): void {
  const byName = new Map(tasks.flatMap((task) => [[task.id, task] as const, [task.key, task] as const]));
  const isOut = (name: string): string | undefined => {
    const id = byName.get(name)?.id;
    return id !== undefined && model.has(id) ? id : undefined;
  };
  const out = tasks.filter(({ id }) => model.has(id));
  for (const { id, reviewOf } of out)
    model.setReview(id, reviewOf === undefined ? undefined : isOut(reviewOf));
  model.setDependencies(
    out.flatMap(({ id, blockedBy }): readonly CrewWait[] => {
      const arrows = blockedBy.flatMap((key) => isOut(key) ?? []);
      const [blockerId] = arrows;
      if (blockerId === undefined) return [];
      // Who waits for several belongs to none of them more than to another.
      return [{ waiterId: id, mode: arrows.length === 1 ? 'satellite' : 'tether', blockerId, arrows }];
    }),
  );
  const programs = tasks.filter(isLiveProgram).map((program) => crewProgramOf(tasks, program));
  model.setPrograms(programs, now);
  const onBranches = programs.flatMap(({ running }) => running);
  model.setPinned(pinnedCrewOf(tasks, new Set(onBranches)));
}

/** How far a program has come: the parts that are done, those that don't run yet, and those that do, the oldest first. */
export function programProgress(
  tasks: readonly CrewTask[],
  program: string,
): { readonly finished: number; readonly waiting: number; readonly running: readonly string[] } {
  const row = tasks.find(({ id }) => id === program);
  if (row === undefined) return { finished: 0, waiting: 0, running: [] };
  const { done, total, running } = crewProgramOf(tasks, row);
  return { finished: done, waiting: Math.max(0, total - done - running.length), running };
}

/** The program's own row counts its parts: the board forgets those that closed long ago. */
function crewProgramOf(
  tasks: readonly CrewTask[],
  { id, programParts = { done: 0, total: 0 } }: CrewTask,
): CrewProgram {
  const running = tasks
    .filter((task) => task.parentId === id && !task.reviewOf && isCrewmate(task))
    .sort((one, other) => one.createdAt - other.createdAt);
  return { id, running: running.map((part) => part.id), ...programParts };
}

type Change = Extract<ZwEvent, { type: 'task_changed' }>;

/** A change names only what it is about: what it leaves out is as it was. */
function applyChange(model: CrewModel, event: Change, now: number): void {
  const { taskId: id, status, workPosture, executionDeviceId, program } = event;
  // Its mark follows the board.
  if (program) return;
  const activity = event.activity as TaskView['activity'] | undefined;
  if (status === 'done' || status === 'dropped') {
    if (model.has(id)) model.leaveOnceReached(id, status === 'done' ? 'home' : 'away', now);
    return;
  }
  if (activity === null) {
    // Its crewmate was called back, and the task waits for another one.
    if (model.has(id)) model.leaveOnceReached(id, 'away', now);
    return;
  }
  if (executionDeviceId !== undefined && (activity || model.has(id))) {
    model.setPlacement(id, executionDeviceId);
  }
  if (activity || workPosture) {
    const next = standing(activity ?? 'running', workPosture);
    if (activity) model.spawn(id, next.status, now);
    model.setStatus(id, next.status, next.wait);
  }
  const tier = levelOf(event.tier);
  if (tier) model.setTier(id, tier);
}

/** What a crewmate does, and what it waits for meanwhile: its posture tells more than its turn. */
function standing(
  activity: TaskView['activity'],
  posture: WorkPosture | undefined,
): { readonly status: CrewStatus; readonly wait: WorkWait | undefined } {
  if (!posture) return { status: crewStatusOf(activity), wait: undefined };
  const { state, reason, batch } = posture;
  if (state !== 'active') return { status: 'idle', wait: undefined };
  const wait = reason === 'job' ? 'job' : reason === 'checks' ? (batch ? 'batch' : 'checks') : undefined;
  return { status: 'working', wait };
}

function levelOf(tier: unknown): IntelligenceLevel | undefined {
  return INTELLIGENCE_LEVELS.find((level) => level === tier);
}
