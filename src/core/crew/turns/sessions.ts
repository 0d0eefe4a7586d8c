import { errorWords } from '../../../shared/common/errorWords.ts';
import { isClosedTask, type TaskRecord, titleAndKey } from '../../../shared/records/task.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import { singleFlight } from '../../common/singleFlight.ts';
import {
  type CrewmateSpec,
  crewmateResumeToken,
  type ModelSession,
  type SessionBackend,
  type SessionEvent,
  type SessionFactory,
} from '../../session/contract.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { TaskGraphRefusal } from '../../tasks/refusals.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { CrewConversations, InterruptSource, TaskEnding, TaskRuntime } from '../crewCore.ts';
import type { CrewStand, CrewStands } from '../starting/stand.ts';

/** How long a quit waits for the turns that it cuts, so that what they used is still written down. */
export const QUIT_SETTLE_MS = 5_000;

export interface CrewSessionsHost {
  readonly runtimes: Map<string, TaskRuntime>;
  readonly factories: Partial<Record<SessionBackend, SessionFactory>>;
  readonly stands: Pick<CrewStands, 'recorded' | 'reopened' | 'canServe'>;
  readonly serves: (accountId: string) => boolean;
  readonly tasks: Pick<TaskService, 'get' | 'graph' | 'turns'>;
  readonly inbox: Pick<InboxStore, 'isPaused' | 'pause' | 'resume'>;
  readonly specFor: (task: TaskRecord, stand: CrewStand) => Promise<CrewmateSpec>;
  readonly elsewhere: ConversationsElsewhere;
  readonly started: (runtime: TaskRuntime) => void;
  readonly hear: (runtime: TaskRuntime, event: SessionEvent) => void;
  /** Settles once a turn that is being prepared has begun, or has come to nothing. */
  readonly begun: (taskId: string) => Promise<void>;
  readonly serveLane: (taskId: string) => Promise<void>;
  readonly ending: TaskEnding;
  readonly tell: (text: string, taskId: string) => void;
}

/** The conversations of tasks that run on other computers. */
export interface ConversationsElsewhere {
  /** Goes on with the one that the task had there, unless it begins anew. */
  readonly open: (task: TaskRecord, stand: CrewStand, isAnew: boolean) => Promise<ModelSession>;
  /** Finds what is held there for an earlier run of this home, and opens nothing. */
  readonly attach: (task: TaskRecord) => Promise<ModelSession | undefined>;
}

/** The one owner of crewmates' conversations: at most one for a task, whoever asks and however often. */
export class CrewSessions implements CrewConversations {
  readonly #host: CrewSessionsHost;
  /** Conversations that end, by their task: a working copy goes only after them. */
  readonly #leaving = new Map<string, Promise<void>>();
  /** Those whose first conversation a start opens: what becomes of it is the start's to say. */
  readonly #starting = new Set<string>();
  readonly #renewed = new Set<string>();
  #closing = false;
  #ended: Promise<void> | undefined;
  readonly #opened = singleFlight((taskId: string) => this.#open(taskId));

  constructor(host: CrewSessionsHost) {
    this.#host = host;
  }

