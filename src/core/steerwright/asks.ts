import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import { steerwrightPictureOnly } from '../../shared/i18n/messages.ts';
import { type AskFile, type AskRecord, ownWordsOf } from '../../shared/records/ask.ts';
import { shortTaskTitle } from '../../shared/records/task.ts';
import type { OpenedAsk } from '../tasks/asks.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { BoundTool } from '../tools/boundTool.ts';

/** How a turn ended for the messages that it read. */
export interface ReadMessages {
  readonly askIds: readonly string[];
  /** The words that the turn closed with; null for none. */
  readonly closing: string | null;
  /** Why it failed, without anything secret; a good turn has none. */
  readonly error?: string | undefined;
}

/** A message that no action had attached, and where it was filed instead. */
export interface AskFallback {
  readonly askId: string;
  readonly via: 'hint' | 'question';
  readonly taskId: string;
}

export interface AttachOptions {
  /** The message started the task. */
  readonly created?: boolean;
  /** The message is about the task, which is not its work yet. */
  readonly tie?: boolean;
  /** The question to the task's crewmate whose answer the message waits for. */
  readonly requestId?: string | undefined;
}

const PROBLEM = 'hit a problem: ';
/** Why a turn failed that the app was closed in. */
export const APP_CLOSED = 'the app closed before this turn ended';

/**
 * Keeps every message of the captain, and leaves none without a task: what no action attached is filed on the task that
 * the captain pointed at, else as a question with the turn's closing words.
 */
export class AskCapture {
  readonly #tasks: Pick<TaskService, 'atomic' | 'capture' | 'get'>;
  readonly #touched: (taskId: string) => void;
  /** The message that a running tool call acts for, also after its awaits. */
  readonly #calling = new AsyncLocalStorage<{ readonly askId: string | undefined }>();
  /** The message that the turn serves now. */
  #current: string | undefined;

  /** `touched` hears of each task that an action for a message attached. */
  constructor(
    tasks: Pick<TaskService, 'atomic' | 'capture' | 'get'>,
    touched: (taskId: string) => void = () => {},
  ) {
    this.#tasks = tasks;
    this.#touched = touched;
  }

  /** Saves a message. From now on it is the one that is served. */
  open(message: Omit<OpenedAsk, 'id'>): AskRecord {
    const ask = this.#tasks.capture.openAsk({ ...message, id: randomUUID() });
    this.#current = ask.id;
    return ask;
  }

  /** A turn starts, which serves nobody's words until it selects a message. */
  beginTurn(): void {
    this.#current = undefined;
  }

  /** The turn serves this message, which may have been served before. */
  select(askId: string): void {
    this.#current = askId;
  }

  current(): AskRecord | undefined {
    const call = this.#calling.getStore();
    const askId = call ? call.askId : this.#current;
    return askId === undefined ? undefined : this.#tasks.capture.getAsk(askId);
  }

  /** Attaches the message that is served to a task; false when nobody's words are. */
  attach(taskId: string, tool: string, { created, tie, requestId }: AttachOptions = {}): boolean {
    const ask = this.current();
    if (ask === undefined) return false;
    this.#tasks.capture.attachAsk(ask.id, taskId, {
      via: `tool:${tool}`,
      ...(created && { started: true }),
      ...(tie && { tie }),
      ...(requestId !== undefined && { requestId }),
    });
    this.#touched(taskId);
    return true;
  }

  /** Closes the messages that a turn read and files those without a task. A message served again is filed once. */
  endTurn({ askIds, closing, error }: ReadMessages): readonly AskFallback[] {
    this.#current = undefined;
    const outcome = error === undefined ? closing : `${PROBLEM}${error}`;
    return this.#tasks.atomic(() =>
      askIds.flatMap((askId) => {
        const { capture } = this.#tasks;
        const ask = capture.getAsk(askId);
        if (ask === undefined) return [];
        capture.closeAsk(askId, error === undefined ? 'closed' : 'failed');
        if (ask.taskId === null) return this.#file(ask, outcome);
        const filed = this.#tasks.get(ask.taskId);
        if (filed?.kind === 'question' && filed.outcome?.startsWith(PROBLEM)) {
          capture.answerQuestion(filed.id, outcome);
        }
        return [];
      }),
    );
  }

  /**
   * Files the messages whose turn the app was closed in. Those whose words still wait on the lane are left to the turn
   * that serves them.
   */
  reconcileStranded(parked: ReadonlySet<string>): readonly AskFallback[] {
    const stranded = this.#tasks.capture.listOpenAsks().filter(({ id }) => !parked.has(id));
    return this.endTurn({ askIds: stranded.map(({ id }) => id), closing: null, error: APP_CLOSED });
  }

  /** The pictures of the message that is served, for whoever is sent on its account. */
  currentPictures(): readonly AskFile[] {
    return this.current()?.attachments ?? [];
  }

  /**
   * The tool, each of whose calls acts for one message: the one that it names, else the one that is served when the call
   * begins. A message that arrives while the call waits is none of its business.
   */
  withAskAttribution(tool: BoundTool): BoundTool {
    return {
      ...tool,
      run: (args, signal) =>
        this.#calling.run({ askId: this.namedBy(args) ?? this.#current }, () => tool.run(args, signal)),
    };
  }

  /** The id of the message that a call names as the one it acts for. */
  namedBy(args: unknown): string | undefined {
    const named = typeof args === 'object' && args !== null && 'ask_id' in args ? args.ask_id : undefined;
    return typeof named === 'string' ? named : undefined;
  }

  #file(ask: AskRecord, outcome: string | null): readonly AskFallback[] {
    const { capture } = this.#tasks;
    const hinted = ask.hintTaskId === null ? undefined : this.#tasks.get(ask.hintTaskId);
    const title = shortTaskTitle(ownWordsOf(ask) || ask.text) || steerwrightPictureOnly();
    const { id: taskId } = hinted ?? capture.fileQuestion({ title, outcome });
    capture.attachAsk(ask.id, taskId, { via: 'host:fallback' });
    return [{ askId: ask.id, via: hinted ? 'hint' : 'question', taskId }];
  }
}
