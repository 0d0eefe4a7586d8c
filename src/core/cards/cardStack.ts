import { randomUUID } from 'node:crypto';
import type { z } from 'zod';
import type { CardAction } from '../../shared/cards/actions.ts';
import { type Card, cardSchema } from '../../shared/cards/card.ts';
import { isQuickCard } from '../../shared/cards/shapeMarks.ts';
import { compareStack } from '../../shared/cards/stack.ts';
import type { CardMessage, CardRevisionLinks, CardThread } from '../../shared/cards/thread.ts';
import { sameValue } from '../../shared/common/sameValue.ts';
import { cardChanges } from './cardChanges.ts';
import { CardEvidence, newOfferId } from './cardEvidence.ts';
import type { CardServiceHost } from './cardHost.ts';
import { CardStage } from './cardStage.ts';
import { type CardVersion, looksSame, versionOf } from './cardVersion.ts';
import { authorKey } from './cardWriter.ts';
import { drawnCard } from './drawnCard.ts';
import { revisionLinks } from './revisionLinks.ts';
import { threadMessages } from './threadReading.ts';

/** How long the stack's push waits for further changes to go with it. */
const PUSH_DELAY_MS = 40;

/** What the service keeps of an open card whatever its author writes. */
const KEPT = {
  createdAt: true,
  lifecycleId: true,
  offerId: true,
  seen: true,
  currentUpdateId: true,
  currentUpdateSeen: true,
  changes: true,
  awaiting: true,
  sentBackAt: true,
  minimized: true,
  ended: true,
  answerDone: true,
  corner: true,
  noteDone: true,
} as const;
const keptSchema = cardSchema.pick(KEPT).strip();
const writtenSchema = cardSchema
  .omit(KEPT)
  .extend({ status: cardSchema.shape.status.default('ready') })
  .strip();

/** A card as its author writes it. */
export type WrittenCard = z.input<typeof writtenSchema>;

/** A writer other than the card's author, as its thread names them. */
type Reviser = NonNullable<CardMessage['contributor']>;

/**
 * The open cards and the one way to write them. Each write is a single transaction with what it records; when it can't
 * be kept nothing moves. So no write may run inside a transaction that can still fail after it.
 */
export class CardStack {
  /** The open cards, in the versions that their authors last wrote. */
  readonly cards = new Map<string, Card>();
  /** Cards that their authors closed and the captain has yet to, as they are shown. */
  readonly ended = new Map<string, Card>();
  readonly stage = new CardStage();
  readonly evidence: CardEvidence;
  readonly #host: CardServiceHost;
  #push: ReturnType<typeof setTimeout> | undefined;
  #isOver = false;
  #pushed: readonly Card[] = [];

  constructor(host: CardServiceHost) {
    this.#host = host;
    this.evidence = new CardEvidence(host.cardStore);
    for (const card of host.cardStore.listOpen()) this.#restore(card);
  }

  /** The version of an open card that the captain is shown, as it is drawn. */
  shown(cardId: string): Card | undefined {
    const card = this.cards.get(cardId);
    return card ? this.#drawn(card) : this.ended.get(cardId);
  }

