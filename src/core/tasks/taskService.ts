import type { ProjectTagChange, ProjectTagChangeResult } from '../../shared/records/projectTags.ts';
import { isClosedTask, type TaskActor, type TaskPlan, type TaskRecord } from '../../shared/records/task.ts';
import type { TaskEvent, TaskEventData } from '../../shared/records/taskEvent.ts';
import type { TaskTagView } from '../../shared/records/taskTags.ts';
import type { AppDatabase } from '../storage/database.ts';
import type { TaskCardClick } from '../storage/tasks/cardClickStore.ts';
import type { RestartObservation } from '../storage/tasks/eventStore.ts';
import { AfterMerge } from './afterMerge.ts';
import { TaskAllowances } from './allowances.ts';
import { TaskArchive } from './archive.ts';
import { TaskBoardReads } from './boardReads.ts';
import { createCapture, type TaskCapture } from './capture.ts';
import { type TaskClose, TaskCloses } from './closes.ts';
import { TaskDeliveries } from './deliveries.ts';
import { TaskEditor, type TaskEdits } from './edits.ts';
import { namedReaders } from './eventReaders.ts';
import { type Followup, type NewTask, TaskFiling } from './filing.ts';
import { TaskMoves } from './moves.ts';
import { TaskPlacements } from './placement.ts';
import { type PoliciesOfTask, TaskPolicyReads, type TaskRepos } from './policies.ts';
import { TaskPrograms } from './programs.ts';
import { TaskProjects } from './projects.ts';
import { dateQueueWaits } from './queueWait.ts';
import type { KeepWhole } from './reports.ts';
import { requiredActionOperations } from './requiredActions.ts';
import { TaskStarts } from './starts.ts';
import { settleStartsAtBoot } from './startsAtBoot.ts';
import { StartWaits } from './startWaits.ts';
import { TaskTags } from './tags.ts';
import { TaskGraph } from './taskGraph.ts';
import { TaskReads } from './taskReads.ts';
import { type TaskChangeListener, TaskWriter } from './taskWriter.ts';
import { TaskTurns } from './turns.ts';

export interface TaskServiceOptions {
  readonly db: AppDatabase;
  readonly repos?: TaskRepos;
  readonly now?: () => number;
  /** Refuses to start over rows that lack what every task must have. */
  readonly strict?: boolean;
  readonly keepWhole?: KeepWhole;
  /** Forgets what waits for a task that closes, within the same write and before anything tells of the close. */
  readonly closed?: (taskId: string) => void;
}

export interface NoteOptions {
  readonly actor?: TaskActor;
  /** Whether the line stands by itself in the task's record or is bookkeeping under the next one. */
  readonly news?: boolean;
  /** Activity shows it too. */
  readonly feed?: boolean;
  readonly data?: TaskEventData;
  /** The ids of tasks that the line is about; those joined to this one read it too. */
  readonly about?: readonly string[];
}

/**
 * The one writer of task records, and of everything that hangs on them. Each call that writes is one transaction and
 * one numbered change, which every listener hears once, after it is kept; a call inside `atomic` joins it. A refusal
 * is thrown before anything is kept, and nobody hears of it.
 */
export class TaskService {
  readonly graph: TaskGraph;
  readonly allowances: TaskAllowances;
  readonly starts: TaskStarts;
  readonly placement: TaskPlacements;
  readonly delivery: TaskDeliveries & ReturnType<typeof requiredActionOperations>;
  readonly capture: TaskCapture;
  readonly turns: TaskTurns;
  readonly programs: TaskPrograms;
  readonly archive: TaskArchive;
  readonly projects: TaskProjects;
  readonly board: TaskBoardReads;
  /** What is said of tasks beside their records. */
  readonly filings: Pick<TaskFiling, 'factsOf' | 'setVerdict' | 'markOpened'>;
  readonly tags: Pick<TaskTags, 'setTaskTags' | 'judge' | 'unjudgedSince' | 'lastFiledAt'>;
  readonly moves: Pick<TaskMoves, 'tasksAlong' | 'takeAlong' | 'toProject'>;
  /** The lines that were written before anybody could listen. */
  readonly bootEvents: readonly TaskEvent[];
  readonly #writer: TaskWriter;
  readonly #reads: TaskReads;
  readonly #policies: TaskPolicyReads;
  readonly #filing: TaskFiling;
  readonly #closes: TaskCloses;
  readonly #moves: TaskMoves;
  readonly #editor: TaskEditor;
  readonly #tags: TaskTags;

