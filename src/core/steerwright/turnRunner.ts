import type { AskRecord } from '../../shared/records/ask.ts';
import type { TurnImage } from '../../shared/records/attachment.ts';
import { isProgressTool, STEERWRIGHT_OWNER, type ZwEvent } from '../../shared/records/event.ts';
import type { ZwUsage } from '../../shared/records/usage.ts';
import { frameServedInput, type ServedSegmentInput } from '../../shared/servedInput.ts';
import { redactSecretWords } from '../common/secretWords.ts';
import type { ModelSession, SessionEvent } from '../session/contract.ts';
import type { InboxRow } from '../storage/inbox/inboxRow.ts';
import type { RecordedUsage } from '../storage/usage/usageStore.ts';
import { CAPTAIN_SAYS } from '../wakes/kindWords.ts';
import { drainWakes, renderWake } from '../wakes/renderWake.ts';
import { turnLine } from '../wakes/seat.ts';
import type { TypedWake } from '../wakes/wake.ts';
import type { MessagePlace } from './context/facts.ts';
import { FRESH_CONVERSATION, type TurnContext } from './context/turnContext.ts';
import type { SteerwrightSeat } from './seat/seat.ts';
import {
  STEERWRIGHT_CAPTAIN_THINKING_LEVEL,
  STEERWRIGHT_OPERATIONAL_THINKING_LEVEL,
  type SteerwrightTurn,
  thrownFailure,
} from './turn.ts';

/** A row with the pictures that go beside its words. */
export interface PicturedRow {
  readonly row: InboxRow;
  readonly images: readonly TurnImage[];
}

/** A message for the turn that runs, with the pictures that could be kept of it. */
export interface SteeredMessage {
  readonly ask: AskRecord;
  readonly images: readonly TurnImage[];
  readonly picturesDropped: boolean;
}

export interface TurnRunnerOptions {
  readonly seat: Pick<
    SteerwrightSeat,
    'renew' | 'undoRenewal' | 'conversation' | 'boundAccount' | 'modelRef' | 'lastTurns'
  >;
  readonly context: TurnContext;
  readonly emit: (event: ZwEvent) => void;
  readonly recordUsage: (usage: RecordedUsage) => void;
  readonly now: () => number;
}

interface Running {
  readonly turn: SteerwrightTurn;
  readonly session: ModelSession;
}

/** What a turn reads first. */
interface TurnInput {
  readonly rows: readonly PicturedRow[];
  readonly place: MessagePlace;
}

/** Puts one turn at a time to the seat's session, and hands it what the captain says meanwhile. */
export class TurnRunner {
  readonly #options: TurnRunnerOptions;
  readonly #handingOver = new Set<Promise<void>>();
  /** The messages and wakes of turns that were too long for a fresh conversation: no further one would help. */
  readonly #tooLong = new Set<string | number>();
  #running: Running | undefined;

  constructor(options: TurnRunnerOptions) {
    this.#options = options;
  }

