import { dirname, join } from 'node:path';
import type { Card } from '../../shared/cards/card.ts';
import {
  cardReplyEmpty,
  steerwrightIsPaused,
  steerwrightMessageSaved,
  steerwrightMessageWaits,
  steerwrightPictureUnreadable,
} from '../../shared/i18n/messages.ts';
import { wordedLine } from '../../shared/i18n/said.ts';
import { type AskRecord, ownWordsOf } from '../../shared/records/ask.ts';
import type { TurnImage } from '../../shared/records/attachment.ts';
import type { TakeBackResult } from '../../shared/records/conversation.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { ServedWakeOrigin } from '../../shared/servedInput.ts';
import type { Attachments } from '../attachments/attachments.ts';
import type { HearsCaptain } from '../cards/captainWords.ts';
import type { CardClick, ClickOutcome } from '../cards/cardClick.ts';
import type { ReplyOutcome } from '../cards/cardReplies.ts';
import type { HostCard } from '../cards/hostCard.ts';
import { removeAll } from '../common/removeWhole.ts';
import type { CaptainStarts } from '../crew/crewCore.ts';
import type { ModelRef, ModelSession } from '../session/contract.ts';
import type { InboxRow } from '../storage/inbox/inboxRow.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import { canWriteLater, isBusy } from '../storage/recordFaults.ts';
import type { RecordedUsage } from '../storage/usage/usageStore.ts';
import { withNotes } from '../wakes/captain.ts';
import type { WakeBody } from '../wakes/wake.ts';
import { factsOf } from '../wakes/wakeWords.ts';
import { type AnswerCheckHost, AnswerDeliveryCheck } from './answers/answerDeliveryCheck.ts';
import { AskEnding, type AskEndingGround } from './answers/askEnding.ts';
import { openThreadRows } from './answers/openThreadRows.ts';
import { TakeBack } from './answers/takeBack.ts';
import { APP_CLOSED, AskCapture } from './asks.ts';
import type { CaptainMessage, CardReply } from './captainMessage.ts';
import type { ContextCards, ContextSources, MessagePlace } from './context/facts.ts';
import { TurnContext } from './context/turnContext.ts';
import { FAILURE_CARD_ID, FailedTurns, type FailureCards, failureLine } from './failedTurns.ts';
import { askIdOf, type LaneRows, SEAT_MOVED_REF, SteerwrightLane } from './lane.ts';
import { MessagePictures, type SavedPicture, savedPicturesOf, unavailableWords } from './messagePictures.ts';
import { problemLine } from './problemLine.ts';
import { type CutOffOptions, SeatCutOffs } from './seat/cutOffs.ts';
import type { LocalOrchestrator } from './seat/localSeat.ts';
import { type SeatOptions, SteerwrightSeat } from './seat/seat.ts';
import { UnreadPictures } from './seat/unreadPictures.ts';
import { bindSteerwrightTools, type SteerwrightTool } from './tools/steerwrightTool.ts';
import { SteerwrightTurn, type TurnFailure, type TurnTrigger, thrownFailure } from './turn.ts';
import {
  endTurn,
  heldMessages,
  type OverTurn,
  returnCards,
  type TurnEndCards,
  type TurnEndHost,
} from './turnEnd.ts';
import { type PicturedRow, type SteeredMessage, TurnRunner } from './turnRunner.ts';

/** How soon the lane is looked at again after another program, which writes in the saved record, held up a turn. */
const RECORD_HELD_MS = 3_000;
/** What an earlier edition kept beside the steerwright's conversations. */
const SUPERVISION_FOLDER = 'supervision';

/** How a turn came out, for whoever counts turns. */
export type SteerwrightTurnOutcome =
  | { readonly trigger: TurnTrigger; readonly failed: false }
  | { readonly trigger: TurnTrigger; readonly failed: true; readonly reason: TurnFailureReason };
export type TurnFailureReason = 'no_session' | 'turn_failed';

