import { STEERWRIGHT_OWNER } from '../../shared/records/event.ts';
import type {
  ObservedDetail,
  ObservedModelUsage,
  ObservedSession,
  ObservedTurn,
  ObservedUsage,
} from '../../shared/records/observe.ts';
import { isClosedTask, type TaskRecord, titleAndKey } from '../../shared/records/task.ts';
import { conversationOf } from '../../shared/records/taskSession.ts';
import { redactObserveText } from '../common/redactObserveText.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { Seen, SessionReadings } from './sessionReadings.ts';

export const OBSERVE_DISABLED_MESSAGE =
  'Observe is for development and alpha builds. Start the app with AMBROVEX_DEV_OBSERVE=1 to have it here.';
/** The id of the steerwright's own conversation. */
export const STEERWRIGHT_SESSION_ID = STEERWRIGHT_OWNER;

export type Backend = ObservedSession['backend'];

/** The steerwright's conversation as its seat tells it. */
export interface SteerwrightSession {
  readonly backend: Backend;
  readonly model: string | null;
  readonly file: string | undefined;
  readonly status: string;
}

export interface ObserveServiceOptions {
  readonly enabled: boolean;
  readonly tasks: Pick<TaskService, 'list' | 'get'>;
  readonly sessions: Pick<SessionReadings, 'read'>;
  readonly steerwright: () => SteerwrightSession;
  /** Null for an account that is no longer registered. */
  readonly backendOf: (accountId: string) => Backend;
  readonly cardThreads: (sessionId: string) => ObservedDetail['threads'];
  readonly usage: {
    /** What each session used in all, by its id. */
    readonly totals: () => ReadonlyMap<string, ObservedUsage>;
    readonly byModel: (sessionId: string) => readonly ObservedModelUsage[];
  };
}

const SESSIONS_LISTED = 300;

/** Reads the agents' own conversations, for those who build and try the app. Nothing is kept but what was just read. */
export class ObserveService {
  readonly enabled: boolean;
  readonly #options: ObserveServiceOptions;

  constructor(options: ObserveServiceOptions) {
    this.enabled = options.enabled;
    this.#options = options;
  }

  /** The steerwright's first, then the crew's, the latest first. */
  async list(): Promise<readonly ObservedSession[]> {
    this.#refuseUnlessEnabled();
    const { tasks, steerwright, usage, backendOf } = this.#options;
    const totals = usage.totals();
    const { backend, model } = steerwright();
    const crew = tasks
      .list()
      .filter(({ kind, startedAt }) => kind === 'work' && startedAt !== null)
      .toSorted((one, other) => (other.startedAt ?? 0) - (one.startedAt ?? 0))
      .slice(0, SESSIONS_LISTED);
    return [
      {
        id: STEERWRIGHT_SESSION_ID,
        title: 'Steerwright',
        who: 'steerwright',
        backend,
        model,
        usage: totals.get(STEERWRIGHT_SESSION_ID) ?? {},
      },
      ...crew.map(
        (task): ObservedSession => ({
          id: task.id,
          title: redactObserveText(titleAndKey(task)),
          who: 'crewmate',
          backend: backendIn(task, backendOf),
          model: task.model,
          usage: totals.get(task.id) ?? {},
        }),
      ),
    ];
  }

  async detail(id: string): Promise<ObservedDetail> {
    this.#refuseUnlessEnabled();
    if (id === STEERWRIGHT_SESSION_ID) return this.#steerwright();
    const task = this.#options.tasks.get(id);
    if (task === undefined) throw new Error('There is no such session any more.');
    const backend = backendIn(task, this.#options.backendOf);
    const status = isClosedTask(task) ? task.status : (task.activity ?? task.status);
    const seen = await this.#options.sessions.read({ id, task });
    const note = crewNote(task, backend, seen);
    const isUnread = seen.transcript.turns.length === 0;
    const brief = { id: 'brief', kind: 'op' as const, text: redactObserveText(task.prompt) };
    return {
      ...this.#around(id, seen),
      status,
      backend,
      transcriptNote: note,
      ...(isUnread && task.prompt !== '' && { turns: [brief] }),
    };
  }

  /**
   * What was said in a session between two times, or without the first in the turn that went on at the second. Every build
   * answers this: it is for reports that the captain asked for.
   */
  async said(id: string, from: number | undefined, to: number): Promise<readonly ObservedTurn[]> {
    const { tasks, sessions, steerwright } = this.#options;
    const isSteerwright = id === STEERWRIGHT_SESSION_ID;
    const task = tasks.get(id);
    // Small questions are asked outside of every conversation.
    if (!isSteerwright && task === undefined) return [];
    const { transcript } = await sessions.read(
      isSteerwright || task === undefined ? { id, file: steerwright().file } : { id, task },
    );
    const turns = transcript.turns.filter(({ at = 0 }) => at <= to);
    if (from !== undefined) return turns.filter(({ at = 0 }) => at > from);
    const begin = turns.findLastIndex((turn, place) => isServed(turn) && !isServed(turns[place - 1]));
    return begin === -1 ? [] : turns.slice(begin);
  }

  async #steerwright(): Promise<ObservedDetail> {
    const { backend, file, status } = this.#options.steerwright();
    const id = STEERWRIGHT_SESSION_ID;
    const seen = await this.#options.sessions.read({ id, file });
    const isNone = seen.conversations.size === 0;
    return {
      ...this.#around(id, seen),
      status: isNone ? 'none' : status,
      backend,
      transcriptNote: isNone
        ? 'No session yet: the steerwright has not been asked anything.'
        : shortenedNote(seen),
    };
  }

  #around(id: string, { transcript }: Seen) {
    const { turns, error, authFailure } = transcript;
    const { cardThreads, usage } = this.#options;
    return {
      id,
      turns: [...turns],
      threads: cardThreads(id),
      usage: usage.byModel(id),
      error,
      authFailure,
    };
  }

  #refuseUnlessEnabled(): void {
    if (!this.enabled) throw new Error(OBSERVE_DISABLED_MESSAGE);
  }
}

function isServed(turn: ObservedTurn | undefined): boolean {
  return turn?.kind === 'user' || turn?.kind === 'op' || turn?.kind === 'context';
}

function crewNote(task: TaskRecord, backend: Backend, seen: Seen): string | null {
  const { sessionFile } = task;
  const isHere = sessionFile !== null && seen.conversations.has(conversationOf(sessionFile));
  if (backend === null) {
    const read = seen.conversations.size === 0 ? ' Its brief stands below.' : '';
    return `The account that this task ran on is no longer registered.${read}`;
  }
  if (isHere) return shortenedNote(seen);
  if (backend === 'claude' || sessionFile === null) {
    return "The client has not written this session's transcript yet. Its brief stands below.";
  }
  const name = sessionFile.split(/[/\\]/).at(-1);
  return `This session's file is missing or unreadable (${name}). Its brief stands below.`;
}

function shortenedNote({ isShortened }: Seen): string | null {
  return isShortened ? 'This is the newest part of a longer transcript.' : null;
}

/** A crewmate on no account runs in process. */
function backendIn({ accountId }: TaskRecord, backendOf: (accountId: string) => Backend): Backend {
  return accountId === null ? 'pi' : backendOf(accountId);
}
