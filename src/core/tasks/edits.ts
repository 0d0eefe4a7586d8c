import { isDeepStrictEqual } from 'node:util';
import { excerpt } from '../../shared/common/cutText.ts';
import { oneLine } from '../../shared/common/oneLine.ts';
import {
  isClosedTask,
  type StartPolicy,
  type TaskActor,
  type TaskRecord,
  taskHandle,
} from '../../shared/records/task.ts';
import type { Delivery, Rigor, WorkShape } from '../../shared/records/workShape.ts';
import type { ProjectRecord } from '../storage/tasks/projectStore.ts';
import type { TaskPatch } from '../storage/tasks/taskStore.ts';
import { amendBriefGoal } from './briefGoal.ts';
import type { TaskMoves } from './moves.ts';
import { TaskGraphRefusal } from './refusals.ts';
import { changeShape, targetOf } from './shapes.ts';
import type { TaskWriter } from './taskWriter.ts';

/** What an edit may change. A null goes back to what the project, the parent or the settings say. */
export interface TaskEdits {
  readonly title?: string;
  readonly goal?: string;
  readonly priority?: number;
  /** Whether it stands at the top of Tasks. */
  readonly pinned?: boolean;
  /** An id or a key. */
  readonly parent?: string | null;
  readonly project?: string;
  readonly startPolicy?: StartPolicy;
  readonly policies?: {
    readonly autonomy?: boolean | null;
    readonly rigor?: Rigor | null;
    readonly delivery?: Delivery | null;
  };
  /** The computer asked for, and the words that name where the task then runs. */
  readonly runsOn?: { readonly ask: string | null; readonly words: string };
  readonly speed?: string | null;
  readonly reasoning?: string | null;
  /** The standing direction of the captain that stands behind a choice of speed or reasoning. */
  readonly direction?: string;
  readonly model?: string | null;
  readonly basis?: string | null;
  readonly internalStep?: boolean;
  readonly programBound?: number;
  readonly resultSchema?: unknown;
  readonly branchFrom?: string | null;
  readonly branch?: string | null;
}

/** What an edit comes to before it is written: the fields that change, and a few words for each. */
interface Draft {
  readonly patch: { -readonly [Field in keyof TaskPatch]: TaskPatch[Field] };
  readonly shape: Partial<WorkShape>;
  readonly words: string[];
}

/** Changes the fields of a task, all those of one edit or none. */
export class TaskEditor {
  readonly #writer: TaskWriter;
  readonly #moves: TaskMoves;

  constructor(writer: TaskWriter, moves: TaskMoves) {
    this.#writer = writer;
    this.#moves = moves;
  }

