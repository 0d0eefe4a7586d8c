import { cardWrittenText } from '../../shared/cardMarkup/writtenText.ts';
import type { CardAction } from '../../shared/cards/actions.ts';
import type { Card } from '../../shared/cards/card.ts';
import { cardEmitter } from '../../shared/cards/ids.ts';
import type { CardActResult, CardPressSource, CardReply, CarriedPress } from '../../shared/cards/press.ts';
import type { CardThread } from '../../shared/cards/thread.ts';
import {
  cardChangedMeanwhile,
  cardGone,
  cardNoSuchChoice,
  cardOnlyFromControls,
  corePartMissing,
} from '../../shared/i18n/messages.ts';
import type { ServedOrigin } from '../../shared/records/servedOrigin.ts';
import type { AttachmentRef, Attachments } from '../attachments/attachments.ts';
import { type MessageFile, withPastedFiles } from '../attachments/composerTurn.ts';
import type { TypedWake } from '../wakes/wake.ts';
import {
  type AsksFirst,
  type CardClick,
  type CardStays,
  type ChoiceTaker,
  type ClickOutcome,
  type ClickOwner,
  carriesWords,
  choiceWake,
  type OwnedEffect,
  type SentWithChoice,
} from './cardClick.ts';
import { CardReplies, type CardRepliesOptions, type ReplyReader } from './cardReplies.ts';
import { choseLine } from './feedLines.ts';
import type { HostCard } from './hostCard.ts';
import { CardChoiceUnavailableError, pressedCard, readCarried, readScriptValue } from './press.ts';

export interface CardActionsOptions extends CardRepliesOptions {
  readonly attachments: Pick<Attachments, 'keepImages'>;
  /** Writes a wake on the steerwright's lane. */
  readonly wakeSteerwright: (wake: TypedWake, origin: ServedOrigin, taskId?: string) => void;
}

/** What brings the captain's word on crewmates' cards to their authors. */
export interface CrewCardReader {
  readonly steer: ChoiceTaker;
  readonly reply: ReplyReader;
  readonly closed: (card: Card, isRead: boolean) => void;
  /** Hears of every choice on them, also of one that the app carries out, within the write that keeps it. */
  readonly chosen: (click: CardClick) => void;
}

/**
 * The one place where a choice on a card takes effect. It decides whether the choice may still be made, keeps it, and
 * sends it on: to the card's author, to the app's operation, or back to the window. Services that carry out a choice
 * take their place here; one that isn't there yet is said to be missing, and the card stays.
 */
export class CardActions {
  readonly #options: CardActionsOptions;
  readonly #effects = new Map<OwnedEffect, ClickOwner>();
  readonly #owners: { readonly owns: (cardId: string) => boolean; readonly owner: ClickOwner }[] = [];
  readonly #replies: CardReplies;
  /** The presses that wait for what has to come first, so that a second one asks nobody again. */
  readonly #asking = new Map<string, Promise<CardActResult>>();
  #putsOff: ChoiceTaker | undefined;
  #steerCrewmate: ChoiceTaker | undefined;
  #crewmateCardClosed: CrewCardReader['closed'] | undefined;
  #crewmateCardChosen: CrewCardReader['chosen'] | undefined;

  constructor(options: CardActionsOptions) {
    this.#options = options;
    this.#replies = new CardReplies(options);
  }

  /** Carries out a declared effect. */
  carriesOut(effect: OwnedEffect, owner: ClickOwner): void {
    this.#effects.set(effect, owner);
  }

  /** Takes the choices that put a card off. */
  putsOff(taker: ChoiceTaker): void {
    this.#putsOff = taker;
  }

  /** Takes the choices on the app's own cards of these ids, also on those that an earlier run raised. */
  takesChoicesOn(owns: (cardId: string) => boolean, owner: ClickOwner): void {
    this.#owners.push({ owns, owner });
  }

  /**
   * Serves the buttons of a card of the app's as it is declared. An id that ends with a dash begins those of several
   * cards, and each is declared anew from the one that was pressed.
   */
  serves(id: string, declared: (card: Card) => HostCard | undefined): void {
    this.takesChoicesOn(
      (cardId) => (id.endsWith('-') ? cardId.startsWith(id) : cardId === id),
      (click) => {
        const actions = declared(click.card)?.actions;
        return owned(actions?.find((action) => action.id === click.action.id)?.press)(click);
      },
    );
  }