  /** What the windows are sent, in the order of the stack. */
  snapshot(): Card[] {
    return [...[...this.cards.values()].map((card) => this.#drawn(card)), ...this.ended.values()].sort(
      compareStack,
    );
  }

  /** Whether another open card of the task asks the captain something. */
  othersOpen(taskId: string | undefined, except: string): boolean {
    return (
      taskId !== undefined &&
      this.cards
        .values()
        .some((card) => card.taskId === taskId && card.id !== except && card.actions.length > 0)
    );
  }

  /** The highest band that the stack holds, and never less than `floor`. */
  topPriority(floor: number): number {
    return Math.max(floor, ...this.snapshot().map(({ priority }) => priority));
  }

  /**
   * Puts a card up, or revises the open one of that id in place. A version that is held reaches the captain when it is
   * released, at the end of its writer's turn; until then they see the one before it, or nothing.
   */
  put(written: WrittenCard, { held = false, by, also }: PutOptions = {}): Card {
    const open = this.cards.get(written.id);
    const card: Card = {
      ...writtenSchema.parse(written),
      ...(open ? keptSchema.parse(open) : this.#opening()),
    };
    if (open && !also && sameValue(card, open) && (held || !this.stage.holds(card.id))) return open;
    if (!held) return this.release(card, { by, also });
    const shown = this.#offeredNow(card.id);
    const next: Card = shown || card.awaiting ? card : { ...card, awaiting: 'close-out' };
    const isHeld = shown !== undefined && !looksSame(shown, versionOf(next));
    this.save(next, () => {
      also?.(next);
      if (isHeld) this.stage.hold(next.id, shown, by && authorKey(by));
      else this.stage.release(next.id);
    });
    this.placed(next);
    return next;
  }

  /**
   * Lets a card's newest version reach the captain. Only what looks other than before is a new offer; it brings a card
   * back that was put aside, as does an answer.
   */
  release(card: Card, { by, also, answer }: ReleaseOptions = {}): Card {
    const open = this.cards.get(card.id);
    const before = this.#offeredNow(card.id);
    const version = versionOf(card);
    const isNew = before === undefined || !looksSame(before, version);
    // The app's own cards have nobody's thread to tell of a revision.
    const revision =
      isNew && before && (by || card.author !== 'host') ? revisionLinks(before, version) : undefined;
    const next = isNew ? this.#offered(card, before) : answer === undefined ? card : updated(card, answer);
    this.save(next, () => {
      const line = revision && this.#noteRevision(card, revision, by);
      if (isNew) this.evidence.noteOffer(next, line?.id);
      if (before === undefined) this.#noteRaised(next);
      also?.(next);
      this.stage.release(card.id);
    });
    this.placed(next);
    // It may hold the task no longer that it was about.
    if (open && open.taskId !== next.taskId) this.placed(open);
    if (revision) this.tellThread(card.id);
    return next;
  }

  /** Keeps a card as it is now, together with what it records. */
  save<Recorded>(card: Card, record: (card: Card) => Recorded): Recorded {
    return this.#write(card.id, () => {
      if (!this.cards.has(card.id)) this.#host.cardStore.reopen(card.id);
      this.#host.cardStore.revise(card);
      const recorded = record(card);
      this.ended.delete(card.id);
      this.cards.set(card.id, card);
      return recorded;
    });
  }