  /** Answers what changed, each as the field and its new value; nothing is written when nothing did. */
  edit(taskId: string, edits: TaskEdits, actor: TaskActor): readonly string[] {
    const writer = this.#writer;
    return writer.write(() => {
      const task = writer.mustGet(taskId);
      const project = edits.project === undefined ? undefined : this.#project(edits.project);
      const parent = edits.parent === undefined ? undefined : this.#parent(edits.parent);
      const draft: Draft = { patch: {}, shape: {}, words: [] };
      ownFields(task, edits, draft);
      choices(task, this.#withSavedReferences(edits), draft);
      const { pinned } = edits;
      if (pinned !== undefined && pinned !== (task.pinnedAt !== null)) {
        draft.patch.pinnedAt = pinned ? writer.now : null;
        draft.words.push(pinned ? 'pinned' : 'no longer pinned');
      }
      this.#policies(task, edits, draft);
      if (project && this.#moves.toProject(taskId, project.id, actor))
        draft.words.push(`project ${project.key}`);
      if (parent !== undefined && this.#moves.setParent(taskId, parent?.id ?? null, actor)) {
        draft.words.push(parent ? `parent ${taskHandle(parent)}` : 'no parent');
      }
      if (draft.words.length === 0) return [];
      changeShape(writer, taskId, draft.shape, actor);
      writer.patch(taskId, draft.patch);
      const text = `updated: ${draft.words.join(', ')}`;
      writer.addEvent({ taskId, actor, kind: 'note', text, data: { news: false } });
      return draft.words;
    });
  }

  /** The edits with the tasks that they name as a shape names them, so that naming the same one changes nothing. */
  #withSavedReferences(edits: TaskEdits): TaskEdits {
    const { basis, branchFrom } = edits;
    return {
      ...edits,
      ...(basis && { basis: targetOf(this.#writer, basis).ref }),
      ...(branchFrom && { branchFrom: targetOf(this.#writer, branchFrom).ref }),
    };
  }

  #project(reference: string): ProjectRecord {
    const { projects } = this.#writer;
    const project = projects.get(reference) ?? projects.byKey(reference);
    if (project === undefined) throw new TaskGraphRefusal(`Unknown project "${reference}".`);
    return project;
  }

  #parent(reference: string | null): TaskRecord | null {
    if (!reference) return null;
    const parent = this.#writer.tasks.resolve(reference);
    if (parent === undefined) throw new TaskGraphRefusal(`Unknown parent "${reference}".`);
    return parent;
  }

  /** Whoever asks to be asked first takes back a settle that was asked for before, also when nothing else changes. */
  #policies(task: TaskRecord, { policies }: TaskEdits, draft: Draft): void {
    if (policies === undefined) return;
    if (isClosedTask(task)) {
      throw new TaskGraphRefusal(`${taskHandle(task)} is closed, and its policies stay as they stood.`);
    }
    const before = draft.words.length;
    const { autonomy, rigor, delivery } = policies;
    if (autonomy === false || differs(task.shape?.autonomy_ask, autonomy)) {
      draft.shape.autonomy_ask = autonomy ?? undefined;
      draft.words.push(AUTONOMY_WORDS[String(autonomy)] ?? 'autonomy follows the project');
    }
    if (differs(task.shape?.rigor_ask, rigor)) {
      draft.shape.rigor_ask = rigor ?? undefined;
      draft.words.push(`care ${rigor ?? 'follows the project'}`);
    }
    if (differs(task.shape?.delivery_ask, delivery)) {
      draft.shape.delivery_ask = delivery ?? undefined;
      draft.words.push(`delivery ${delivery ?? 'follows the project'}`);
    }
    if (autonomy === false) draft.patch.pendingSettle = null;
    if (draft.words.length === before) return;
    this.#writer.tasks.policies.raiseRevision(task.id, { asksFirst: autonomy === false });
  }
}

const AUTONOMY_WORDS: Readonly<Record<string, string>> = { true: 'merges on its own', false: 'asks first' };

const GOAL_LIMIT = 200;

function ownFields(task: TaskRecord, edits: TaskEdits, draft: Draft): void {
  const { goal, priority, startPolicy } = edits;
  const title = edits.title === undefined ? undefined : oneLine(edits.title);
  if (title !== undefined && title !== task.title) {
    draft.patch.title = title;
    draft.words.push(`title "${title}"`);
  }
  if (goal !== undefined && goal !== task.goal) {
    const { intent, prompt } = task;
    draft.patch.goal = goal;
    draft.patch.intent = intent && { ...intent, goal };
    draft.patch.prompt = amendBriefGoal(prompt, task.goal ?? '', goal, intent?.userWords ?? '');
    draft.words.push(`goal "${excerpt(goal, GOAL_LIMIT)}"`);
  }
  if (priority !== undefined && priority !== task.priority) {
    draft.patch.priority = priority;
    draft.words.push(`priority ${priority}`);
  }
  if (startPolicy !== undefined && isClosedTask(task)) {
    throw new TaskGraphRefusal(
      `${taskHandle(task)} is closed and starts no more: start it again as a new task.`,
    );
  }
  // Whoever says when work starts takes back the captain's stop, also where the policy was that already.
  if (startPolicy !== undefined && (startPolicy !== task.startPolicy || task.stoppedAt !== null)) {
    draft.patch.startPolicy = startPolicy;
    draft.patch.stoppedAt = null;
    if (startPolicy === 'when-ready') draft.patch.backlogSince = null;
    draft.words.push(startPolicy === 'when-ready' ? 'starts when ready' : 'starts on request');
  }
}

/** The choices that lie in the task's work shape. */
function choices(task: TaskRecord, edits: TaskEdits, draft: Draft): void {
  const shape = task.shape ?? {};
  const behind = edits.direction === undefined ? '' : `, from ${edits.direction}`;
  const choose = <Field extends keyof WorkShape>(
    field: Field,
    value: WorkShape[Field] | null,
    words: string,
  ) => {
    if (!differs(shape[field], value)) return;
    draft.shape[field] = value ?? undefined;
    draft.words.push(words);
  };
  const { runsOn, speed, reasoning, model, basis, internalStep, programBound } = edits;
  if (runsOn !== undefined && differs(shape.runs_on_ask, runsOn.ask)) {
    if (task.startedAt !== null || task.status === 'active') {
      throw new TaskGraphRefusal(
        `${taskHandle(task)} stays where it runs: a started task finishes where it started.`,
      );
    }
    choose('runs_on_ask', runsOn.ask, `Runs on: ${runsOn.words}`);
  }
  if (speed !== undefined) {
    choose('override_speed', speed, `crew speed ${speed ?? 'follows the model default'}${behind}`);
  }
  if (reasoning !== undefined) {
    choose('override_reasoning', reasoning, `reasoning ${reasoning ?? 'follows Models'}${behind}`);
  }
  if (model !== undefined) choose('override_model_id', model, `model ${model ?? 'follows Models'}`);
  if (basis !== undefined) choose('basis', basis, basis === null ? 'no basis' : `basis ${basis}`);
  if (internalStep !== undefined && differs(shape.internal_step ?? false, internalStep)) {
    if (task.status !== 'open' || task.startedAt !== null) {
      throw new TaskGraphRefusal('internal_step can only change on open work that has not started.');
    }
    choose('internal_step', internalStep, `internal_step ${internalStep}`);
  }
  if (programBound !== undefined && programBound !== shape.program?.bound) {
    if (shape.program === undefined) throw new TaskGraphRefusal(`${taskHandle(task)} runs no program.`);
    choose('program', { ...shape.program, bound: programBound }, `bound ${programBound}`);
  }
  if (Object.hasOwn(edits, 'resultSchema')) {
    choose('result_schema', edits.resultSchema, edits.resultSchema ? 'result_schema' : 'no result_schema');
  }
  if (edits.branchFrom !== undefined) {
    choose('branch_from', edits.branchFrom, `branch_from ${edits.branchFrom ?? 'none'}`);
  }
  if (edits.branch !== undefined) choose('branch', edits.branch, `branch ${edits.branch ?? 'none'}`);
}

/** Whether a wanted value is another than the saved one. Nothing wanted changes nothing, and null takes it away. */
function differs(saved: unknown, wanted: unknown): boolean {
  return wanted !== undefined && !isDeepStrictEqual(saved ?? null, wanted);
}
