import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type { PlacedEventRecord, PlacedSpec, PlacedState } from '../../shared/link/placedSession.ts';
import { placedTaskFolders } from '../../shared/link/placedWork.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import { Listeners } from '../common/listeners.ts';
import { type AppPaths, crewmateSessionsDir } from '../common/paths.ts';
import type { ControlProfile, SessionBackend } from '../session/contract.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import type { PlacedStore } from '../storage/placedStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { type PlacedLink, PlacedSession } from './placedSession.ts';
import type { Roster, WorkComputers } from './workComputers.ts';

/** What the home's side of placed work asks of the crew. */
export interface CrewOfPlaced {
  /** Has the conversation that another computer holds be open here again, with the turn that goes on there. */
  readonly takeUp: (taskId: string) => Promise<void>;
  /** A computer that takes work is there again. */
  readonly reached: (deviceId: string) => void;
  /** Ends a crewmate's turn and its conversation; its task stays as it is. */
  readonly stop: (taskId: string) => Promise<void>;
  /** Gives a task whose computer goes a working copy here, with what it had there. */
  readonly goOnHere: (task: TaskRecord) => Promise<void>;
}

export interface PlacedSessionsHost {
  readonly computers: WorkComputers;
  readonly store: PlacedStore;
  readonly tasks: Pick<TaskService, 'get' | 'listActive' | 'onChange'>;
  readonly inbox: Pick<InboxStore, 'inFlight'>;
  readonly paths: AppPaths;
  readonly profiles: Readonly<Record<SessionBackend, ControlProfile>>;
  readonly crew: () => CrewOfPlaced;
  /** The task is closed, and what is left of it there comes home. */
  readonly closed: (task: TaskRecord) => void;
  readonly onProblem: (line: string) => void;
}

/** A request of a computer about a task that this home doesn't have there. */
export const NO_PLACED_TASK = 'No task of this home runs on that computer.';

/** The conversations of crewmates that other computers hold for this home. */
export class PlacedSessions {
  readonly #host: PlacedSessionsHost;
  readonly #held = new Map<string, PlacedSession>();
  /** What was told here of conversations that nobody owns any more. */
  readonly #told = new Map<string, number>();
  readonly #changes = new Listeners<[taskId: string]>();
  readonly #rosters = new Map<string, Roster>();

  constructor(host: PlacedSessionsHost) {
    this.#host = host;
  }

  /** From now on that computer hears of each close. Answers what ends that. */
  watch(): () => void {
    const { tasks } = this.#host;
    return tasks.onChange(({ taskIds }) => {
      for (const taskId of taskIds) {
        const task = tasks.get(taskId);
        if (!task?.deviceId || !isClosedTask(task)) continue;
        this.#changes.tell(taskId);
      }
    });
  }

  /** The folders that the task has on its computer, as that one said last. */
  foldersThere({ id, deviceId }: Pick<TaskRecord, 'deviceId' | 'id'>) {
    const roster = deviceId === null ? undefined : this.#rosters.get(deviceId);
    return roster && placedTaskFolders(roster.tasksDir, id, roster.worktreesDir);
  }

  /** The task's conversation, while it is open here. */
  heldSession(taskId: string): PlacedSession | undefined {
    return this.#held.get(taskId);
  }

  /**
   * The conversation that the task's computer holds for an earlier run of this home, or what it has still to tell of one; nothing where
   * there is neither.
   */
  async attach(task: TaskRecord): Promise<PlacedSession | undefined> {
    const { deviceId, sessionFile } = task;
    const held = this.#held.get(task.id);
    if (held || deviceId === null || sessionFile === null) return held;
    const row = this.#rosters.get(deviceId)?.tasks.find((one) => one.task === task.id);
    if (row === undefined || row.closed) return undefined;
    const backend = backendOf(sessionFile);
    const isContinuing = row.state?.streaming === true && row.running === undefined;
    const known = row.state ?? stateOf(sessionFile, backend);
    const session = this.#own(task, deviceId, { backend, state: known, isContinuing });
    if (!row.open) session.lost(row.seq);
    return session;
  }

  /** Opens the task's conversation on its computer, or goes on with the one that it had there. */
  async open(task: TaskRecord, spec: PlacedSpec): Promise<PlacedSession> {
    const { deviceId } = task;
    if (deviceId === null) throw new Error('The task runs on this computer.');
    const { computers } = this.#host;
    const answer = await computers.ask(deviceId, 'amx:session:open', {
      ...{ orderId: randomUUID(), task: task.id, spec },
    });
    if ('nothingOpened' in answer) throw new Error(answer.nothingOpened);
    if (!('state' in answer)) throw new Error('That computer holds no conversation for the task.');
    return this.#own(task, deviceId, { backend: spec.backend, state: answer.state });
  }