  /**
   * Takes a card off the stack, with what was chosen or why it closed, together with what it records. It is kept as the
   * captain saw it: a version that was still held back goes with it, and so do the words of the button that they pressed.
   */
  leave(card: Card, chosen: string | undefined, record: () => void, pressed?: CardAction): void {
    this.#write(card.id, () => {
      const kept = pressed ? withPressed(this.stage.shown(card), pressed) : this.stage.shown(card);
      if (kept !== card) this.#host.cardStore.upsert(kept);
      this.#host.cardStore.resolve(card.id, chosen);
      record();
      this.forget(card.id);
    });
    this.placed(card);
  }

  /** Keeps a card that its author closed on the captain's screen until they close it too. */
  end(card: Card, view: Card, record: () => void): void {
    this.#write(card.id, () => {
      this.#host.cardStore.upsert(view);
      record();
      this.forget(card.id);
      this.ended.set(card.id, view);
    });
    this.placed(card);
  }

  /** Takes the open cards over as they are saved by now, where somebody else changed them there. */
  readAnew(): void {
    for (const saved of this.#host.cardStore.listOpen()) {
      if (saved.ended) this.ended.set(saved.id, saved);
      else if (this.cards.has(saved.id)) this.cards.set(saved.id, saved);
      const offered = this.stage.holds(saved.id) && this.evidence.lastOffered(saved);
      if (offered) this.stage.hold(saved.id, offered, this.stage.writerOf(saved.id));
    }
    this.scheduleBroadcast();
  }

  /** Drops what is held of a card whose saved side is gone or closed. */
  forget(cardId: string): void {
    this.cards.delete(cardId);
    this.ended.delete(cardId);
    this.stage.release(cardId);
    this.scheduleBroadcast();
  }

  placed({ taskId }: Pick<Card, 'taskId'>): void {
    if (taskId !== undefined) this.#host.syncCaptainGate(taskId, this.#host.now());
  }

  thread(cardId: string): CardThread {
    return { cardId, messages: [...threadMessages(this.#host.cardStore, this.evidence, cardId)] };
  }

  tellThread(cardId: string): void {
    this.#host.cardStore.afterKept(() => this.#host.broadcastThread(this.thread(cardId)));
  }

  /** Pushes the stack soon; the changes until then go in one push. */
  scheduleBroadcast(): void {
    if (!this.#isOver) this.#push ??= setTimeout(() => this.broadcastSnapshot(), PUSH_DELAY_MS);
  }

  broadcastSnapshot(): void {
    this.#dropPush();
    const cards = this.snapshot();
    this.#pushed = cards;
    this.#host.broadcastCards(cards);
  }

  /** Whether an open card is drawn another way by now than the windows were last sent it. */
  isDrawnAnew(cardId: string): boolean {
    return !sameValue(
      this.shown(cardId),
      this.#pushed.find(({ id }) => id === cardId),
    );
  }

  /** Pushes now what waits to be pushed. */
  flushBroadcast(): void {
    if (this.#push !== undefined) this.broadcastSnapshot();
  }

  /** Nothing is pushed any more: work that still runs changes cards also while the record is closing. */
  stopBroadcast(): void {
    this.#isOver = true;
    this.#dropPush();
  }

  #dropPush(): void {
    clearTimeout(this.#push);
    this.#push = undefined;
  }

  #drawn(card: Card): Card {
    const shown = this.stage.shown(card);
    const drawn = drawnCard(this.#host.withChange?.(shown) ?? shown, ({ id, taskId }) =>
      this.othersOpen(taskId, id),
    );
    return isQuickCard(this.#host.tasks, card) ? { ...drawn, quick: true } : drawn;
  }

  /**
   * Runs one write of a card. The stack has changed when the first listener of what was written hears of it, and is as
   * it was when the write could not be kept.
   */
  #write<Result>(cardId: string, write: () => Result): Result {
    const [card, ended] = [this.cards.get(cardId), this.ended.get(cardId)];
    const undoStage = this.stage.remember(cardId);
    try {
      return this.#host.cardStore.transaction(write);
    } catch (error) {
      this.forget(cardId);
      if (card) this.cards.set(cardId, card);
      if (ended) this.ended.set(cardId, ended);
      undoStage();
      throw error;
    } finally {
      this.scheduleBroadcast();
    }
  }

  /** The version that is on the stage; nothing for a card that never was. */
  #offeredNow(cardId: string): CardVersion | undefined {
    const open = this.cards.get(cardId);
    return open?.offerId === undefined ? undefined : versionOf(this.stage.shown(open));
  }

  #offered(card: Card, before: CardVersion | undefined): Card {
    const { changes: _, ...rest } = card;
    const looked = before && this.evidence.lastLookedAt(card);
    const changes = looked && cardChanges(looked, card, this.#host.now());
    const offerId = newOfferId();
    return { ...updated(rest, offerId), offerId, ...(changes && { changes }) };
  }

  #opening(): Pick<Card, 'createdAt' | 'lifecycleId' | 'seen'> {
    return { createdAt: this.#host.now(), lifecycleId: `opening-${randomUUID()}`, seen: false };
  }

  #noteRevision(card: Card, revision: CardRevisionLinks, by: Reviser | undefined): CardMessage {
    return this.#host.cardStore.appendMessage({
      cardId: card.id,
      who: 'host',
      text: `revised: ${card.title}`,
      revision,
      ...(by && { contributor: by }),
    });
  }

  #noteRaised({ id, taskId, title, author }: Card): void {
    if (taskId === undefined) return;
    this.#host.tasks.capture.recordCardEvent(taskId, {
      kind: 'card_raised',
      actor: author,
      text: title,
      cardId: id,
    });
  }

  #restore(saved: Card): void {
    if (saved.ended) {
      this.ended.set(saved.id, saved);
      return;
    }
    const isLegacy = saved.lifecycleId === undefined && !this.evidence.isRecorded(saved);
    const card = isLegacy ? { ...saved, offerId: newOfferId() } : saved;
    if (isLegacy) {
      this.#host.cardStore.transaction(() => {
        this.#host.cardStore.upsert(card);
        this.evidence.noteFound(card);
      });
    }
    this.cards.set(card.id, card);
    const offered = this.evidence.lastOffered(card);
    if (offered && !looksSame(offered, versionOf(card))) this.stage.hold(card.id, offered);
  }
}

interface PutOptions {
  readonly held?: boolean | undefined;
  /** A writer other than the card's author. */
  readonly by?: Reviser | undefined;
  /** What else is kept with the change, or neither is. */
  readonly also?: ((card: Card) => unknown) | undefined;
}

interface ReleaseOptions extends Omit<PutOptions, 'held'> {
  /** The answer in the thread that comes with it. */
  readonly answer?: string | undefined;
}

/** Something new on the card for the captain to see, also where they had put it aside. */
function updated(card: Card, update: string): Card {
  const { minimized: _, ...shown } = card;
  return { ...shown, currentUpdateId: update, currentUpdateSeen: false };
}

/** The card with the words that stood on the pressed button, which may follow what the card is about. */
function withPressed(card: Card, { id, label, labelSaid }: CardAction): Card {
  const isOther = (action: CardAction) => action.id === id && action.label !== label;
  if (!card.actions.some(isOther)) return card;
  return {
    ...card,
    actions: card.actions.map((action) => (isOther(action) ? { ...action, label, labelSaid } : action)),
  };
}
