import { sep } from 'node:path';
import { errorWords } from '../../shared/common/errorWords.ts';
import { givenFields } from '../../shared/common/givenFields.ts';
import type { PlacedEvent, PlacedSpec, PlacedState } from '../../shared/link/placedSession.ts';
import { wayInto } from '../common/pathWithin.ts';
import {
  type ClientBackgroundTask,
  crewmateResumeToken,
  type ModelSession,
  type PromptPicture,
  type SessionEvent,
  StoppedBeforeStartError,
} from '../session/contract.ts';
import type { PlacedTask } from './placedTasks.ts';

const STREAM_MS = 25;

type StreamedWords = Extract<SessionEvent, { type: 'assistant_delta' | 'thinking_delta' }>;

interface RunningTurn {
  readonly turn: number;
  readonly orderId: string;
  readonly steers: { readonly orderId: string; readonly text: string }[];
  /** Resolves once its end was told. */
  readonly over: PromiseWithResolvers<void>;
}

/** One task's conversation on this computer. Whatever it tells is numbered, and goes to the home. */
export class HeldConversation {
  readonly #task: PlacedTask;
  readonly #session: ModelSession;
  readonly #endHearing: () => void;
  #turn: RunningTurn | undefined;
  /** What the client runs in the background by itself, and since when. */
  #clientTasks: ReadonlyMap<string, { readonly task: ClientBackgroundTask; readonly since: number }> =
    new Map();
  #isLeft = false;
  /** Streamed words that are still to be told. */
  #words: StreamedWords | undefined;
  #wordsDue: NodeJS.Timeout | undefined;

  constructor(task: PlacedTask, session: ModelSession, now: () => number) {
    this.#task = task;
    this.#session = session;
    this.#keepToken();
    this.#endHearing = session.subscribe((event) => this.#hear(event, now()));
  }

  get turn(): Pick<RunningTurn, 'orderId' | 'turn'> | undefined {
    return this.#turn && { turn: this.#turn.turn, orderId: this.#turn.orderId };
  }

  get isWorking(): boolean {
    return this.#turn !== undefined || this.#session.isStreaming();
  }