  /**
   * Runs the turn and answers the words that it was handed and did not read. `sent` is called as its rows go out; when it
   * throws, they don't.
   */
  async run(
    turn: SteerwrightTurn,
    session: ModelSession,
    rows: readonly PicturedRow[],
    { place, sent }: { readonly place: MessagePlace; readonly sent: () => void },
  ): Promise<readonly string[]> {
    this.#running = { turn, session };
    try {
      sent();
    } catch (error) {
      this.#running = undefined;
      throw error;
    }
    const unread = await this.#serve({ turn, session }, { rows, place });
    const parts = [...turn.askIds, ...turn.wakeIds];
    if (!turn.failure?.contextOverflow || parts.some((part) => this.#tooLong.has(part))) return unread;
    // The conversation no longer fits its model: the turn is served once more, at the start of a fresh one.
    const lost = turn.startAnew();
    const fresh = await this.#renewed(turn);
    if (fresh === undefined) return lost;
    const left = await this.#serve({ turn, session: fresh }, { rows, place });
    if (turn.failure?.contextOverflow) {
      for (const part of parts) this.#tooLong.add(part);
      await this.#options.seat.undoRenewal();
      this.#options.context.returned();
    }
    return [...lost, ...left];
  }

  /**
   * Hands the captain's words to the running turn, and calls `taken` once the session has them; without a running turn,
   * or where the session refuses them, it never does.
   */
  async steer(message: SteeredMessage, taken: () => void): Promise<void> {
    const running = this.#running;
    if (running === undefined) return;
    const { turn, session } = running;
    const { ask, images } = message;
    const { text } = frameServedInput([...this.#beside(message), captainSegment(ask)]);
    if (turn.origin !== 'captain-turn') session.setThinkingLevel?.(STEERWRIGHT_CAPTAIN_THINKING_LEVEL);
    const handed = session
      .steer(text, images)
      .then(() => {
        taken();
        turn.steered(ask, text);
      })
      .catch((error: unknown) => {
        console.error('[steerwright] The running turn took no further words:', error);
      });
    this.#handingOver.add(handed);
    await handed;
    this.#handingOver.delete(handed);
  }

  /** Hands the running turn a word of the app's. One that it can't take has to do without. */
  tell(wake: TypedWake): void {
    const { text } = frameServedInput([{ kind: 'wake', origin: 'agent', body: renderWake(wake) }]);
    this.#running?.session.steer(text).catch((error: unknown) => {
      console.error('[steerwright] The running turn could not be told:', error);
    });
  }

  hear(event: SessionEvent): void {
    const { emit, context } = this.#options;
    const turn = this.#running?.turn;
    turn?.hear(event);
    switch (event.type) {
      case 'assistant_delta':
        emit(event);
        break;
      case 'turn_failed':
        // Providers quote what they were sent, a refused key included.
        emit({ ...event, error: redactSecretWords(event.error) });
        break;
      case 'turn_end':
        this.#recordUsage(event.usage);
        emit(event);
        break;
      case 'tool_start':
      case 'tool_end':
        if (event.type === 'tool_end') this.#recordUsage(event.usage);
        if (turn && isProgressTool(event.toolName)) {
          turn.folding = event.type === 'tool_start';
          emit({ type: 'steerwright_state', busy: true, folding: turn.folding });
        }
        break;
      case 'context_compacted':
        context.folded();
        break;
    }
  }

  /** Answers the words that came meanwhile and that no answer took in. Whatever goes wrong is the turn's failure. */
  async #serve(running: Running, { rows, place }: TurnInput): Promise<readonly string[]> {
    const { context, seat } = this.#options;
    const { turn, session } = running;
    this.#running = running;
    let carried = () => {};
    try {
      session.setThinkingLevel?.(
        turn.origin === 'captain-turn'
          ? STEERWRIGHT_CAPTAIN_THINKING_LEVEL
          : STEERWRIGHT_OPERATIONAL_THINKING_LEVEL,
      );
      const block = context.block(seat.conversation(), place);
      carried = block.carried;
      const segments = drainWakes(rows.map(({ row }) => row));
      const { text } = frameServedInput([{ kind: 'context', body: block.text }, ...segments]);
      await session.prompt(
        text,
        rows.flatMap(({ images }) => images),
      );
    } catch (error) {
      turn.failure ??= thrownFailure(error);
    }
    // From here on new words wait on the lane; those on their way to the session are told apart once they are there.
    this.#running = undefined;
    await Promise.all(this.#handingOver);
    if (turn.failure === undefined) carried();
    return session.takeUndeliveredSteers();
  }

  /** What the model has to know beside words that reach it on their own. */
  #beside({ ask, picturesDropped }: SteeredMessage): readonly ServedSegmentInput[] {
    const body = this.#options.context.blockBeside({ messages: [ask], picturesDropped });
    return body === undefined ? [] : [{ kind: 'context', body }];
  }

  async #renewed(turn: SteerwrightTurn): Promise<ModelSession | undefined> {
    const { seat, context } = this.#options;
    try {
      const session = await seat.renew();
      context.folded([FRESH_CONVERSATION, ...seat.lastTurns().map(turnLine)].join('\n'));
      return session;
    } catch (error) {
      turn.failure = thrownFailure(error);
      return undefined;
    }
  }

  #recordUsage(usage: ZwUsage | undefined): void {
    if (usage === undefined) return;
    const { seat, recordUsage, now } = this.#options;
    const model = seat.modelRef();
    recordUsage({
      taskId: STEERWRIGHT_OWNER,
      accountId: seat.boundAccount(),
      ...(model && { model }),
      at: now(),
      usage,
    });
  }
}

function captainSegment({ text }: Pick<AskRecord, 'text'>): ServedSegmentInput {
  return { kind: 'user', origin: 'captain', body: `${CAPTAIN_SAYS}\n${text}` };
}