  /** What a computer tells of a conversation. It waits until somebody here listens. */
  async events(
    deviceId: string,
    { task: taskId, records }: { readonly task: string; readonly records: readonly PlacedEventRecord[] },
  ): Promise<{ readonly through: number; readonly kept: number }> {
    const { store, computers } = this.#host;
    // The turn that they belong to has to be taken up first.
    await computers.settled(deviceId);
    const session = await this.#listening(deviceId, taskId);
    if (session === undefined) {
      // Nobody hears of closed work any more.
      return { through: Number.MAX_SAFE_INTEGER, kept: Number.MAX_SAFE_INTEGER };
    }
    const through = await session.take(records);
    return { through, kept: store.of(taskId, deviceId).kept };
  }

  /** Brings what a computer holds and what this home has there to one state, after whatever happened on either side. */
  async met(deviceId: string, roster: Roster): Promise<void> {
    const { tasks, crew, computers } = this.#host;
    this.#rosters.set(deviceId, roster);
    for (const { task: taskId, open, closed } of roster.tasks) {
      const task = tasks.get(taskId);
      // One that this home doesn't know is left alone: its record may come back.
      if (task === undefined || closed) continue;
      const asked = { orderId: randomUUID(), task: taskId };
      if (isClosedTask(task)) this.#host.closed(task);
      else if (task.deviceId !== deviceId && open) {
        await computers.ask(deviceId, 'amx:session:let-go', asked);
      }
    }
    for (const task of tasks.listActive()) {
      if (task.deviceId !== deviceId) continue;
      const row = roster.tasks.find((one) => one.task === task.id);
      const session = this.#held.get(task.id);
      if (session && !row?.open) session.lost(row?.seq ?? 0);
      else if (!session && this.#isOwed(task, deviceId, row)) await crew().takeUp(task.id);
    }
  }

  /** Whether that computer holds a conversation, or has yet to tell what became of one. */
  #isOwed({ id }: TaskRecord, deviceId: string, row: Roster['tasks'][number] | undefined): boolean {
    const { store, inbox } = this.#host;
    if (row === undefined) return inbox.inFlight(id).length > 0;
    return row.open || row.seq > store.of(id, deviceId).kept || inbox.inFlight(id).length > 0;
  }

  #own(
    task: TaskRecord,
    deviceId: string,
    of: { readonly backend: SessionBackend; readonly state: PlacedState; readonly isContinuing?: boolean },
  ): PlacedSession {
    const { profiles, paths, store } = this.#host;
    const { id: taskId } = task;
    const session = new PlacedSession({
      ...{ ...of, taskId, deviceId, store },
      controlProfile: profiles[of.backend],
      link: this.#linkTo(deviceId, taskId),
      sessionsDir: crewmateSessionsDir(paths, taskId),
      through: this.#told.get(taskId),
      retired: (ended) => {
        this.#told.set(taskId, ended.elsewhere.heard().through);
        if (this.#held.get(taskId) === ended) this.#held.delete(taskId);
      },
    });
    this.#held.get(taskId)?.elsewhere.leave();
    this.#held.set(taskId, session);
    this.#changes.tell(taskId);
    return session;
  }

  #linkTo(deviceId: string, task: string): PlacedLink {
    const { computers } = this.#host;
    type Ask = (...order: readonly unknown[]) => Promise<never>;
    // The task is the one field that every order of a session has.
    const ask = computers.ask.bind(computers) as Ask;
    const askUntilAnswered = computers.askUntilAnswered.bind(computers) as Ask;
    return {
      ask: (channel, order) => ask(deviceId, channel, { ...order, task }),
      askUntilAnswered: (channel, order, signal) =>
        askUntilAnswered(deviceId, channel, signal, { ...order, task }),
    };
  }

  /** The conversation whose events these are, once it is open here; nothing for work that is closed. */
  async #listening(deviceId: string, taskId: string): Promise<PlacedSession | undefined> {
    for (;;) {
      const task = this.#host.tasks.get(taskId);
      if (task?.deviceId !== deviceId) throw new Error(NO_PLACED_TASK);
      if (isClosedTask(task)) return undefined;
      const session = this.#held.get(taskId);
      if (session) return session;
      const changed = Promise.withResolvers<void>();
      const stop = this.#changes.subscribe((changedId) => changedId === taskId && changed.resolve());
      await changed.promise;
      stop();
    }
  }
}

/** A conversation of the in-process runtime is named by its file, one of a client by its id. */
function backendOf(token: string): SessionBackend {
  return token.endsWith('.jsonl') ? 'pi' : 'claude';
}

/** What the task's record tells of a conversation that nobody holds any more. */
function stateOf(token: string, backend: SessionBackend): PlacedState {
  if (backend === 'claude') return { sessionId: token, streaming: false };
  return { sessionId: basename(token, '.jsonl'), record: basename(token), streaming: false };
}
