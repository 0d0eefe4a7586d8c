import { randomUUID } from 'node:crypto';
import { mergeEffectOf } from '../../shared/cards/actions.ts';
import type { CardAnswer } from '../../shared/cards/answers.ts';
import { type Card, NOTE_CARD_PRIORITY, STEERWRIGHT_CARD_META } from '../../shared/cards/card.ts';
import { asksForStart, STEERWRIGHT_CARD_PREFIX } from '../../shared/cards/ids.ts';
import type { CardMessage, CardThread, PastCard } from '../../shared/cards/thread.ts';
import type { CardObservationActor } from '../storage/cards/observation.ts';
import type { GateCard } from '../tasks/gates.ts';
import { marksFor } from '../tasks/readerWords.ts';
import { answerLines } from './answerLines.ts';
import { type CardChoiceRecord, chosenBy } from './cardEvidence.ts';
import { CardExits } from './cardExits.ts';
import type { CardServiceHost } from './cardHost.ts';
import { CardReleases } from './cardReleases.ts';
import { CardStack, type WrittenCard } from './cardStack.ts';
import { CardThreads } from './cardThreads.ts';
import { type CardVersion, looksSame, versionOf } from './cardVersion.ts';
import type { CardWriter } from './cardWriter.ts';
import { footerActions } from './drawnCard.ts';
import { heldMergeOf } from './heldMerge.ts';
import { HostCards } from './hostCards.ts';
import { SharedCards } from './sharedCards.ts';

/** A choice of the captain's. */
export interface CaptainResolution {
  readonly card: Card;
  readonly action: { readonly id: string; readonly label: string };
  readonly at: number;
  readonly answers?: readonly CardAnswer[];
}

/** A card as an author reads it. */
export interface CardRead {
  readonly open: boolean;
  /** What a revision of it has to name. */
  readonly revision?: string;
  readonly ended?: {
    readonly how: string;
    readonly by: string;
    readonly at: number;
    readonly choice?: { readonly id: string; readonly label: string };
    /** The answers given with the choice, one line each. */
    readonly answers: readonly string[];
  };
}

/**
 * The card stack, and the only writer of cards. Everything that raises, revises, answers or closes one goes through it;
 * the windows hear of the stack as whole snapshots.
 */
export class CardService {
  readonly hostCards: HostCards;
  readonly threads: CardThreads;
  readonly shared: SharedCards;
  readonly #host: CardServiceHost;
  readonly #stack: CardStack;
  readonly #exits: CardExits;
  readonly #releases: CardReleases;
  readonly #stopListening: () => void;