  constructor({
    db,
    repos = NO_REPOS,
    now = Date.now,
    strict = false,
    keepWhole,
    closed,
  }: TaskServiceOptions) {
    const writer = new TaskWriter(db, now);
    const policies = new TaskPolicyReads(writer, repos);
    const waits = new StartWaits(writer, policies);
    writer.settleWith((moved) => dateQueueWaits(moved, writer, waits));
    this.#writer = writer;
    this.#policies = policies;
    this.#reads = new TaskReads(writer);
    this.projects = new TaskProjects(writer, repos);
    this.graph = new TaskGraph(writer, waits);
    this.allowances = new TaskAllowances(writer);
    this.board = new TaskBoardReads(writer);
    this.#filing = new TaskFiling(writer, this.graph, this.projects);
    this.filings = this.#filing;
    const afterMerge = new AfterMerge(writer, this.graph, this.#filing, this.projects);
    this.#closes = new TaskCloses(writer, this.graph, policies, afterMerge, closed);
    this.#moves = new TaskMoves(writer, this.graph, policies, this.projects);
    this.moves = this.#moves;
    this.#editor = new TaskEditor(writer, this.#moves);
    this.#tags = new TaskTags(writer);
    this.starts = new TaskStarts(writer, this.graph, this.#filing, this.#closes);
    this.placement = new TaskPlacements(writer);
    this.turns = new TaskTurns(writer, keepWhole);
    this.programs = new TaskPrograms(writer);
    this.archive = new TaskArchive(writer);
    this.tags = this.#tags;
    this.capture = createCapture(writer, this.graph, this.#filing, this.#closes);
    this.delivery = Object.assign(
      new TaskDeliveries(writer, policies, afterMerge),
      requiredActionOperations(writer, this.#filing, this.graph, this.#closes),
    );
    if (strict) refuseIncompleteRows(writer);
    this.bootEvents = settleStartsAtBoot(writer);
  }

  static isClosed(task: Pick<TaskRecord, 'status'>): boolean {
    return isClosedTask(task);
  }

  create(task: NewTask): TaskRecord {
    return this.#filing.create(task);
  }

  /** Files work that was found while working on another task. */
  fileFollowup(followup: Followup): TaskRecord {
    return this.#filing.fileFollowup(followup);
  }

  get(id: string): TaskRecord | undefined {
    return this.#reads.get(id);
  }

  /** Finds a task by its key, whatever the case of its letters. A key that was given up names nothing. */
  byKey(key: string): TaskRecord | undefined {
    return this.#writer.tasks.byKey(key.trim());
  }

  /** Finds a task by its id, else by its key. */
  resolve(reference: string): TaskRecord | undefined {
    return this.#writer.tasks.resolve(reference);
  }

  list(): readonly TaskRecord[] {
    return this.#reads.list('list');
  }

  listOpen(): readonly TaskRecord[] {
    return this.#reads.list('listOpen');
  }

  /** Open and active tasks. */
  listLive(): readonly TaskRecord[] {
    return this.#reads.list('listLive');
  }

  listActive(): readonly TaskRecord[] {
    return this.#reads.list('listActive');
  }

  statuses(): readonly Pick<TaskRecord, 'id' | 'status'>[] {
    return this.#writer.tasks.statuses();
  }

  /** The task's lines, the oldest first. */
  timeline(id: string): readonly TaskEvent[] {
    return this.#writer.events.timeline(id);
  }

  /** Changes fields of a task and answers what changed, in words; the list is empty when nothing did. */
  updateFields(id: string, edits: TaskEdits, actor: TaskActor): readonly string[] {
    return this.#editor.edit(id, edits, actor);
  }

  note(id: string, text: string, options: NoteOptions = {}): void {
    const { actor = 'host', news, feed = false, data = null, about = [] } = options;
    const writer = this.#writer;
    writer.write(() => {
      const facts = news === undefined ? data : { ...data, news };
      writer.addEvent(
        { taskId: id, actor, kind: 'note', text, feed, data: facts },
        namedReaders(writer, id, about),
      );
    });
  }

  noteProgress(id: string, text: string, actor: TaskActor = 'crewmate', plan?: TaskPlan['items']): void {
    this.turns.noteProgress(id, text, actor, plan);
  }

  /** Pins the brief of a crewmate's first turn on the timeline. */
  recordBrief(id: string, brief: string, data: TaskEventData | null = null): void {
    this.#writer.write(() =>
      this.#writer.addEvent({ taskId: id, actor: 'host', kind: 'briefed', text: brief, data }),
    );
  }

  /** Answers whether this closed the task: one that is closed already stays as it closed. */
  close(id: string, close: TaskClose): boolean {
    return this.#closes.close(id, close);
  }

  /** Drops a task with its live parts. A replacement carries its work on. */
  dropWithChildren(id: string, why: string, actor: TaskActor, replacementId?: string): void {
    this.#closes.dropWithChildren(id, why, actor, replacementId);
  }

  setParent(id: string, parentId: string | null, actor: TaskActor): boolean {
    return this.#moves.setParent(id, parentId, actor);
  }

  tagsOf(id: string): readonly TaskTagView[] {
    return this.#tags.of(id);
  }

  changeProjectTags(change: ProjectTagChange): ProjectTagChangeResult {
    return this.#tags.changeProject(change);
  }

  policiesOf(task: TaskRecord): PoliciesOfTask {
    return this.#policies.of(task);
  }

  restartObservation(id: string): RestartObservation | undefined {
    return this.#writer.events.restartObservation(id);
  }

  taskCardClicksSince(at: number): readonly TaskCardClick[] {
    return this.#writer.clicks.since(at);
  }

  /** The number of the newest change. */
  boardSeq(): number {
    return this.#writer.seq();
  }

  /** Adds a listener of changes and answers what removes it. */
  onChange(listener: TaskChangeListener): () => void {
    return this.#writer.onChange(listener);
  }

  /** Has views rebuild these tasks although no record changed; tasks that are gone are left out. */
  refreshPresentation(ids: readonly string[]): void {
    const here = ids.filter((id) => this.#writer.tasks.has(id));
    if (here.length > 0) this.#writer.announce(here);
  }

  /** Runs writes as one change; `whenKept` runs once they are kept, before any listener hears of them. */
  atomic<T>(write: () => T, whenKept?: (result: T) => void): T {
    return this.#writer.write(() => {
      const result = write();
      if (whenKept) this.#writer.afterKept(() => whenKept(result));
      return result;
    });
  }

  /** Runs reads that belong together, putting each record together at most once; `held` ones are taken as given. */
  readProjection<T>(read: () => T, held?: Iterable<TaskRecord>): T {
    return this.#reads.project(read, held);
  }
}

const NO_REPOS: TaskRepos = { get: () => undefined, ofProject: () => [] };

function refuseIncompleteRows(writer: TaskWriter): void {
  const count = writer.tasks.countMissingInvariants();
  if (count === 0) return;
  throw new Error(`${count} saved tasks lack key/project_id/updated_at, so they can't be worked with.`);
}
