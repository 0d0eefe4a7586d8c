import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Card } from '../../shared/cards/card.ts';
import { sameValue } from '../../shared/common/sameValue.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { ProjectView } from '../../shared/records/repo.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import {
  BOARD_RECENT_MS,
  type BoardLink,
  type BoardProject,
  byEnds,
  byFiling,
  type TaskBoard,
  type TaskBoardPush,
  type TaskView,
} from '../../shared/records/taskBoard.ts';
import type { TaskChange } from '../tasks/taskWriter.ts';
import { type BoardTasks, type CardsByTask, type CrewOnBoard, cardsUp, composeView } from './composeView.ts';

/** How long the changes of a burst gather before the windows hear of them together. */
export const BOARD_PUSH_COALESCE_MS = 50;
/** From this many rows on, a push carries only what changed. */
export const BOARD_DELTA_TRIGGER = 40;
/** How many rows are put together before the thread is let go. */
const SLICE_ROWS = 50;

export interface TaskProtocolOptions {
  readonly tasks: BoardTasks;
  readonly projects: () => readonly ProjectView[];
  readonly cards: { snapshot(): readonly Card[] };
  readonly crew: () => CrewOnBoard;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly emit: (push: TaskBoardPush) => void;
  readonly now: () => number;
  readonly coalesceMs?: number;
  readonly deltaTrigger?: number;
}

interface Row {
  readonly view: TaskView;
  readonly links: readonly BoardLink[];
}

/** What the windows were last sent. */
interface Sent {
  readonly seq: number;
  readonly rows: ReadonlyMap<string, Row>;
  readonly projects: readonly BoardProject[];
}

/**
 * Keeps the board of tasks in step with the record, and tells the windows what changed. Only the rows that a change could
 * touch are put together again.
 */
export class TaskProtocol {
  readonly #options: TaskProtocolOptions;
  readonly #stopListening: () => void;
  /** The rows as they were put together; none before anybody asked for the board. */
  #rows: Map<string, Row> | undefined;
  #building: Promise<void> | undefined;
  /** The tasks whose rows may show something else by now. */
  readonly #touched = new Set<string>();
  /** What the rows show of the cards about them. */
  #cardsUp: ReadonlyMap<string, ReturnType<typeof cardsUp>> = new Map();
  #projects: readonly BoardProject[] = [];
  #sent: Sent | undefined;
  #holds = 0;
  #owed = false;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #disposed = false;

  constructor(options: TaskProtocolOptions) {
    this.#options = options;
    this.#stopListening = options.tasks.onChange((change) => this.#changed(change));
  }