export interface SteerwrightOptions {
  readonly tasks: TurnEndHost['tasks'] & ContextSources['tasks'];
  readonly inbox: LaneRows &
    TurnEndHost['inbox'] &
    Pick<
      InboxStore,
      'awaitsResponse' | 'enqueueNews' | 'inFlight' | 'onEnqueue' | 'markDelivered' | 'transaction'
    >;
  readonly cards: ContextCards &
    TurnEndCards &
    AskEndingGround['cards'] & { readonly hostCards: FailureCards & CutOffOptions['cards'] };
  readonly attachments: Attachments;
  readonly tools: readonly SteerwrightTool[];
  readonly seat: Omit<SeatOptions, 'tools' | 'isBusy' | 'hear' | 'tellMoved'> &
    Omit<CutOffOptions, 'cards' | 'seat' | 'tell' | 'endWait'>;
  readonly heldStarts: CaptainStarts;
  /** Keeps what a turn decided, within the write of its end. */
  readonly recordTurn: TurnEndHost['recordTurn'];
  readonly wakesRead?: TurnEndHost['wakesRead'];
  readonly context: Pick<ContextSources, 'repos' | 'crew' | 'quota' | 'surfaces' | 'directions'>;
  readonly emit: (event: ZwEvent) => void;
  readonly recordUsage: (usage: RecordedUsage) => void;
  readonly now: () => number;
  readonly coalesceMs?: number;
  /** Called once for each message that is accepted. */
  readonly accepted?: () => void;
  readonly captainWrote?: HearsCaptain;
  readonly turnEnded?: (outcome: SteerwrightTurnOutcome) => void;
}

/** A message with its row on the lane. */
interface AcceptedMessage extends SteeredMessage {
  readonly row: number;
}

/**
 * The owner of the one conversation that talks with the captain. Whatever should reach it is a row on its lane, which
 * stays there until a turn has read it; the agent serves the lane as one turn after another.
 */
export class SteerwrightAgent {
  readonly #options: SteerwrightOptions;
  readonly #lane: SteerwrightLane;
  readonly #asks: AskCapture;
  readonly #ending: AskEnding;
  readonly #answers: AnswerDeliveryCheck;
  readonly #takeBack: TakeBack;
  readonly #context: TurnContext;
  readonly #pictures: MessagePictures;
  readonly #unreadPictures: UnreadPictures;
  readonly #seat: SteerwrightSeat;
  readonly #cutOffs: SeatCutOffs;
  readonly #failures: FailedTurns;
  readonly #runner: TurnRunner;
  /** What the captain had in view when they wrote a message, until a turn has served it. */
  readonly #places = new Map<string, MessagePlace>();
  #phase: 'idle' | 'preparing' | 'busy' = 'idle';
  #turn: SteerwrightTurn | undefined;
  /** The last turn, until its end is kept. */
  #over: OverTurn | undefined;
  #windowEnd: ReturnType<typeof setTimeout> | undefined;
  #stopListening: () => void = () => {};
  #disposed = false;