  /** Whether somebody takes the choices on the app's card of this id. */
  isServed(cardId: string): boolean {
    return this.#ownerOf(cardId) !== undefined;
  }

  /** Whether a click on an agent's action would do all that it declares. */
  isCarriedOut({ effect, until }: CardAction): boolean {
    if (effect?.kind === 'host') return false;
    if (effect && (effect.kind !== 'open' || effect.target === 'browser')) {
      return this.#effects.has(effect.kind === 'open' ? 'browser' : effect.kind);
    }
    return until === undefined || this.#putsOff !== undefined;
  }

  /** Takes the captain's replies under the steerwright's cards, and under the app's own. */
  steerwrightReads(converseAboutCard: ReplyReader): void {
    this.#replies.readBy('steerwright', converseAboutCard);
  }

  /** Takes what the captain chooses and writes on crewmates' cards, and hears which of them they close. */
  crewReads({ steer, reply, closed, chosen }: CrewCardReader): void {
    this.#steerCrewmate = steer;
    this.#replies.readBy('crewmate', reply);
    this.#crewmateCardClosed = closed;
    this.#crewmateCardChosen = chosen;
  }

  /** The captain closed a crewmate's card; within the write that closes it. */
  crewmateCardClosed(card: Card, isRead: boolean): void {
    this.#crewmateCardClosed?.(card, isRead);
  }

