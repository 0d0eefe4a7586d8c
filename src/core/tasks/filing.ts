import { oneLine } from '../../shared/common/oneLine.ts';
import {
  isClosedTask,
  type StartPolicy,
  type TaskActor,
  type TaskGate,
  type TaskKind,
  type TaskRecord,
  taskHandle,
} from '../../shared/records/task.ts';
import type { SpawnIntent } from '../../shared/records/taskIntent.ts';
import type { WorkShape } from '../../shared/records/workShape.ts';
import { SERVICE_RECIPIENTS } from '../storage/inbox/recipients.ts';
import type { TaskFilingFacts } from '../storage/tasks/filingStore.ts';
import type { TaskProjects } from './projects.ts';
import { TaskGraphRefusal } from './refusals.ts';
import { changeShape } from './shapes.ts';
import type { TaskGraph } from './taskGraph.ts';
import type { TaskWriter } from './taskWriter.ts';

export interface NewTask {
  /** 1 to 64 ASCII letters, digits, underscores and hyphens. */
  readonly id: string;
  readonly title: string;
  readonly prompt: string;
  readonly repoId: string | null;
  readonly kind?: TaskKind;
  readonly goal?: string;
  readonly intent?: SpawnIntent;
  readonly projectId?: string;
  readonly parentId?: string | null;
  readonly priority?: number;
  readonly difficulty?: string;
  /** The app files work that it starts itself as active. */
  readonly status?: 'open' | 'active';
  readonly gate?: TaskGate | null;
  readonly shape?: WorkShape | null;
  readonly startPolicy?: StartPolicy;
  /** The ids of tasks that hold this one's start, its merge and its close as done. */
  readonly blockedBy?: readonly string[];
  readonly actor?: TaskActor;
}

/** Work that a crewmate found while working on another task. */
export interface Followup {
  readonly id: string;
  readonly originId: string;
  readonly title: string;
  readonly goal: string;
  readonly why: string;
  readonly prompt: string;
  /** The origin neither starts again nor merges until the follow-up closes. */
  readonly blocksOrigin?: boolean;
}

const USUAL_PRIORITY = 2;

/** Files tasks. */
export class TaskFiling {
  readonly #writer: TaskWriter;
  readonly #graph: TaskGraph;
  readonly #projects: TaskProjects;

  constructor(writer: TaskWriter, graph: TaskGraph, projects: TaskProjects) {
    this.#writer = writer;
    this.#graph = graph;
    this.#projects = projects;
  }

  create(task: NewTask): TaskRecord {
    const writer = this.#writer;
    const { id, repoId, shape, actor = 'steerwright', blockedBy = [] } = task;
    const title = oneLine(task.title);
    refuseId(id);
    return writer.write(() => {
      const parent = task.parentId ? writer.tasks.standing(task.parentId) : undefined;
      if (task.parentId && parent === undefined) {
        throw new TaskGraphRefusal(`Unknown parent "${task.parentId}".`);
      }
      this.#refuseMark(shape, blockedBy);
      const project = this.#projects.forTask(task);
      const seq = writer.projects.takeNumber(project.id);
      writer.tasks.insert({
        id,
        kind: task.kind ?? 'work',
        key: `${project.key}-${seq}`,
        seq,
        projectId: project.id,
        repoId,
        // Nothing live lies under a closed task.
        parentId: parent && !isClosedTask(parent) ? parent.id : null,
        title,
        goal: task.goal ?? task.intent?.goal ?? null,
        prompt: task.prompt,
        intent: task.intent ?? null,
        priority: task.priority ?? USUAL_PRIORITY,
        difficulty: task.difficulty ?? null,
        status: task.status ?? 'open',
        gate: task.gate ?? null,
        hold: task.kind === undefined || task.kind === 'work' ? (task.gate ?? null) : null,
        startPolicy: task.startPolicy ?? 'when-ready',
        createdAt: writer.now,
      });
      writer.touch(id);
      writer.moved(id);
      if (shape) changeShape(writer, id, shape, actor);
      writer.addMilestone({ taskId: id, actor, kind: 'created', text: `created "${title}"` });
      for (const blocker of blockedBy) this.#graph.link(blocker, id, 'blocks', actor, { holdsMerge: true });
      return writer.mustGet(id);
    });
  }

  fileFollowup({ id, originId, title, goal, why, prompt, blocksOrigin }: Followup): TaskRecord {
    const writer = this.#writer;
    return writer.write(() => {
      const { projectId, repoId } = writer.mustGet(originId);
      const actor = 'crewmate';
      this.create({ id, title, goal, prompt, projectId, repoId, startPolicy: 'on-request', actor });
      this.#graph.link(id, originId, 'discovered-from', actor);
      writer.addEvent({ taskId: id, actor, kind: 'note', text: why });
      writer.filings.set(id, 'why', why);
      if (blocksOrigin) this.#graph.link(id, originId, 'blocks', actor, { holdsMerge: true });
      return writer.mustGet(id);
    });
  }

  /** What is said of the task beside its own record. */
  factsOf(id: string): TaskFilingFacts {
    return this.#writer.filings.get(id) ?? { why: null, verdict: null, openedAt: null };
  }

  /** Keeps what the steerwright makes of a task; an empty verdict takes the last one back. */
  setVerdict(id: string, verdict: string): void {
    const writer = this.#writer;
    writer.write(() => {
      writer.mustGet(id);
      writer.filings.set(id, 'verdict', verdict.trim() || null);
      writer.touched(id);
    });
  }

  /** The captain looks at the task's record; only the first time says anything. */
  markOpened(id: string): void {
    const writer = this.#writer;
    if (this.factsOf(id).openedAt !== null) return;
    writer.write(() => {
      writer.mustGet(id);
      writer.filings.set(id, 'openedAt', writer.now);
      writer.touched(id);
    });
  }

  #refuseMark(shape: WorkShape | null | undefined, blockedBy: readonly string[]): void {
    const mark = shape?.start_at_approval;
    if (mark === undefined) return;
    const marked = this.#writer.tasks.resolve(mark);
    if (marked && blockedBy.includes(marked.id)) return;
    throw new TaskGraphRefusal(
      `start_at_approval names ${marked ? taskHandle(marked) : mark}, which is not one of this task's blocked_by.`,
    );
  }
}

const TASK_ID = /^[A-Za-z0-9_-]{1,64}$/;

/**
 * Ids come from outside too. They name branches and lanes, here and on other computers: a wrong one is refused, never
 * rewritten.
 */
function refuseId(id: string): void {
  if (SERVICE_RECIPIENTS.has(id)) {
    throw new TaskGraphRefusal(`"${id}" can't be a task's id: the app itself goes by that name.`);
  }
  if (TASK_ID.test(id)) return;
  throw new TaskGraphRefusal(
    `"${id}" can't be a task's id: an id is 1 to 64 plain letters, digits, underscores and hyphens.`,
  );
}