  constructor(host: CardServiceHost) {
    const stack = new CardStack(host);
    const exits = new CardExits(host, stack);
    const threads = new CardThreads(host, stack, exits);
    this.#host = host;
    this.#stack = stack;
    this.#exits = exits;
    this.#releases = new CardReleases(host, stack, threads);
    this.threads = threads;
    this.shared = new SharedCards(stack, threads);
    this.hostCards = new HostCards(host, stack, exits);
    this.#stopListening = host.tasks.onChange(({ taskIds, removed }) => {
      this.#removeCardsOf(removed);
      this.refreshSettleFacts(taskIds);
    });
  }

  /** Whether the card is open, held back or not. One that only its author closed is not. */
  has(cardId: string): boolean {
    return this.#stack.cards.has(cardId);
  }

  /** The open card as its author last wrote it. */
  get(cardId: string): Card | undefined {
    return this.#stack.cards.get(cardId);
  }

  /** The card as the captain is shown it. */
  shown(cardId: string): Card | undefined {
    return this.#stack.shown(cardId);
  }

  /** Whether the captain is still shown an earlier version than the one that its author last wrote. */
  isHeldBack(cardId: string): boolean {
    return this.#stack.stage.holds(cardId);
  }

  /** When the version that the captain is shown of an open card was first offered. */
  offeredAt(cardId: string): number | undefined {
    const card = this.#stack.shown(cardId);
    return card && this.#stack.evidence.offeredAt(card);
  }

  /** A version of the card as the captain was offered it. */
  offered(cardId: string, offerId: string): CardVersion | undefined {
    return this.#stack.evidence.offers(cardId).find((offer) => offer.offerId === offerId)?.version;
  }

  /** The saved card, open or not. */
  stored(cardId: string): Card | undefined {
    return this.#host.cardStore.get(cardId);
  }

  /** The cards about a task as their authors last wrote them, with those that only the captain has yet to close. */
  about(taskId: string): readonly Card[] {
    const { cards, ended } = this.#stack;
    return [...cards.values(), ...ended.values()].filter((card) => card.taskId === taskId);
  }

  /** The cards about a task that may hold it. */
  gatesOf(taskId: string): readonly GateCard[] {
    return this.about(taskId).flatMap(({ id, actions, ended }) =>
      ended ? [] : { id, asks: actions.length > 0 && !asksForStart(id) },
    );
  }

  snapshot(): Card[] {
    return this.#stack.snapshot();
  }

  /** A closed card as it last stood, or nothing when there is none to read. */
  past(cardId: string): PastCard | undefined {
    const { cardStore } = this.#host;
    const ended = this.#stack.ended.get(cardId);
    const resolved = ended?.ended
      ? { card: ended, resolvedAt: ended.ended.at, chosen: undefined }
      : cardStore.resolved(cardId);
    if (resolved === undefined) return undefined;
    const { card } = resolved;
    return { ...card, actions: footerActions(card), ending: this.#stack.evidence.endingOf(resolved) };
  }

  /** Brings an open card to the front of every window, also one that was put aside. */
  showOpenCard(cardId: string): void {
    const card = this.#stack.cards.get(cardId);
    if (card?.minimized) this.#exits.putAside(card, false);
    this.#stack.flushBroadcast();
    this.#host.broadcastEvent({ type: 'open_card_shown', cardId });
  }

  cardRead(cardId: string): CardRead | undefined {
    const open = this.#stack.cards.get(cardId);
    if (open) return { open: true, ...(open.offerId !== undefined && { revision: open.offerId }) };
    const card = this.past(cardId);
    if (card === undefined) return undefined;
    const { how, by, at, actionId, answers = [] } = card.ending;
    const choice = card.actions.find(({ id }) => id === actionId);
    return {
      open: false,
      ended: {
        how,
        by,
        at,
        ...(actionId !== undefined && { choice: { id: actionId, label: choice?.label ?? actionId } }),
        answers: answerLines(card.body, answers, marksFor(this.#host.tasks.get(card.taskId ?? ''), at)),
      },
    };
  }

  thread(cardId: string): CardThread {
    return this.#stack.thread(cardId);
  }

  /** At most `limit` of the choices that the captain made since then, on any card or on a task's, the newest last. */
  captainResolutionsSince(since: number, limit: number, taskId?: string): readonly CaptainResolution[] {
    const { evidence } = this.#stack;
    const isCaptains = (resolved: Parameters<typeof evidence.endingOf>[0]) => {
      const { how, by } = evidence.endingOf(resolved);
      return how === 'chose' && by === 'captain';
    };
    return this.#host.cardStore.resolvedSince(since, limit, isCaptains, taskId).map((resolved) => {
      const { card } = resolved;
      const { at, actionId: id = '', answers } = evidence.endingOf(resolved);
      const label = footerActions(card).find((action) => action.id === id)?.label ?? id;
      return { card, action: { id, label }, at, ...(answers && { answers }) };
    });
  }

  /**
   * Puts a card up, or revises the open one of its id. A crewmate's reaches the captain at the end of its turn, any
   * other at once. A note that the captain closed stays closed until it says something else, and nothing is answered
   * for it. What `also` writes is kept with an agent's card or not at all.
   */
  put(card: WrittenCard, also?: () => void): Card | undefined {
    if (card.author === 'host') {
      this.hostCards.put(card);
      return this.get(card.id);
    }
    if (card.actions.length === 0 && !this.has(card.id) && this.#closedByCaptain(card)) return undefined;
    return this.#stack.put(card, { held: card.author === 'crewmate', also });
  }

  /**
   * Puts a note of the steerwright's up as it is said. `record` gets its id and keeps what belongs to it, with the card
   * or not at all.
   */
  addRecordedSteerwrightNote(
    { title, body }: Pick<Card, 'title' | 'body'>,
    record: (cardId: string) => void = () => {},
    { onTop = false, replies = true }: { readonly onTop?: boolean; readonly replies?: boolean } = {},
  ): string {
    const id = STEERWRIGHT_CARD_PREFIX + randomUUID();
    const note: WrittenCard = {
      id,
      author: 'steerwright',
      priority: onTop ? this.#stack.topPriority(NOTE_CARD_PRIORITY) + 1 : NOTE_CARD_PRIORITY,
      title,
      meta: STEERWRIGHT_CARD_META,
      body,
      actions: [],
      ...(!replies && { replies: false }),
    };
    this.#stack.put(note, { also: () => record(id) });
    return id;
  }

  /** Puts a card up again that had left, as it last stood; answers whether there was one to bring back. */
  bringBack(cardId: string): boolean {
    const card = this.has(cardId) ? undefined : this.#host.cardStore.get(cardId);
    if (card) this.#stack.put(card);
    return card !== undefined;
  }

  /** Adds a line to a card's thread. After the captain's, the card waits for its author's answer. */
  addMessage(...line: Parameters<CardThreads['addMessage']>): CardMessage {
    return this.threads.addMessage(...line);
  }

  /**
   * Answers a card with one of its actions: what was chosen is kept with its evidence, and whatever `alongside` writes
   * is kept with them or not at all. Answers whether the choice closed the card's answer task.
   */
  resolve(
    card: Card,
    choice: CardChoiceRecord,
    by: CardObservationActor = 'captain',
    alongside: () => void = () => {},
  ): boolean {
    const { tasks } = this.#host;
    const { id, taskId, title } = card;
    const { actionId } = choice;
    const chosen = chosenBy(actionId, by === 'captain' ? 'captain' : 'frame');
    const pressed = this.shown(id)?.actions.find((action) => action.id === actionId);
    const { label = actionId } = pressed ?? {};
    let closesTask = false;
    const record = () => {
      const { id: observation } = this.#stack.evidence.noteChoice(card, by, choice);
      if (taskId !== undefined) {
        const data = { action: actionId, observation };
        tasks.capture.recordCardEvent(taskId, {
          kind: 'card_resolved',
          actor: by,
          text: `${title}: ${label}`,
          cardId: id,
          data,
        });
      }
      const filed = tasks.capture.openCardTaskFor(id);
      if (filed) tasks.close(filed.id, { status: 'done', reason: 'answered', actor: by, text: label });
      alongside();
      if (by === 'captain') this.#host.captainResponded?.(card, 'choice');
      // Whatever the choice says to its crewmate lies on the lane by now, which the close empties.
      closesTask = this.#host.closeAnsweredTask(card, actionId, by);
    };
    this.#stack.leave(card, chosen, record, pressed);
    return closesTask;
  }

  /**
   * A card's author closes it; answers whether it stays on the captain's screen, marked ended, since they had seen it.
   * Whose card may be closed by whom is for the caller to decide. `alongside` gets the answer within the write.
   */
  close(
    cardId: string,
    { actor }: CardWriter,
    reason?: string,
    alongside?: (stays: boolean) => void,
  ): boolean | undefined {
    const card = this.#stack.cards.get(cardId);
    return card && this.#exits.closeByAuthor(card, actor, { note: reason, alongside });
  }

  /** The captain closes a card without choosing; one that still needs them is put aside instead. */
  dismiss(card: Card): void {
    this.#exits.dismiss(card);
  }

  /** The captain presses a note's one button; `alongside` is written with that or not at all. */
  pressNote(card: Card, alongside: () => void = () => {}): void {
    this.#exits.acknowledge(card, alongside);
  }

  minimize(cardId: string, aside: boolean): void {
    const card = this.#stack.cards.get(cardId);
    if (card && (card.minimized ?? false) !== aside) this.#exits.putAside(card, aside);
  }

  /** The captain looked at an offer. One that was replaced meanwhile, or is gone, is no look at the card. */
  seen(cardId: string, offerId: string): void {
    const card = this.#stack.cards.get(cardId);
    if (card?.offerId === offerId) this.#looked(card, card.currentUpdateId === offerId);
  }

  /** The captain looked at exactly this update of this opening. */
  seenUpdate(cardId: string, lifecycleId: string, updateId: string): void {
    const card = this.#stack.cards.get(cardId);
    if (card?.lifecycleId === lifecycleId && card.currentUpdateId === updateId) this.#looked(card, true);
  }

  /** A writer's turn is over, and what they wrote on cards reaches the captain. */
  closeOut(writer: CardWriter): void {
    this.#releases.closeOut(writer);
  }

  /**
   * Takes the cards of a task that closes down, with the questions of its reviewers. With `keepNotes` its notes stay,
   * for `releaseNotes` once the close has written its outcome.
   */
  retireTaskCards(taskId: string, reason: string, { keepNotes = false } = {}): void {
    for (const card of [...this.#stack.cards.values()]) {
      const isOwn = card.taskId === taskId;
      const asks = card.actions.length > 0 || heldMergeOf(card)?.reason === 'cardMergeBehind';
      const reviewed = asks ? this.#reviewedBy(card.taskId) : undefined;
      if (!isOwn && (reviewed === undefined || !this.#names(reviewed, taskId))) continue;
      // A reviewer's question is the builder's to answer, and outlives the review.
      if (isOwn && keepNotes && (reviewed !== undefined || (!asks && card.author !== 'host'))) continue;
      this.#exits.withdraw(card, 'host', 'task-retired', reason);
    }
  }

  releaseNotes(taskId: string): void {
    this.#releases.releaseNotes(taskId);
  }

  releaseMerged(taskIds: readonly string[]): void {
    this.#releases.releaseMerged(taskIds);
  }

  /** Shows open merge cards as the changes of their tasks stand now; those of the given tasks, or all. */
  refreshSettleFacts(taskIds?: readonly string[]): void {
    const isDrawnAnew = ({ id, taskId, actions }: Card) =>
      taskId !== undefined &&
      (taskIds?.includes(taskId) ?? true) &&
      actions.some(mergeEffectOf) &&
      this.#stack.isDrawnAnew(id);
    if (this.#stack.cards.values().some(isDrawnAnew)) this.#stack.scheduleBroadcast();
  }

  /**
   * The app changes what a crewmate's card offers. The captain sees it at the end of the crewmate's turn, and at once
   * while none runs; a card that they weren't shown yet goes on waiting. What `also` writes is kept with it.
   */
  redraw(card: Card, also?: () => void): void {
    const isInTurn = ['starting', 'running'].includes(
      this.#host.tasks.get(card.taskId ?? '')?.activity ?? '',
    );
    this.#stack.put(card, { held: isInTurn || card.offerId === undefined, also });
  }

  /** The captain sees the card as it is given here now, also in the middle of its author's turn. */
  showNow(card: Card): void {
    this.#stack.put(card);
  }

  /** The captain gets a card after all that was kept until its change is merged. */
  letThrough(cardId: string): void {
    this.#releases.letThrough(cardId);
  }

  /** Forgets what was recorded of the task's cards; an open one keeps what belongs to what it shows. */
  purgeTask(taskId: string): void {
    this.#host.cardStore.purgeTaskEvidence(taskId);
  }

  purgeEvidence(cardIds: readonly string[]): void {
    this.#host.cardStore.purgeEvidence(cardIds);
  }

  /** Words went from the saved cards: they must not come back with the next write of one. */
  readAnew(): void {
    this.#stack.readAnew();
  }

  /** Sends the windows now what waits to be sent. */
  flushBroadcast(): void {
    this.#stack.flushBroadcast();
  }

  dispose(): void {
    this.#stopListening();
    this.#stack.stopBroadcast();
  }

  #looked(card: Card, isUpdateSeen: boolean): void {
    const isNews =
      !card.seen || (isUpdateSeen && !card.currentUpdateSeen) || !this.#stack.evidence.isLookedAt(card);
    if (!isNews) return;
    const seen = { ...card, seen: true, ...(isUpdateSeen && { currentUpdateSeen: true }) };
    this.#stack.save(seen, () => this.#stack.evidence.noteLook(card));
  }

  /** Whether the captain closed this very note. */
  #closedByCaptain({ id, title, body, pictures }: WrittenCard): boolean {
    const past = this.past(id);
    if (past?.ending.by !== 'captain' || past.actions.length > 0) return false;
    const [before, after] = [past, { ...past, title, body, pictures }].map(versionOf);
    return before !== undefined && after !== undefined && looksSame(before, after);
  }

  /** The task that a review task is about. */
  #reviewedBy(taskId: string | undefined): string | undefined {
    return taskId === undefined ? undefined : this.#host.tasks.get(taskId)?.shape?.review_of;
  }

  #names(reference: string, taskId: string): boolean {
    return reference === taskId || reference === this.#host.tasks.get(taskId)?.key;
  }

  /** A card and its thread die with their task. */
  #removeCardsOf(taskIds: readonly string[]): void {
    if (taskIds.length === 0) return;
    const { cardStore } = this.#host;
    cardStore.transaction(() => {
      for (const taskId of taskIds) cardStore.deleteForTask(taskId);
    });
    const gone = new Set(taskIds);
    for (const card of [...this.#stack.cards.values(), ...this.#stack.ended.values()]) {
      if (card.taskId !== undefined && gone.has(card.taskId)) this.#stack.forget(card.id);
    }
  }
}