  /** Whether an open that names this model would change nothing. */
  runsOn({ backend, model }: Pick<PlacedSpec, 'backend' | 'model'>): boolean {
    const runs = this.#session.modelRef();
    const isSameBackend = (this.#session.resume()?.backend ?? backend) === backend;
    return isSameBackend && runs?.provider === model.provider && runs.id === model.id;
  }

  state(): PlacedState {
    const session = this.#session;
    const record = session.recordPath();
    const way = record === undefined ? undefined : wayInto(this.#task.folders.sessions, record);
    const model = session.modelRef();
    return givenFields({
      sessionId: session.sessionId,
      record: way?.replaceAll(sep, '/'),
      model: model && { provider: model.provider, id: model.id },
      label: session.modelLabel(),
      thinking: session.reasoning?.()?.level,
      streaming: this.isWorking,
    });
  }

  /** Begins a turn; its events tell the rest. */
  prompt(
    { turn, orderId }: Pick<RunningTurn, 'orderId' | 'turn'>,
    text: string,
    pictures: readonly PromptPicture[],
  ): void {
    const running: RunningTurn = { turn, orderId, steers: [], over: Promise.withResolvers() };
    this.#turn = running;
    this.#tell({ type: 'turn_started', turn, orderId });
    this.#session.prompt(text, pictures).then(
      () => this.#ended(running, { outcome: 'done' }),
      (error: unknown) =>
        this.#ended(running, {
          outcome: error instanceof StoppedBeforeStartError ? 'not-started' : 'failed',
          error: errorWords(error),
        }),
    );
  }

  /** False where no turn runs that could read the words. */
  async steer(orderId: string, text: string, pictures: readonly PromptPicture[]): Promise<boolean> {
    const running = this.#turn;
    if (!running) return false;
    const steer = { orderId, text };
    running.steers.push(steer);
    try {
      await this.#session.steer(text, pictures);
      return true;
    } catch (error) {
      running.steers.splice(running.steers.indexOf(steer), 1);
      console.error(`[work] The running turn of ${this.#task.id} took no further words:`, error);
      return false;
    }
  }

  /**
   * Stops whoever works where nothing of it is lost, and resolves once that was told. The signal takes it back, as long as it
   * hasn't happened. A turn that can't be stopped so is waited for.
   */
  async stopSafely(signal: AbortSignal): Promise<'stopped' | 'withdrawn' | 'ended'> {
    const running = this.#turn;
    const outcome = await this.#session.stopSafely?.({ signal });
    if (outcome === 'withdrawn') return outcome;
    const { promise: isTakenBack, resolve } = Promise.withResolvers<'withdrawn'>();
    const takeBack = () => resolve('withdrawn');
    if (signal.aborted) takeBack();
    signal.addEventListener('abort', takeBack);
    const over = (running?.over.promise ?? Promise.resolve()).then(() => outcome ?? 'ended');
    // What was stopped stays so, whatever is taken back meanwhile.
    const end = await (outcome === 'stopped' ? over : Promise.race([over, isTakenBack]));
    signal.removeEventListener('abort', takeBack);
    return end;
  }

  async interrupt(reason: string | undefined): Promise<boolean> {
    const wasWorking = this.isWorking;
    if (wasWorking) await this.#session.abort(reason);
    return wasWorking;
  }

  /**
   * Ends it, and settles once nothing of it is left. Answers what its client ran in the background. A run that only stops tells nothing:
   * the next one says that the turn was cut.
   */
  async leave({
    isQuiet = false,
  } = {}): Promise<readonly { readonly task: ClientBackgroundTask; readonly since: number }[]> {
    this.#isLeft = true;
    this.#endHearing();
    const turn = this.#turn;
    this.#turn = undefined;
    this.#tellWords();
    if (turn && !isQuiet) await this.#tellEnd(turn, { outcome: 'cut' });
    turn?.over.resolve();
    this.#session.dispose();
    await this.#session.closed().catch((error: unknown) => {
      console.error(`[work] The conversation of ${this.#task.id} did not end well:`, error);
    });
    return [...this.#clientTasks.values()];
  }

  #hear(event: SessionEvent, now: number): void {
    if (event.type === 'background_work_changed' && event.tasks) {
      const before = this.#clientTasks;
      this.#clientTasks = new Map(
        event.tasks.map((task) => [task.id, before.get(task.id) ?? { task, since: now }]),
      );
    }
    if (event.type === 'assistant_delta' || event.type === 'thinking_delta') this.#stream(event);
    else this.#tell(event);
  }

  /** Models stream a word or less at a time. What comes within a moment is one event. */
  #stream(event: StreamedWords): void {
    if (this.#words && this.#words.type !== event.type) this.#tellWords();
    this.#words = { ...event, text: (this.#words?.text ?? '') + event.text };
    this.#wordsDue ??= setTimeout(() => this.#tellWords(), STREAM_MS);
  }

  #tellWords(): void {
    const words = this.#words;
    clearTimeout(this.#wordsDue);
    this.#wordsDue = undefined;
    this.#words = undefined;
    if (words) this.#task.tell(words);
  }

  async #ended(
    running: RunningTurn,
    how: Pick<Extract<PlacedEvent, { type: 'turn_ended' }>, 'error' | 'outcome'>,
  ): Promise<void> {
    if (this.#isLeft || this.#turn !== running) return;
    const unread = this.#unreadOf(running);
    this.#turn = undefined;
    this.#keepToken();
    await this.#tellEnd(running, { ...how, ...(unread.length > 0 && { unread }), state: this.state() });
    running.over.resolve();
  }

  /** The end is on the disk before the order book forgets that the turn ran. */
  async #tellEnd(
    { turn, orderId }: RunningTurn,
    how: Omit<Extract<PlacedEvent, { type: 'turn_ended' }>, 'orderId' | 'turn' | 'type'>,
  ): Promise<void> {
    const { events, orders } = this.#task;
    this.#tell({ type: 'turn_ended', turn, orderId, ...how });
    await events.save();
    orders.ended(turn);
  }

  #unreadOf({ steers }: RunningTurn): RunningTurn['steers'] {
    const left = [...steers];
    return this.#session.takeUndeliveredSteers().flatMap((text) => {
      const place = left.findIndex((steer) => steer.text === text);
      return place === -1 ? [] : left.splice(place, 1);
    });
  }

  /** A conversation that was never answered can begin again under another id. */
  #keepToken(): void {
    const handle = this.#session.resume();
    if (!handle) return;
    const conversation = { backend: handle.backend, token: crewmateResumeToken(handle) };
    const kept = this.#task.state().conversation;
    if (kept?.token !== conversation.token) this.#task.change({ conversation });
  }

  #tell(event: SessionEvent | PlacedEvent): void {
    this.#tellWords();
    this.#task.tell(event);
  }
}
