import {
  isClosedTask,
  type StartAttempt,
  type TaskActor,
  type TaskGate,
  type TaskRecord,
  taskHandle,
  titleAndKey,
} from '../../shared/records/task.ts';
import type { TaskEventData } from '../../shared/records/taskEvent.ts';
import type { IntelligenceLevel, WorkShape } from '../../shared/records/workShape.ts';
import { DROPPED_BEFORE_START_ACTIVITY, NO_LONGER_WANTED } from '../../shared/words/taskDrop.ts';
import type { TaskCloses } from './closes.ts';
import type { TaskFiling } from './filing.ts';
import { heldBy } from './gates.ts';
import { TaskGraphRefusal } from './refusals.ts';
import { endStartAttempt, returnToQueue } from './returnedStart.ts';
import type { TaskGraph } from './taskGraph.ts';
import type { TaskWriter } from './taskWriter.ts';
import { walkTasks } from './walk.ts';

/** What a start came to, as the record keeps it. */
export interface Dispatch {
  /** The working copy; all three are empty for work in the project's own folder. */
  readonly repoDir: string;
  readonly worktreeDir: string;
  readonly branch: string;
  /** The copy lies on another computer. */
  readonly elsewhere?: boolean;
  readonly accountId: string | null;
  /** The crewmate, such as "crewmate 2". */
  readonly assignee: string;
  readonly model?: { readonly provider: string; readonly id: string } | undefined;
  readonly reasoning?: string | undefined;
  /** The level at which the model was found, which can be another than the work asks for. */
  readonly level?: IntelligenceLevel | undefined;
  readonly actor?: TaskActor;
}

/** Why a start goes back to the queue. */
export type StartReturn =
  /** It waits for something outside it, such as a sign-in to a code host. */
  | { readonly kind: 'held'; readonly gate: TaskGate }
  /** It doesn't start again by itself, and the captain reads the reason. */
  | { readonly kind: 'failed'; readonly reason: string }
  /** Nobody confirmed it, and it may start again at once. */
  | { readonly kind: 'retry'; readonly text: string };

/** Who asked for a change, and where the click came from. */
export interface StartSource {
  readonly actor: TaskActor;
  readonly via?: string | undefined;
  readonly panel?: string | undefined;
}

export interface StartChange {
  /** False for a task that can't be changed so any more. */
  readonly ok: boolean;
  readonly changed: boolean;
}

/** What a drop touches, by id, as the captain saw it when they confirmed it. */
export interface DropReview {
  readonly parts: readonly string[];
  readonly waiting: readonly string[];
  readonly underway: readonly string[];
}

export interface UnstartedDrop extends StartSource {
  readonly review: DropReview;
  /** The closing note. */
  readonly reason?: string;
}

/** A refusal is a sentence for whoever asked. */
export type DropAnswer = { readonly ok: true } | { readonly ok: false; readonly text: string };

export interface StartAgain extends StartSource {
  /** The new task's id. */
  readonly id: string;
  readonly shape: WorkShape | null;
}

const QUEUE_LINES = {
  'queue-task': 'You queued this task. It starts by itself when nothing holds it.',
  'unqueue-task': 'You moved this task back to the backlog. It waits for your word.',
} as const;
/** The same where somebody else did it. */
const QUEUED_FOR_CAPTAIN = {
  'queue-task': 'Queued. It starts by itself when nothing holds it.',
  'unqueue-task': 'Moved back to the backlog. It waits for your word.',
} as const;

/** Records when a task's work starts, and what becomes of each start. */
export class TaskStarts {
  readonly #writer: TaskWriter;
  readonly #graph: TaskGraph;
  readonly #filing: TaskFiling;
  readonly #closes: TaskCloses;

  constructor(writer: TaskWriter, graph: TaskGraph, filing: TaskFiling, closes: TaskCloses) {
    this.#writer = writer;
    this.#graph = graph;
    this.#filing = filing;
    this.#closes = closes;
  }