  /**
   * Takes one choice. A second press of the same choice does nothing more; any other on a card that is gone is refused. A
   * refusal is thrown, and leaves the card as it was.
   */
  async act(
    cardId: string,
    actionId: string,
    source: CardPressSource = 'chrome',
    value?: unknown,
    submission?: unknown,
  ): Promise<CardActResult> {
    const { cards, attachments } = this.#options;
    const pressed = cards.get(cardId);
    if (pressed === undefined) return this.#pressedAgain(cardId, actionId, source);
    const press = source === 'chrome' ? readCarried(value) : {};
    const scriptValue = source === 'frame' ? readScriptValue(value) : undefined;
    const { images = [] } = press;
    // The pictures are copied first: from here on nothing waits, so two presses can't both be taken.
    const refs = images.length === 0 ? [] : await attachments.keepImages(images);
    const card = cards.get(cardId);
    if (card === undefined || card.lifecycleId !== pressed.lifecycleId) {
      return this.#pressedAgain(cardId, actionId, source);
    }
    const shown = cards.shown(cardId) ?? card;
    const action = shown.actions.find(({ id }) => id === actionId);
    if (action === undefined) throw new CardChoiceUnavailableError(cardNoSuchChoice());
    const by = source === 'chrome' ? 'captain' : 'script';
    if (by === 'script' && (action.effect || action.until || card.author === 'host')) {
      throw new Error(cardOnlyFromControls());
    }
    const sent = this.#keep(press, refs);
    const click: CardClick = {
      card: shown,
      action,
      by,
      value: scriptValue,
      sent,
      ...pressedCard(submission),
    };
    const outcome = this.#outcomeOf(click);
    if (!('first' in outcome)) return this.#take(card, click, submission, outcome);
    const asked = `${shown.offerId} ${actionId}`;
    const underway = this.#asking.get(asked);
    if (underway) return underway;
    const asking = this.#takeAfter(outcome, card, click, submission).finally(() =>
      this.#asking.delete(asked),
    );
    this.#asking.set(asked, asking);
    return asking;
  }

  /** The captain's yes is to what they saw, and only while it stands. */
  async #takeAfter(
    { first }: AsksFirst,
    { lifecycleId }: Card,
    click: CardClick,
    submission: unknown,
  ): Promise<CardActResult> {
    const { cards } = this.#options;
    const { id, offerId } = click.card;
    const outcome = await first();
    if ('stays' in outcome) return outcome;
    const card = cards.get(id);
    if (card === undefined || card.lifecycleId !== lifecycleId)
      throw new CardChoiceUnavailableError(cardGone());
    if (cards.shown(id)?.offerId !== offerId) throw new CardChoiceUnavailableError(cardChangedMeanwhile());
    return this.#take(card, click, submission, outcome);
  }

  /** Keeps the choice and sets it off, in one pass. */
  #take(card: Card, click: CardClick, submission: unknown, outcome: ClickOutcome | CardStays): CardActResult {
    if ('stays' in outcome) return outcome;
    const { cards, broadcastEvent, captainWrote } = this.#options;
    const { card: shown, action, by, value, sent } = click;
    const { fileWords: _, ...carried } = sent;
    const choice = { actionId: action.id, value, carried, submission };
    cards.resolve(card, choice, by === 'captain' ? 'captain' : card.author, () => {
      outcome.alongside?.();
      if (card.author === 'crewmate') this.#crewmateCardChosen?.(click);
      if (by !== 'captain') return;
      captainWrote?.({
        ...{ source: `choice:${card.id}:${card.lifecycleId}`, kind: 'card-choice', card: shown },
        ...{ words: cardWrittenText(click.pressedQuestions ?? [], sent.answers), taskId: card.taskId },
      });
    });
    if (by === 'captain') broadcastEvent(choseLine(card, action));
    void runAfter(outcome);
    return outcome.effect ? { effect: outcome.effect } : {};
  }

  /** The captain's words under a card; they never choose. */
  replyToCard(cardId: string, reply: CardReply): Promise<CardThread> {
    return this.#replies.replyToCard(cardId, reply);
  }

  /** A note's one press, with what its field holds. */
  pressNote(cardId: string, carried?: CarriedPress): Promise<void> {
    return this.#replies.pressNote(cardId, carried);
  }

  #pressedAgain(cardId: string, actionId: string, source: CardPressSource): CardActResult {
    const { how, by, actionId: chosen } = this.#options.cards.past(cardId)?.ending ?? {};
    if (how === 'chose' && chosen === actionId && (by === 'frame') === (source === 'frame')) return {};
    throw new CardChoiceUnavailableError(cardGone());
  }

  /** By the action's effect first, then by whose card it is; what an action is called decides nothing. */
  #outcomeOf(click: CardClick): ReturnType<ClickOwner> {
    const { card, action } = click;
    const { effect } = action;
    if (effect && effect.kind !== 'host') {
      if (effect.kind === 'open' && effect.target !== 'browser') return { effect };
      return owned(this.#effects.get(effect.kind === 'open' ? 'browser' : effect.kind))(click);
    }
    // Only the app's own cards run its operations.
    if (effect && card.author !== 'host') return owned(undefined)(click);
    if (effect?.op === 'restore-account') return openAccount(effect.arg);
    // The captain's word on a task brings a card back. One about no task has nothing to come back with.
    if (action.until && (action.until.kind !== 'word' || card.taskId !== undefined)) {
      const putOff = owned(this.#putsOff)(click);
      // The choice itself is nothing to act on, and what the captain wrote with it is.
      return carriesWords(click.sent) ? both(putOff, this.#authorHears(click)) : putOff;
    }
    return card.author === 'host' ? owned(this.#ownerOf(card.id))(click) : this.#authorHears(click);
  }

  #authorHears(click: CardClick): ClickOutcome {
    const { card } = click;
    if (cardEmitter(card.id, card.taskId) === 'crewmate') return owned(this.#steerCrewmate)(click);
    const origin = click.by === 'captain' ? 'captain' : 'agent';
    return { alongside: () => this.#options.wakeSteerwright(choiceWake(click), origin, card.taskId) };
  }

  #ownerOf(cardId: string): ClickOwner | undefined {
    return this.#owners.find(({ owns }) => owns(cardId))?.owner;
  }

  #keep(
    { answers = [], notes = [], files = [], images = [] }: CarriedPress,
    refs: readonly AttachmentRef[],
  ): SentWithChoice {
    const written: MessageFile[] = [];
    const fileWords = withPastedFiles('', files, written, this.#options.overflow).trim();
    const pictures = refs.map((ref, place) => ({
      ...ref,
      kind: 'image' as const,
      bytes: Buffer.byteLength(images[place]?.data ?? '', 'base64'),
    }));
    return { answers, notes, images: pictures, files: written, fileWords };
  }
}

function both(one: ClickOutcome, other: ClickOutcome): ClickOutcome {
  return {
    alongside: () => {
      one.alongside?.();
      other.alongside?.();
    },
    afterwards: async () => {
      await one.afterwards?.();
      await other.afterwards?.();
    },
  };
}

function openAccount(account: string | undefined): ClickOutcome {
  return { effect: { kind: 'open', target: 'subscriptions', ...(account && { item: account }) } };
}

function owned<Owner extends ClickOwner>(owner: Owner | undefined): Owner {
  if (!owner) throw new CardChoiceUnavailableError(corePartMissing());
  return owner;
}

async function runAfter({ afterwards }: ClickOutcome): Promise<void> {
  try {
    await afterwards?.();
  } catch (error) {
    console.error('[cards] what a choice set off failed:', error);
  }
}