  constructor(options: SteerwrightOptions) {
    const { tasks, inbox, cards, now, emit, recordUsage } = options;
    this.#options = options;
    this.#lane = new SteerwrightLane(inbox, now, (row) => this.#isUnreadable(row), options.coalesceMs);
    this.#asks = new AskCapture(tasks);
    const runningTurn = () => this.#turn;
    const giveUp: AnswerCheckHost['giveUp'] = (line) => cards.threads.giveUpAnswer(line);
    this.#ending = new AskEnding({ tasks, cards, inbox, unread: () => this.#unread() });
    this.#answers = new AnswerDeliveryCheck({
      tasks,
      inbox,
      ending: this.#ending,
      hostCards: cards.hostCards,
      giveUp,
      askAgain: (askId) => this.#askAgain(askId),
      showsCards: () => this.#seat.showsCards(),
    });
    this.#takeBack = new TakeBack({
      tasks,
      inbox,
      hostCards: cards.hostCards,
      giveUp,
      now,
      runningTurn,
      tellTurn: (wake) => this.#runner.tell(wake),
    });
    this.#pictures = new MessagePictures(options.attachments);
    this.#seat = new SteerwrightSeat({
      ...options.seat,
      tools: bindSteerwrightTools(options.tools, {
        asks: this.#asks,
        tasks,
        now,
        runningTurn,
        ending: this.#ending,
      }),
      isBusy: () => this.#phase !== 'idle',
      hear: (event) => this.#runner.hear(event),
      tellMoved: (wake) => inbox.enqueue(STEERWRIGHT_RECIPIENT, wake, SEAT_MOVED_REF),
    });
    this.#context = new TurnContext(
      { ...options.context, tasks, cards, now, openThreads: () => openThreadRows(this.#ending) },
      this.#seat.lastAnsweredAt(),
    );
    this.#unreadPictures = new UnreadPictures({
      models: options.seat.models,
      cards: cards.hostCards,
      modelAhead: () => this.#seat.modelAhead(),
      moveTo: (model) => this.applyModelSetting(model),
    });
    this.#cutOffs = new SeatCutOffs({
      ...options.seat,
      cards: cards.hostCards,
      seat: this.#seat,
      tell: (text) => emit({ type: 'steerwright_note', text }),
      endWait: () => inbox.endOutage(STEERWRIGHT_RECIPIENT),
    });
    this.#failures = new FailedTurns(cards.hostCards, this.#cutOffs, () => this.retryConverse());
    this.#runner = new TurnRunner({ seat: this.#seat, context: this.#context, emit, recordUsage, now });
  }

  /** Files what an earlier run was cut off in, and from then on serves the lane. */
  start(): void {
    const { tasks, inbox, cards } = this.#options;
    const { capture } = tasks;
    this.#failures.resume(cards.shown(FAILURE_CARD_ID));
    returnCards(cards);
    const parked = this.#lane.parkedAskIds();
    const cutOff = [...capture.listOpenAsks(), ...heldMessages(capture)].filter(({ id }) => !parked.has(id));
    tasks.atomic(() => {
      this.#asks.reconcileStranded(parked);
      for (const { id, reply, takenBackAt, taskId } of cutOff) {
        if (takenBackAt !== null) this.#takeBack.undoCaused(id);
        // Where it led to work, that goes on: whoever was told to try again would ask for it twice.
        else if (!reply && taskId === null) capture.setReply(id, problemLine(APP_CLOSED));
      }
    });
    this.#answers.reconcile(cutOff.map(({ id }) => id));
    this.#stopListening = inbox.onEnqueue(({ recipient }) => {
      // Whoever writes a row has more to do before a turn may begin with it.
      if (recipient === STEERWRIGHT_RECIPIENT) queueMicrotask(() => this.pokeInbox());
    });
    this.pokeInbox();
  }

  /** Accepts a message of the captain; settles once it is handed over, never at the end of its turn. */
  async converse(message: string | CaptainMessage): Promise<void> {
    const given: CaptainMessage = typeof message === 'string' ? { text: message } : message;
    const { text, notes = [], images = [] } = given;
    if (text.trim() === '' && notes.length + images.length === 0) throw new Error(cardReplyEmpty());
    const pictures = await this.#keep(images);
    await this.#handOver(given, this.#accept(given, pictures));
  }

  /** The captain's reply under a card is a message about it, which is accepted with its line there or not at all. */
  async converseAboutCard({ card, ...reply }: CardReply): Promise<ReplyOutcome> {
    const { id: cardId, taskId } = card;
    const given = { ...reply, taskId, visibleCardId: cardId };
    const pictures = await this.#keep(given.images ?? []);
    let accepted: AcceptedMessage | undefined;
    return {
      alongside: (line) => {
        accepted = this.#accept({ ...given, under: { cardId, line } }, pictures);
      },
      afterwards: () => accepted && this.#handOver(given, accepted),
    };
  }

  /** Where the messages of the captain's stand. */
  get asksEnding(): Pick<AskEnding, 'closingPlace' | 'crewmateStep'> {
    return this.#ending;
  }

  /** The captain takes a message back, within a minute of sending it. */
  takeBack(askId: string): TakeBackResult {
    const { result, afterwards } = this.#takeBack.takeBack(askId);
    afterwards();
    this.#unreadPictures.tell(this.#lane.holdsBack());
    return result;
  }

  /** Asks for the answers that ended work still owes. */
  sweepAnswers(): void {
    this.#answers.sweep();
  }

  /** The captain chose on a card, or closed a note. */
  captainResponded(card: Card, how: 'choice' | 'close'): void {
    this.#ending.captainResponded(card, how);
    this.#answers.captainResponded();
  }

  /** The card that says of a message that it got no answer. */
  answerNotice(askId: string): HostCard | undefined {
    const ask = this.#options.tasks.capture.getAsk(askId);
    return ask && this.#answers.notice(ask);
  }

  /** The card that says that messages wait for a model which reads pictures. */
  unreadPicturesCard(): HostCard {
    return this.#unreadPictures.card();
  }

  /** News for the steerwright; what its lane's newest row on the matter says already is not written again. */
  notifyOp(wake: WakeBody, origin: ServedWakeOrigin, ref?: string): void {
    this.#options.inbox.enqueueNews(STEERWRIGHT_RECIPIENT, wake, origin, ref);
  }

  /** The captain's Retry: what waits is served at once. */
  retryConverse(): void {
    this.#failures.retried();
    this.#options.inbox.endOutage(STEERWRIGHT_RECIPIENT);
    this.pokeInbox();
  }

  /** Why the steerwright can't take anything up now, in the captain's words. */
  steerwrightCannotAnswer(): string | undefined {
    return this.#seat.isHeld() || !this.#mayServe() ? steerwrightIsPaused() : undefined;
  }

  /** Looks at the lane: serves what is due, or looks again when the rows have gathered long enough. */
  pokeInbox(): void {
    clearTimeout(this.#windowEnd);
    if (this.#disposed) return;
    this.#cutOffs.reviewWayBack();
    this.#unreadPictures.tell(this.#lane.holdsBack());
    if (this.#phase !== 'idle' || !this.#isSettled() || this.#seat.isHeld()) return;
    this.#cutOffs.look(this.#lane.isAwaited());
    if (!this.#mayServe()) return;
    const wait = this.#lane.waitMs();
    if (wait === undefined) return;
    if (wait === 0) void this.#serve();
    else this.#windowEnd = setTimeout(() => this.pokeInbox(), wait);
  }

  /** From a turn's start to its end. */
  isBusy(): boolean {
    return this.#phase === 'busy';
  }

  isFolding(): boolean {
    return this.#turn?.folding === true;
  }

  /** Forgets the conversation: the next turn begins a fresh one. */
  async reset(): Promise<void> {
    const { sessionsDir } = this.#options.seat;
    this.#turn = undefined;
    this.#over = undefined;
    this.#places.clear();
    await this.#seat.forget();
    await Promise.all([sessionsDir, join(dirname(sessionsDir), SUPERVISION_FOLDER)].map(removeAll));
  }

  /** Closes the conversation for as long as the work takes. False, and nothing is done, while a turn runs or begins. */
  async whileAside(work: () => Promise<void>): Promise<boolean> {
    if (this.#disposed || this.#phase !== 'idle' || !this.#isSettled() || this.#seat.isHeld()) return false;
    this.#phase = 'preparing';
    try {
      await this.#seat.letGo();
      await work();
      return true;
    } finally {
      this.#rest();
      this.pokeInbox();
    }
  }

  /** The app quits. A turn that runs has not ended: the next start finds what it read. */
  async dispose(): Promise<void> {
    this.#disposed = true;
    this.#stopListening();
    clearTimeout(this.#windowEnd);
    await this.#seat.dispose();
  }

  preflightModel(): ModelRef | undefined {
    return this.#seat.preflightModel();
  }

  boundAccount(): string | undefined {
    return this.#seat.boundAccount();
  }

  modelRef(): ModelRef | null {
    return this.#seat.modelRef();
  }

  sessionFile(): string | null {
    return this.#seat.sessionFile();
  }

  localOrchestrator(): LocalOrchestrator | undefined {
    return this.#seat.localOrchestrator();
  }

  /** What kept the seat from serving may be over: what waits for another try is due now. */
  seatChanged(): void {
    this.#options.inbox.endOutage(STEERWRIGHT_RECIPIENT);
    this.pokeInbox();
  }

  /** An account was added, changed or removed, or its cut-off came or ended. */
  onCutOffChanged(): void {
    this.#cutOffs.accountsChanged();
    this.pokeInbox();
  }

  /** The accounts' allowances were read. */
  onQuotaRefreshed(): void {
    this.pokeInbox();
  }

  /** What a press on one of the cards about the seat sets off. */
  seatCardPressed({ card, action }: Pick<CardClick, 'card' | 'action'>): ClickOutcome {
    const { alongside, afterwards } = this.#cutOffs.pressed(card.id, action.id);
    return {
      ...(alongside && { alongside }),
      afterwards: async () => {
        await afterwards?.();
        this.seatChanged();
      },
    };
  }

  async applyModelSetting(model: ModelRef | null): Promise<void> {
    this.#cutOffs.modelPicked();
    await this.#seat.applyModelSetting(model);
    this.seatChanged();
  }

  applyAccountSetting(accountId: string): void {
    this.#seat.applyAccountSetting(accountId);
    this.seatChanged();
  }

  async setLocalOrchestrator(local: LocalOrchestrator | undefined): Promise<void> {
    await this.#seat.setLocalOrchestrator(local);
    this.seatChanged();
  }

  /** Keeps turns from starting on an account until the answered function is called. */
  holdSeatFor(accountId: string): () => void {
    const release = this.#seat.holdSeatFor(accountId);
    return () => {
      release();
      this.seatChanged();
    };
  }

  #mayServe(): boolean {
    // Without anything to think with, the first run's gate has already asked for it.
    return this.#seat.hasModel() && this.#cutOffs.paused() === undefined && !this.#failures.stopped;
  }

  /** While the seat is paused a message is answered with the reason, until a turn answers it; answers those words. */
  #keepWhilePaused(askId: string): string | undefined {
    const why = this.#phase === 'idle' && !this.#seat.isHeld() ? this.#cutOffs.paused() : undefined;
    if (why === undefined) return undefined;
    const text = steerwrightMessageSaved({ why: wordedLine(why) });
    const { tasks } = this.#options;
    tasks.atomic(() => {
      tasks.capture.setReply(askId, { text, problem: true });
      tasks.capture.setAskDelivery(askId, 'held');
    });
    return text;
  }

  /** The messages that no turn has read yet, or that wait for another one. */
  #unread(): ReadonlySet<string> {
    const read = new Set(this.#turn?.readByNow);
    const { capture } = this.#options.tasks;
    const waiting = [...this.#lane.parkedAskIds(), ...capture.listOpenAsks().map(({ id }) => id)];
    return new Set(waiting.filter((askId) => !read.has(askId)));
  }

  /** Puts a message on the lane once more, as if it had never been served. */
  #askAgain(askId: string): void {
    const { capture } = this.#options.tasks;
    const ask = capture.getAsk(askId);
    if (ask === undefined || ask.takenBackAt !== null) return;
    capture.setAskDelivery(askId, 'pending', null);
    capture.forgetDelivery(askId);
    this.#lane.park(ask, savedPicturesOf(ask.attachments));
  }

  /** The message's own copies of its pictures; nothing when they can't be kept. */
  async #keep(images: readonly TurnImage[]): Promise<readonly SavedPicture[] | undefined> {
    try {
      return images.length === 0 ? [] : await this.#pictures.keep(images);
    } catch (error) {
      console.error('[steerwright] The pictures of a message could not be kept:', error);
      return undefined;
    }
  }

  /** The message and its row are written together, so that neither is ever there alone. */
  #accept(given: CaptainMessage, pictures: readonly SavedPicture[] | undefined): AcceptedMessage {
    const { tasks, cards } = this.#options;
    const {
      captainText,
      messageFiles = [],
      through,
      under,
      replaces,
      visibleCardId,
      taskId,
      pastCardId,
      project,
    } = given;
    const text = withNotes(given.text, given.notes);
    const onScreen = visibleCardId === undefined ? undefined : cards.shown(visibleCardId)?.taskId;
    const isReplacement = replaces !== undefined && this.#takeBack.refusal(replaces) === undefined;
    const accepted = tasks.atomic(() => {
      const ask = this.#asks.open({
        correctionOf: isReplacement ? replaces : null,
        text,
        captainText: captainText === undefined || captainText === text ? null : captainText,
        hintTaskId: taskId ?? onScreen ?? null,
        attachments: [...(pictures ?? [])],
        messageFiles: messageFiles.map((file) => ({ ...file })),
        typedUnder: under ?? null,
        through: through ?? null,
      });
      this.#options.captainWrote?.({
        ...{ source: `ask:${ask.id}`, askId: ask.id, words: ownWordsOf(ask) },
        ...(under ? { kind: 'card-reply', card: cards.shown(under.cardId) } : { kind: 'composer' }),
        taskId: ask.hintTaskId ?? undefined,
      });
      const picturesDropped = pictures === undefined;
      const row = this.#lane.park(ask, pictures ?? [], picturesDropped);
      const replaced = isReplacement ? this.#takeBack.takeBack(replaces) : undefined;
      return { ask, row, picturesDropped, images: picturesDropped ? [] : (given.images ?? []), replaced };
    });
    accepted.replaced?.afterwards();
    const { onPhone } = given;
    this.#places.set(accepted.ask.id, { visibleCardId, taskId, pastCardId, project, onPhone });
    return accepted;
  }

  /** Tells of a message that was accepted, and hands it to the turn that runs. */
  async #handOver({ through }: CaptainMessage, message: AcceptedMessage): Promise<void> {
    const { emit, accepted, inbox } = this.#options;
    const { ask, row } = message;
    const saved = this.#keepWhilePaused(ask.id);
    emit({
      type: 'user_turn',
      text: ownWordsOf(ask),
      askId: ask.id,
      sentAt: ask.at,
      ...(through && { through }),
    });
    if (saved !== undefined) emit({ type: 'steerwright_note', text: saved });
    try {
      accepted?.();
    } catch (error) {
      console.warn('[steerwright] The message was accepted, but what follows it failed:', error);
    }
    // A turn that owes an answer may do nothing else, so further words have one of their own.
    if (this.#turn?.retryOf !== undefined || !this.#takesPictures(message.images)) return;
    await this.#runner.steer(message, () => inbox.ack([row]));
    this.#stopIfTakenBack(ask.id);
  }

  /** The captain took the message back while the session was being handed its words. */
  #stopIfTakenBack(askId: string): void {
    const ask = this.#options.tasks.capture.getAsk(askId);
    const turn = this.#turn;
    if (!ask || ask.takenBackAt === null || !turn?.messages.includes(askId) || turn.takenBack.has(askId))
      return;
    this.#takeBack.stop(turn, ask);
  }

  /** Serves what is due now as one turn, and then looks at the lane again. */
  async #serve(): Promise<void> {
    this.#phase = 'preparing';
    try {
      await this.#drain(this.#lane.due().at(-1)?.id ?? 0);
      this.#rest();
      this.pokeInbox();
    } catch (error) {
      console.error('[steerwright] A turn broke off:', error);
      this.#tellUnkept(error);
      this.#rest();
      this.#lookAgain(error);
    }
  }

  /** An answer that the record can't take yet, on a full disk for one, is not shown: its message says why until then. */
  #tellUnkept(error: unknown): void {
    const askId = this.#over?.turn.askIds.at(-1);
    if (askId === undefined || !canWriteLater(error)) return;
    this.#options.emit({ type: 'steerwright_reply', askId, ...problemLine(thrownFailure(error).error) });
  }

  #rest(): void {
    const wasBusy = this.#phase === 'busy';
    this.#phase = 'idle';
    this.#turn = undefined;
    if (wasBusy && !this.#disposed) this.#options.emit({ type: 'steerwright_state', busy: false });
  }

  async #drain(newest: number): Promise<void> {
    const [session, { answerLine }] = await Promise.all([this.#attached(newest), import('./answerLine.ts')]);
    if (session === undefined || this.#disposed) return;
    const rows = await this.#readable(newest);
    if (rows.length === 0 || this.#disposed) return;
    const turn = new SteerwrightTurn(
      rows.map(({ row }) => row),
      this.#options.now(),
    );
    this.#begin(turn);
    const place = this.#placeOf(turn);
    const unread = await this.#runner.run(turn, session, rows, { place, sent: () => this.#sent(turn) });
    // A quit or a reset cut the turn, which has not ended then.
    if (this.#disposed || this.#turn !== turn) return;
    const failuresInARow = turn.failure ? this.#failures.count(turn.failure) : 0;
    this.#over = { turn, returned: turn.settleSteers(unread), failuresInARow, answerLine };
    this.#settle();
  }

  /** Whether the last turn's end is kept. One that could not be is tried again, and no other turn begins before. */
  #isSettled(): boolean {
    try {
      this.#settle();
      return true;
    } catch (error) {
      console.error('[steerwright] The end of a turn can not be kept:', error);
      this.#lookAgain(error);
      return false;
    }
  }

  /** At once it would only break off again. What doesn't pass by itself is left to the clock's next look. */
  #lookAgain(error: unknown): void {
    if (isBusy(error)) this.#windowEnd = setTimeout(() => this.pokeInbox(), RECORD_HELD_MS);
  }

  #settle(): void {
    if (this.#over === undefined) return;
    const { turnEnded } = this.#options;
    const { turn } = this.#over;
    const tell = endTurn(this.#over, this.#turnEnd());
    this.#over = undefined;
    tell();
    const { startedAt: at, trigger, asked, tools, closing: said, failure } = turn;
    const failed = failure !== undefined;
    if (!failed) for (const askId of turn.askIds) this.#places.delete(askId);
    this.#seat.turnServed({ at, trigger, asked, tools, said, failed });
    turnEnded?.(failed ? { trigger, failed, reason: 'turn_failed' } : { trigger, failed });
  }

  /** The seat's session; nothing when there is none, and then the rows wait and the captain is told why. */
  async #attached(newest: number): Promise<ModelSession | undefined> {
    try {
      return await this.#seat.attach();
    } catch (error) {
      if (this.#disposed) return undefined;
      const rows = this.#lane.due().filter(({ id }) => id <= newest);
      const failure = thrownFailure(error);
      const ids = rows.map(({ id }) => id);
      this.#lane.failed(ids, this.#failures.count(failure));
      this.#tellWaiting(rows, failure);
      this.#failures.tell(failure);
      const { trigger } = new SteerwrightTurn(rows, this.#options.now());
      this.#options.turnEnded?.({ trigger, failed: true, reason: 'no_session' });
      return undefined;
    }
  }

  /** The newest message that waits says why, until a turn answers it. */
  #tellWaiting(rows: readonly InboxRow[], failure: TurnFailure): void {
    const askId = rows.flatMap((row) => askIdOf(row) ?? []).at(-1);
    if (askId === undefined) return;
    const reply = failureLine(failure);
    this.#options.tasks.capture.setReply(askId, reply);
    this.#options.emit({ type: 'steerwright_reply', askId, ...reply });
  }

  /**
   * The rows that the turn serves, each with its pictures. What was written since the drain began has a turn of its own,
   * but for the word that the conversation is another one.
   */
  async #readable(newest: number): Promise<readonly PicturedRow[]> {
    const rows = oneMatter(this.#lane.due().filter(({ id, ref }) => id <= newest || ref === SEAT_MOVED_REF));
    const read = await Promise.all(
      rows.map(async (row) => {
        try {
          return [{ row, images: await this.#pictures.load(savedPicturesOf(this.#sentWith(row))) }];
        } catch (error) {
          this.#leaveWaiting(row, error);
          return [];
        }
      }),
    );
    // The captain may have taken a message back meanwhile, and more may have come to what a row tells.
    const waiting = new Map(this.#lane.due().map((row) => [row.id, row]));
    return read.flat().flatMap(({ row, images }) => {
      const now = waiting.get(row.id);
      return now ? [{ row: now, images }] : [];
    });
  }

  #sentWith(row: InboxRow): AskRecord['attachments'] {
    const retried = factsOf(row, 'answer-missing')?.askId;
    if (retried !== undefined) return this.#options.tasks.capture.getAsk(retried)?.attachments ?? [];
    return (factsOf(row, 'captain-turn') ?? factsOf(row, 'card-choice'))?.attachments ?? [];
  }

  /** Its pictures would reach a model that reads words only. */
  #isUnreadable(row: InboxRow): boolean {
    return this.#sentWith(row).length > 0 && !this.#unreadPictures.areReadBy(this.#seat.modelAhead());
  }

  /** Whether the running turn can be handed these. */
  #takesPictures(images: readonly unknown[]): boolean {
    return images.length === 0 || this.#unreadPictures.areReadBy(this.#seat.modelRef());
  }

  /** A message is never served without its pictures: it waits, and the captain hears of it once. */
  #leaveWaiting({ id }: InboxRow, error: unknown): void {
    const why = unavailableWords(error) ?? steerwrightPictureUnreadable();
    const { refusals } = this.#options.inbox.releaseAfterProviderFailure([id], { refusal: why });
    if (refusals > 1) return;
    this.#options.emit({ type: 'steerwright_note', text: steerwrightMessageWaits({ why }) });
  }

  #begin(turn: SteerwrightTurn): void {
    this.#turn = turn;
    this.#phase = 'busy';
    this.#asks.beginTurn();
    for (const row of turn.rows) {
      const askId = askIdOf(row);
      if (askId === undefined) continue;
      turn.reads(askId);
      this.#asks.select(askId);
    }
    this.#answers.beginTurn(turn);
    const [owed] = turn.owed;
    // What a turn does that reads nothing but a late answer, or is asked for one, is done for that message.
    if (owed !== undefined && turn.rows.length === 1) this.#asks.select(owed);
    this.#options.emit({ type: 'steerwright_state', busy: true });
  }

  /** Where the turn's newest message was written; after a restart, what its record still says of that. */
  #placeOf({ rows, messages, owed }: SteerwrightTurn): MessagePlace {
    const asks = [...new Set([...owed, ...messages])].flatMap(
      (askId) => this.#options.tasks.capture.getAsk(askId) ?? [],
    );
    const newest = asks.at(-1);
    return {
      ...(this.#places.get(newest?.id ?? '') ?? { taskId: newest?.hintTaskId ?? undefined }),
      messages: asks,
      picturesDropped: rows.some((row) => factsOf(row, 'captain-turn')?.imagesDropped),
      replayed: rows.some(({ cuts }) => cuts > 0),
    };
  }

  /**
   * The turn's rows are on their way. From here on a message's own record stands for its words, which a quit can't have
   * served twice then; a wake has none, and stays in flight until the turn's end.
   */
  #sent(turn: SteerwrightTurn): void {
    const { inbox } = this.#options;
    const words = turn.rows.filter((row) => askIdOf(row) !== undefined);
    inbox.transaction(() => {
      inbox.markDelivered(turn.wakeIds);
      inbox.ack(words.map(({ id }) => id));
    });
    void this.#steerWaiting(turn);
  }

  /** What the captain said while the turn was being prepared reaches it, in order, like what they say from now on. */
  async #steerWaiting(turn: SteerwrightTurn): Promise<void> {
    if (turn.retryOf !== undefined) return;
    for (const row of this.#lane.due()) {
      const ask = this.#options.tasks.capture.getAsk(askIdOf(row) ?? '');
      if (ask === undefined) continue;
      try {
        const images = await this.#pictures.load(savedPicturesOf(ask.attachments));
        // The next turn may have begun with the row by now.
        if (this.#turn !== turn) return;
        const isTakenBack = this.#options.tasks.capture.getAsk(ask.id)?.takenBackAt !== null;
        if (isTakenBack || !this.#takesPictures(images)) continue;
        const picturesDropped = factsOf(row, 'captain-turn')?.imagesDropped ?? false;
        await this.#runner.steer({ ask, images, picturesDropped }, () => {
          this.#options.inbox.ack([row.id]);
          this.#asks.select(ask.id);
        });
        this.#stopIfTakenBack(ask.id);
      } catch (error) {
        console.error('[steerwright] Words that wait for the next turn:', error);
      }
    }
  }

  #turnEnd(): TurnEndHost {
    const { tasks, inbox, cards, heldStarts, recordTurn, emit, now, wakesRead = () => {} } = this.#options;
    const [lane, asks, failures] = [this.#lane, this.#asks, this.#failures];
    const [answers, takeBack] = [this.#answers, this.#takeBack];
    const owners = { tasks, inbox, cards, heldStarts, recordTurn, wakesRead, emit, now };
    return { ...owners, lane, asks, failures, answers, takeBack };
  }
}

/** A turn that owes the answer to one message serves nothing else, so such a row waits while there are others. */
function oneMatter(rows: readonly InboxRow[]): readonly InboxRow[] {
  const others = rows.filter((row) => factsOf(row, 'answer-missing') === undefined);
  return others.length > 0 ? others : rows.slice(0, 1);
}