  /** Answers true to the one caller that may start the open task now, and false to every other. */
  claimForDispatch(taskId: string): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      const task = writer.tasks.get(taskId);
      if (task?.status !== 'open') return false;
      writer.patch(taskId, {
        status: 'active',
        activity: 'starting',
        ...heldBy(writer, task, null),
        startNotice: null,
        startedAt: began(task) ? task.startedAt : writer.now,
      });
      writer.addEvent({ taskId, actor: 'host', kind: 'status', text: 'starting' });
      return true;
    });
  }

  /** Records where a claimed task's work lies, and who does it. A task that closed meanwhile is refused. */
  dispatch(taskId: string, start: Dispatch): void {
    const writer = this.#writer;
    const { repoDir, worktreeDir, branch, elsewhere = false, accountId, assignee, reasoning, level } = start;
    const model = start.model ? `${start.model.provider}/${start.model.id}` : null;
    writer.write(() => {
      const task = writer.mustGet(taskId);
      if (isClosedTask(task))
        throw new TaskGraphRefusal(`${titleAndKey(task)} closed while it was starting.`);
      writer.patch(taskId, {
        status: 'active',
        activity: 'starting',
        ...heldBy(writer, task, null),
        repoDir,
        worktreeDir,
        branch,
        workspaceState: worktreeDir !== '' || elsewhere ? 'present' : 'none',
        accountId,
        assignee,
        model,
        ...(level && { difficulty: level }),
        startNotice: null,
        stoppedAt: null,
        backlogSince: null,
        startedAt: task.startedAt ?? writer.now,
      });
      writer.addMilestone({
        taskId,
        actor: start.actor ?? 'host',
        kind: 'dispatched',
        text: `${assignee} started${model === null ? '' : ` on ${model}`}`,
        data: { assignee, model, branch, ...(model !== null && reasoning !== undefined && { reasoning }) },
      });
    });
  }

  /** Takes a start back. Answers false for a task that closed meanwhile, which stays as it is. */
  returnStart(taskId: string, back: StartReturn): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      const task = writer.tasks.get(taskId);
      if (task === undefined || isClosedTask(task)) {
        endStartAttempt(writer, taskId);
        return false;
      }
      if (back.kind === 'failed') {
        const { reason } = back;
        returnToQueue(writer, task, reason, { startNotice: { reason }, startPolicy: 'on-request' });
        return true;
      }
      // Whoever removes the task's copy later finds it by the task's id.
      const copy = began(task) ? {} : NO_COPY;
      if (back.kind === 'retry') returnToQueue(writer, task, back.text, copy);
      else returnToQueue(writer, task, back.gate.reason ?? 'held', { ...copy, hold: back.gate });
      return true;
    });
  }

  /** Saves the brief that the work is filed or started with. */
  saveBrief(taskId: string, brief: string): void {
    const writer = this.#writer;
    writer.write(() => {
      if (writer.mustGet(taskId).prompt !== brief) writer.patch(taskId, { prompt: brief });
    });
  }

  /** Has the earlier attempt's record say which task goes on with its work on a stronger model. */
  recordEscalation({ from, floor }: NonNullable<WorkShape['escalation']>, nextId: string): void {
    const writer = this.#writer;
    writer.write(() => {
      const { id: taskId } = this.#graph.mustResolve(from);
      const next = taskHandle(writer.mustGet(nextId));
      const text = `Moved to a stronger model: ${LEVEL_NAMES[floor]}; continues as ${next}`;
      writer.addEvent({ taskId, actor: 'steerwright', kind: 'escalated', text, feed: true, data: { next } });
    });
  }

  /** Has the task read as starting, in this phase, before anything else of its start is recorded. */
  beginStartAttempt(taskId: string, phase: StartAttempt['phase'] = 'preparing'): void {
    const writer = this.#writer;
    writer.write(() => {
      if (writer.tasks.execution.startAttempt(taskId)?.phase === phase) return;
      writer.touch(taskId);
      writer.tasks.execution.setStartAttempt(taskId, { phase, since: writer.now });
      writer.moved(taskId);
    });
  }

  startAttemptOf(taskId: string): StartAttempt | undefined {
    return this.#writer.tasks.execution.startAttempt(taskId);
  }

  /** Answers whether there was one. */
  clearStartAttempt(taskId: string): boolean {
    return this.#writer.write(() => endStartAttempt(this.#writer, taskId));
  }

  startAttemptIds(): readonly string[] {
    return this.#writer.tasks.execution.startAttemptIds();
  }

  /** Has a task start when nothing holds it, or wait for a word; started work in the backlog keeps what it has. */
  setQueued(taskId: string, operation: keyof typeof QUEUE_LINES, source: StartSource): StartChange {
    const writer = this.#writer;
    return writer.write(() => {
      const task = writer.mustGet(taskId);
      if (isClosedTask(task)) return { ok: false, changed: false };
      const startPolicy = operation === 'queue-task' ? 'when-ready' : 'on-request';
      const putsAside = operation === 'unqueue-task' && task.startedAt !== null;
      if (task.startPolicy === startPolicy && putsAside === (task.backlogSince !== null)) {
        return { ok: true, changed: false };
      }
      const { actor } = source;
      writer.patch(taskId, {
        startPolicy,
        backlogSince: putsAside ? writer.now : null,
        stoppedAt: putsAside && actor === 'captain' ? writer.now : null,
      });
      const data = { startPolicy, ...clickOf(source) };
      const lines = actor === 'captain' ? QUEUE_LINES : QUEUED_FOR_CAPTAIN;
      writer.addEvent({ taskId, actor, kind: 'note', text: lines[operation], data });
      return { ok: true, changed: true };
    });
  }

  /** The captain wants an unstarted task left alone, and with it every part that has not started. */
  declareCaptainStop(taskId: string, actor: TaskActor): StartChange {
    const writer = this.#writer;
    return writer.write(() => {
      if (!unstarted(writer.mustGet(taskId))) return { ok: false, changed: false };
      const parts = (id: string) => writer.tasks.liveChildIds(id);
      const standing = [...walkTasks([taskId], parts)]
        .map(({ id }) => writer.mustGet(id))
        .filter((task) => unstarted(task) && !this.stoppedByCaptain(task));
      for (const { id } of standing) {
        writer.patch(id, { stoppedAt: writer.now, startPolicy: 'on-request' });
        const text = 'stopped by the captain before it started';
        writer.addEvent({ taskId: id, actor, kind: 'note', text, data: { news: false } });
      }
      return { ok: true, changed: standing.length > 0 };
    });
  }

  stoppedByCaptain(task: Pick<TaskRecord, 'stoppedAt'>): boolean {
    return task.stoppedAt !== null;
  }

  /** Drops a task that never started. What came to hang on it since the captain's look refuses the drop. */
  dropUnstarted(taskId: string, drop: UnstartedDrop): DropAnswer {
    const writer = this.#writer;
    const { actor, review, reason = NO_LONGER_WANTED } = drop;
    try {
      return writer.write(() => {
        const task = writer.mustGet(taskId);
        if (!unstarted(task)) {
          const state = isClosedTask(task) ? 'is closed already' : 'has started';
          throw new TaskGraphRefusal(`${titleAndKey(task)} ${state}.`);
        }
        const unseen = this.#graph.liveWaiters(taskId).find(({ id }) => !review.waiting.includes(id));
        if (unseen) throw new TaskGraphRefusal(waitsByNow(unseen, task));
        this.#closes.close(taskId, {
          status: 'dropped',
          reason: 'cancelled',
          actor,
          text: reason,
          line: DROPPED_BEFORE_START_ACTIVITY,
          data: { review, ...clickOf(drop) },
        });
        return { ok: true };
      });
    } catch (error) {
      if (error instanceof TaskGraphRefusal) return { ok: false, text: error.message };
      throw error;
    }
  }

  /** Files a dropped task's work as a new task, which waits for a word. */
  startAgain(taskId: string, again: StartAgain): TaskRecord {
    const writer = this.#writer;
    const { id, shape, actor } = again;
    return writer.write(() => {
      const dropped = writer.mustGet(taskId);
      const refusal = this.startAgainRefusal(dropped);
      if (refusal !== undefined) throw new TaskGraphRefusal(refusal);
      const { title, goal, intent, prompt, repoId, projectId, priority, parentId } = dropped;
      const { key } = this.#filing.create({
        id,
        title,
        prompt,
        repoId,
        projectId,
        priority,
        parentId,
        shape,
        ...(goal !== null && { goal }),
        ...(intent !== null && { intent }),
        startPolicy: 'on-request',
        actor,
      });
      this.#graph.link(taskId, id, 'replaced-by', actor);
      const data = { news: true, startAgain: key, ...clickOf(again) };
      writer.addEvent({ taskId, actor, kind: 'note', text: `Started again as ${key}.`, data });
      return writer.mustGet(id);
    });
  }

  /** Why a task can't be started again as a new one; nothing when it can. */
  startAgainRefusal(task: TaskRecord): string | undefined {
    const handle = titleAndKey(task);
    if (task.kind !== 'work') return `${handle} is no work that could start again.`;
    if (!isClosedTask(task)) return `${handle} is not closed, so it needs no new task.`;
    if (task.status === 'done') return `${handle} is done. What is left to do is a new task.`;
    const replacement = this.#graph.replacementOf(task.id);
    if (replacement !== undefined) return `${handle} goes on as ${replacement}.`;
    const [part] = this.#graph.children(task.id);
    return part && `The parts of ${handle} did its work. Start those again, such as ${taskHandle(part)}.`;
  }
}

/** Why a task isn't dropped on which more hangs than the captain saw. */
export function waitsByNow(waiter: TaskRecord, task: TaskRecord): string {
  return `${titleAndKey(waiter)} waits for ${taskHandle(task)} by now. Look again.`;
}

const LEVEL_NAMES: Readonly<Record<IntelligenceLevel, string>> = {
  low: 'Simple',
  medium: 'Normal',
  high: 'Hard',
  premium: 'Premium',
};

const NO_COPY = { repoDir: '', worktreeDir: '', branch: '', workspaceState: 'none' } as const;

/** Whether a crewmate has worked on the task, in this start or an earlier one. */
function began(task: TaskRecord): boolean {
  return Boolean(task.sessionFile);
}

function unstarted(task: TaskRecord): boolean {
  return task.status === 'open' && task.startedAt === null;
}

function clickOf({ via, panel }: StartSource): TaskEventData {
  return { ...(via !== undefined && { via }), ...(panel !== undefined && { panel }) };
}