  /** The board as it is now. */
  board(): TaskBoard {
    return boardOf(this.#current(), this.#projects, this.#options);
  }

  /** The same, without holding up everybody else while its rows are first put together. */
  async read(): Promise<TaskBoard> {
    this.#building ??= this.#build().catch((error: unknown) => {
      // The next read begins anew.
      this.#building = undefined;
      throw error;
    });
    await this.#building;
    return this.board();
  }

  /** One task as the board shows it, on it or not. */
  viewOf(task: TaskRecord): TaskView {
    const { tasks, crew } = this.#options;
    return tasks.readProjection(() => composeView(task, { tasks, cards: this.#cards(), crew: crew() }));
  }

  projects(): readonly BoardProject[] {
    this.#current();
    return this.#projects;
  }

  /**
   * Publishes the live rows with their postures read afresh. `visit` sees each of their records first, and may write.
   * Answers whether anything was published.
   */
  refreshPresentation(visit: (task: TaskRecord) => void = () => {}): boolean {
    const { tasks } = this.#options;
    const live = tasks.readProjection(() => {
      const records = tasks.listLive();
      for (const task of records) visit(task);
      return records.map(({ id }) => id);
    });
    const rows = this.#rows;
    const before = new Map(live.map((id) => [id, rows?.get(id)]));
    for (const id of live) this.#touched.add(id);
    const now = this.#current();
    const changed = live.filter((id) => now.get(id) !== before.get(id));
    for (const id of changed) this.#tell(id);
    if (changed.length > 0) this.#push();
    return changed.length > 0;
  }

  /** A card went up, changed or left. */
  cardsChanged(): void {
    this.#push();
  }

  /** Keeps the windows' boards as they are until the answered function was called. */
  holdPushes(): () => void {
    this.#holds += 1;
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      this.#holds -= 1;
      if (this.#holds === 0 && this.#owed) this.#push();
    };
  }

  dispose(): void {
    this.#disposed = true;
    this.#stopListening();
    clearTimeout(this.#timer);
  }

  #changed({ taskIds, removed }: TaskChange): void {
    const { tasks } = this.#options;
    for (const id of taskIds) {
      this.#touched.add(id);
      for (const other of tasks.board.around(id)) this.#touched.add(other);
      this.#touchFormer(id);
      this.#tell(id);
    }
    for (const id of removed) {
      this.#touched.add(id);
      this.#touchFormer(id);
    }
    this.#push();
  }

  /** What a task was linked to and a part of before shows it no longer. */
  #touchFormer(id: string): void {
    const rows = this.#rows ?? new Map<string, Row>();
    const row = rows.get(id);
    if (row) {
      for (const { fromId, toId } of row.links) this.#touched.add(fromId).add(toId);
      if (row.view.parentId) this.#touched.add(row.view.parentId);
      return;
    }
    // It closed so long ago that the board has forgotten it, but not its whole.
    for (const { view } of rows.values())
      if (view.children.closedIds.includes(id)) this.#touched.add(view.id);
  }

  /** Tells whoever follows one task of it, without waiting for the board. */
  #tell(taskId: string): void {
    const { tasks, crew, broadcastEvent } = this.#options;
    const task = tasks.get(taskId);
    if (task === undefined) return;
    const posture = isClosedTask(task) ? undefined : crew().workPosture(task);
    broadcastEvent({
      type: 'task_changed',
      taskId,
      seq: tasks.boardSeq(),
      status: task.status,
      activity: task.activity,
      executionDeviceId: task.deviceId,
      ...(posture && { workPosture: posture }),
      ...(task.shape?.program && { program: true }),
    });
  }

  #push(): void {
    this.#owed = true;
    if (this.#holds > 0 || this.#disposed || this.#timer !== undefined) return;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      if (this.#holds === 0) this.#send();
    }, this.#options.coalesceMs ?? BOARD_PUSH_COALESCE_MS);
  }

  #send(): void {
    this.#owed = false;
    // Before the first window has asked for the board, nobody has one to change.
    if (this.#rows === undefined) return;
    const { tasks, now, emit, deltaTrigger = BOARD_DELTA_TRIGGER } = this.#options;
    const rows = new Map(this.#current());
    const projects = this.#projects;
    const seq = tasks.boardSeq();
    const before = this.#sent;
    this.#sent = { seq, rows, projects };
    if (before === undefined || rows.size < deltaTrigger) {
      emit(boardOf(rows, projects, this.#options));
      return;
    }
    const changed = [...rows.values()].filter((row) => before.rows.get(row.view.id) !== row);
    emit({
      from: before.seq,
      seq,
      at: now(),
      ...(projects !== before.projects && { projects: [...projects] }),
      tasks: changed.map(({ view }) => view),
      gone: [...before.rows.keys()].filter((id) => !rows.has(id)),
      links: linksOn(rows, changed),
    });
  }

  /** The rows after everything that changed until now. */
  #current(): ReadonlyMap<string, Row> {
    const { tasks, now } = this.#options;
    const rows = this.#rows ?? new Map<string, Row>();
    const oldest = now() - BOARD_RECENT_MS;
    tasks.readProjection(() => {
      if (this.#rows === undefined) {
        for (const { id } of [...tasks.listLive(), ...tasks.board.closedSince(oldest)]) this.#touched.add(id);
      }
      const cards = this.#cards();
      this.#touchByCards(cards);
      for (const id of this.#touched) this.#compose(id, rows, cards);
    });
    this.#touched.clear();
    for (const [id, { view }] of rows) if ((view.closedAt ?? oldest) < oldest) rows.delete(id);
    this.#rows = rows;
    this.#countProjects(rows);
    return rows;
  }

  /** Puts the first rows together a few at a time; what changes meanwhile is put together again at the end. */
  async #build(): Promise<void> {
    const { tasks, now } = this.#options;
    if (this.#rows !== undefined) return;
    const ids = [...tasks.listLive(), ...tasks.board.closedSince(now() - BOARD_RECENT_MS)].map(
      ({ id }) => id,
    );
    const rows = new Map<string, Row>();
    this.#touched.clear();
    for (let from = 0; from < ids.length; from += SLICE_ROWS) {
      const cards = this.#cards();
      this.#touchByCards(cards);
      tasks.readProjection(() => {
        for (const id of ids.slice(from, from + SLICE_ROWS)) this.#compose(id, rows, cards);
      });
      await nextTurn();
      if (this.#disposed || this.#rows !== undefined) return;
    }
    this.#rows = rows;
  }

  #compose(id: string, rows: Map<string, Row>, cards: CardsByTask): void {
    const { tasks, crew } = this.#options;
    const task = tasks.get(id);
    if (task === undefined) {
      rows.delete(id);
      return;
    }
    const links = tasks.board.links(id).map(({ fromId, toId, type }) => ({ fromId, toId, type }));
    const row = { view: composeView(task, { tasks, cards, crew: crew() }), links };
    const before = rows.get(id);
    // A row that shows the same stays the same, for whoever compares it.
    if (before === undefined || !sameValue(before, row)) rows.set(id, row);
  }

  /** A card of the app's that belongs to no task is about the row that was filed for it. */
  #cards(): CardsByTask {
    const { tasks, cards } = this.#options;
    const up = cards.snapshot();
    const filed = up.some(({ taskId }) => taskId === undefined) ? tasks.capture.cardRows() : [];
    const rows = new Map(filed.map(({ id, gate }) => [gate?.ref, id]));
    return Map.groupBy(up, ({ id, taskId }) => taskId ?? rows.get(id));
  }

  /** Most changes of a card write no task, and yet its row shows another one then. */
  #touchByCards(cards: CardsByTask): void {
    const before = this.#cardsUp;
    this.#cardsUp = new Map(
      [...cards].flatMap(([id, about]) => (id === undefined ? [] : [[id, cardsUp(about)] as const])),
    );
    for (const id of new Set([...before.keys(), ...this.#cardsUp.keys()])) {
      if (!sameValue(before.get(id), this.#cardsUp.get(id))) this.#touched.add(id);
    }
  }

  #countProjects(rows: ReadonlyMap<string, Row>): void {
    const counts = Map.groupBy(rows.values(), ({ view }) => view.projectId);
    const projects = this.#options.projects().map((project) => {
      const own = counts.get(project.id) ?? [];
      const count = (holds: (view: TaskView) => boolean) => own.filter(({ view }) => holds(view)).length;
      return {
        ...project,
        tasks: {
          open: count(({ status }) => status === 'open'),
          active: count(({ status }) => status === 'active'),
          closed: count(isClosedTask),
        },
      };
    });
    if (!sameValue(projects, this.#projects)) this.#projects = projects;
  }
}

function boardOf(
  rows: ReadonlyMap<string, Row>,
  projects: readonly BoardProject[],
  { tasks, now }: Pick<TaskProtocolOptions, 'tasks' | 'now'>,
): TaskBoard {
  const all = [...rows.values()];
  return {
    seq: tasks.boardSeq(),
    at: now(),
    projects: [...projects],
    tasks: all.map(({ view }) => view).toSorted(byFiling),
    links: linksOn(rows, all),
  };
}

/** The links of these rows whose both ends are on the board, each once. */
function linksOn(rows: ReadonlyMap<string, Row>, of: readonly Row[]): BoardLink[] {
  const links = new Map<string, BoardLink>();
  for (const link of of.flatMap((row) => row.links)) {
    const { fromId, toId, type } = link;
    if (rows.has(fromId) && rows.has(toId)) links.set(`${fromId}\n${toId}\n${type}`, link);
  }
  return [...links.values()].toSorted(byEnds);
}