  async open(task: TaskRecord): Promise<TaskRuntime> {
    this.#starting.add(task.id);
    try {
      const runtime = await this.#opened(task.id);
      this.#host.started(runtime);
      // The start has more to write down before the first turn begins.
      queueMicrotask(() => void this.#host.serveLane(task.id));
      return runtime;
    } finally {
      this.#starting.delete(task.id);
    }
  }

  async resumeTask(taskId: string): Promise<TaskRuntime | undefined> {
    const { runtimes, tasks, serves } = this.#host;
    const runtime = runtimes.get(taskId);
    if (runtime?.stopping || this.#leaving.has(taskId)) {
      throw new Error(`Task ${taskId} already has a crewmate that is stopping.`);
    }
    const isGone = runtime?.session.elsewhere?.isLost() === true;
    if (runtime && (isWorking(runtime) || (!isGone && (!runtime.accountId || serves(runtime.accountId))))) {
      return runtime;
    }
    const task = tasks.get(taskId);
    if (task?.status !== 'active' || !this.#host.stands.canServe(task)) return undefined;
    // Another account goes on with the conversation.
    if (runtime && runtimes.get(taskId) === runtime) await this.letGo(taskId);
    return this.#opened(taskId);
  }

  /** Owns the conversation that another computer holds for an earlier run of this home; nothing where there is none. */
  async attach(taskId: string): Promise<TaskRuntime | undefined> {
    const task = this.#live(taskId);
    const session = await this.#host.elsewhere.attach(task);
    return session && this.#own(task, session, undefined);
  }

  async interruptCrewmate(
    taskId: string,
    mode: 'interrupt' | 'cancel',
    source: InterruptSource,
    closing?: string,
  ): Promise<void> {
    const { tasks, inbox, begun, ending, tell } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined || isClosedTask(task)) return;
    const refusal = mode === 'cancel' ? tasks.graph.partsRefusal(task) : undefined;
    // A cancel that the record refuses stops nothing.
    if (refusal) throw new TaskGraphRefusal(refusal.text);
    const record = (effect: string, error?: string) =>
      tasks.turns.recordInterrupt(taskId, { ...source, mode, effect, ...(error && { error }) });
    const isLive = this.#host.runtimes.has(taskId);
    record(mode === 'cancel' && !isLive ? 'cancelled-record' : 'requested');
    // A turn that is still being prepared is stopped as it begins; a cancelled one never does.
    if (mode === 'interrupt') await begun(taskId);
    const runtime = this.#host.runtimes.get(taskId);
    if (runtime?.session.isStreaming()) {
      try {
        await this.#stopTurn(runtime);
        record('aborted-turn');
      } catch (error) {
        record('abort-failed', redactSecretWords(errorWords(error)));
        // What a cancel ends, it ends by force.
        if (mode === 'interrupt') throw error;
      }
    } else if (mode === 'interrupt') {
      // What waits for its next turn must not begin one behind the stop.
      if (tasks.get(taskId)?.status === 'active') inbox.pause(taskId);
      record('no-turn');
    }
    if (mode === 'interrupt') {
      tell(`Task "${task.title}" interrupted: it can still be told what to do`, taskId);
      return;
    }
    await ending.end(taskId, {
      status: 'dropped',
      reason: 'cancelled',
      actor: source.actor,
      ...(closing && { text: closing }),
    });
  }

  async releaseConversation(taskId: string): Promise<boolean> {
    const runtime = this.#host.runtimes.get(taskId);
    if (runtime === undefined) return false;
    await this.letGo(taskId);
    return true;
  }

  /** Ends the task's conversation, if there is one, and settles once nothing of it is left. */
  async letGo(taskId: string): Promise<void> {
    const runtime = this.#host.runtimes.get(taskId);
    if (runtime) {
      // A turn that this cuts has not failed.
      if (runtime.turn) runtime.turn.interrupted = true;
      this.#host.runtimes.delete(taskId);
      const gone = endOf(runtime.session).finally(() => this.#leaving.delete(taskId));
      this.#leaving.set(taskId, gone);
    }
    await this.#leaving.get(taskId);
  }

  /** Leaves a conversation that its model can no longer hold: the next one begins anew. */
  async renew(taskId: string): Promise<void> {
    this.#renewed.add(taskId);
    await this.letGo(taskId);
  }

  conversationHeld(taskId: string): boolean {
    return this.#host.runtimes.has(taskId);
  }

  conversationBusy(taskId: string): boolean {
    const runtime = this.#host.runtimes.get(taskId);
    return runtime !== undefined && isWorking(runtime);
  }

  accountHasActiveTurns(accountId: string): boolean {
    return [...this.#host.runtimes.values()].some(
      (runtime) => runtime.accountId === accountId && isWorking(runtime),
    );
  }

  /** Whether nothing of the conversation stands in the way of a turn. */
  isFree(taskId: string): boolean {
    return this.isAtRest(taskId) && !this.#host.inbox.isPaused(taskId);
  }

  /** Whether the conversation neither works nor begins or ends. */
  isAtRest(taskId: string): boolean {
    if (this.#closing || this.#leaving.has(taskId) || this.#starting.has(taskId)) return false;
    const runtime = this.#host.runtimes.get(taskId);
    return runtime === undefined || !(runtime.stopping || isWorking(runtime));
  }

  /** Whether it is still the task's conversation. */
  isOpen(runtime: TaskRuntime): boolean {
    return !this.#closing && this.#host.runtimes.get(runtime.taskId) === runtime;
  }

  /** Somebody spoke to the crewmate: it goes on. */
  wake(taskId: string): void {
    this.#host.inbox.resume(taskId);
  }

  /**
   * Ends every conversation for a quit; the tasks stay as they are, for the next start. A client that doesn't answer is
   * waited for no longer than the bound.
   */
  disposeAll(): Promise<void> {
    this.#closing = true;
    this.#ended ??= this.#endAll();
    return this.#ended;
  }

  get isClosing(): boolean {
    return this.#closing;
  }

  async #endAll(): Promise<void> {
    const ends = [...this.#host.runtimes.values()].map(({ session }) => {
      // What another computer holds goes on there, and the next start takes it up.
      if (!session.elsewhere) return endOf(session);
      session.elsewhere.leave();
      return undefined;
    });
    const late = Promise.withResolvers<void>();
    const timer = setTimeout(late.resolve, QUIT_SETTLE_MS);
    await Promise.race([Promise.all([...ends, ...this.#leaving.values()]), late.promise]);
    clearTimeout(timer);
  }

  async #stopTurn(runtime: TaskRuntime): Promise<void> {
    if (runtime.turn) runtime.turn.interrupted = true;
    this.#host.inbox.pause(runtime.taskId);
    runtime.stopping = true;
    try {
      await runtime.session.abort();
    } catch (error) {
      if (runtime.turn) delete runtime.turn.interrupted;
      this.#host.inbox.resume(runtime.taskId);
      throw error;
    } finally {
      delete runtime.stopping;
    }
  }

  async #open(taskId: string): Promise<TaskRuntime> {
    const { stands, elsewhere } = this.#host;
    const task = this.#live(taskId);
    const { sessionFile } = task;
    const stand = await (sessionFile === null ? stands.recorded(task) : stands.reopened(task));
    const isRenewed = this.#renewed.delete(taskId);
    const session =
      task.deviceId === null
        ? await this.#openHere(taskId, stand, isRenewed ? null : sessionFile)
        : await elsewhere.open(this.#live(taskId), stand, isRenewed);
    try {
      this.#live(taskId);
      stand.opened();
    } catch (error) {
      await endOf(session);
      throw error;
    }
    return this.#own(task, session, stand.binding?.accountId, isRenewed);
  }

  async #openHere(taskId: string, stand: CrewStand, resumed: string | null): Promise<ModelSession> {
    const { factories, specFor } = this.#host;
    const factory = factories[stand.backend];
    if (factory === undefined) {
      throw new Error(`No backend is registered to serve account "${stand.binding?.accountId ?? ''}".`);
    }
    const spec = await specFor(this.#live(taskId), stand);
    return factory.open(resumed === null ? spec : { ...spec, resumeToken: resumed });
  }

  #own(
    { id: taskId, assignee, key, sessionFile }: TaskRecord,
    session: ModelSession,
    accountId: string | undefined,
    isRenewed = false,
  ): TaskRuntime {
    const { runtimes, hear } = this.#host;
    const runtime: TaskRuntime = {
      ...{ taskId, session, accountId, unread: [] },
      label: assignee ?? `the crewmate on ${key}`,
      ...(tokenOf(session) !== sessionFile && { fresh: isRenewed ? 'renewed' : 'first' }),
    };
    runtimes.set(taskId, runtime);
    session.subscribe((event) => hear(runtime, event));
    return runtime;
  }

  /** Asked after each wait: a task that closed meanwhile gets no conversation. */
  #live(taskId: string): TaskRecord {
    const task = this.#host.tasks.get(taskId);
    if (task === undefined) throw new Error(`Task ${taskId} is gone.`);
    if (isClosedTask(task)) throw new Error(`${titleAndKey(task)} closed while it was being opened.`);
    if (task.status === 'open') throw new Error(`${titleAndKey(task)} went back to wait for its start.`);
    if (this.#closing) throw new Error('The app is closing.');
    return task;
  }
}

/** What reopens the conversation that the session is in now. */
export function tokenOf(session: ModelSession): string | null {
  const handle = session.resume();
  return handle === undefined ? null : crewmateResumeToken(handle);
}

/** A client can also go on by itself, behind a turn of ours. */
function isWorking({ turn, session }: TaskRuntime): boolean {
  return turn !== undefined || session.isStreaming();
}

async function endOf(session: ModelSession): Promise<void> {
  session.dispose();
  await session.closed().catch((error: unknown) => {
    console.error('[crew] A conversation did not end well:', error);
  });
}
