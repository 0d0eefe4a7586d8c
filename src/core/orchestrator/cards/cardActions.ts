import {
  type CardAction,
  type CardEffect,
  DECLINE_ACTION_ID,
  type HostOp,
  type ShellEffect,
} from '../../../shared/cards/actions.ts';
import type { CardAnswer } from '../../../shared/cards/answers.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { cardEmitter } from '../../../shared/cards/ids.ts';
import type { CardNote } from '../../../shared/cards/notes.ts';
import type { CardActResult, CardPressSource, CardReply, CarriedPress } from '../../../shared/cards/press.ts';
import type { CardThread } from '../../../shared/cards/thread.ts';
import {
  cardGone,
  cardNoReply,
  cardNoSuchChoice,
  cardOnlyFromControls,
  cardReplyEmpty,
  corePartMissing,
} from '../../../shared/i18n/messages.ts';
import { englishOf, said } from '../../../shared/i18n/said.ts';
import type { TurnImage } from '../../../shared/records/attachment.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import type { ServedOrigin } from '../../../shared/records/servedOrigin.ts';
import type { AttachmentRef, Attachments } from '../../attachments.ts';
import { type MessageFile, withPastedFiles } from '../../composerTurn.ts';
import type { OverflowFiles } from '../../overflow.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { TurnAttachment } from '../wakes/captain.ts';
import type { TypedWake } from '../wakes/wake.ts';
import { answerLines } from './answerLines.ts';
import { closeAsAnswered, isAnswerTask } from './answerTasks.ts';
import type { CardService } from './cardService.ts';
import { respondentOf } from './cardWriter.ts';
import { askedUnderCardLine } from './feedLines.ts';
import {
  CardChoiceUnavailableError,
  pressedOffer,
  readCarried,
  readScriptValue,
  type ScriptValue,
} from './press.ts';

/** A choice on a card, as it is about to be taken. */
export interface CardClick {
  readonly card: Card;
  readonly action: CardAction;
  /** Only a press on the card's own controls is the captain's. */
  readonly by: 'captain' | 'script';
  /** What a script handed over. */
  readonly value?: ScriptValue;
  readonly sent: SentWithChoice;
  /** The version that the window showed when the press was made, where it says so. */
  readonly pressedOffer?: string | undefined;
}

/** What the captain sent along with a choice, as it is kept. */
export interface SentWithChoice {
  readonly answers: readonly CardAnswer[];
  readonly notes: readonly CardNote[];
  /** The choice's own copies of the pictures. */
  readonly images: readonly (AttachmentRef & TurnAttachment)[];
  /** The pasted files, each in a file of its own, and how a model reads them. */
  readonly files: readonly MessageFile[];
  readonly fileWords: string;
}

/** What a choice sets off. */
export interface ClickOutcome {
  /** Written together with the choice: a throw refuses it, and the card stands as it was. */
  readonly alongside?: () => void;
  /** Runs once the choice is kept; its failures are its own to tell. */
  readonly afterwards?: () => void | Promise<void>;
  /** What the window opens. */
  readonly effect?: ShellEffect;
}

/**
 * Decides what a choice sets off, or throws `CardChoiceUnavailableError` when it can't be made now. It runs in the same
 * pass in which the choice is kept, so it must not wait for anything.
 */
export type ClickOwner = (click: CardClick) => ClickOutcome;

/** The effects that a card's author declares and that another service carries out. */
export type OwnedEffect = Exclude<CardEffect['kind'], 'open' | 'host'> | 'browser' | 'put-off';

/** The captain's words under a card, on their way to whoever answers them. */
export interface CardReplyTurn {
  readonly card: Card;
  /** The reply's line in the card's thread. */
  readonly line: number;
  /** The words with pasted files folded in. */
  readonly text: string;
  /** The typed words alone. */
  readonly captainText: string;
  readonly notes: readonly CardNote[];
  readonly images: readonly TurnImage[];
  readonly messageFiles: readonly MessageFile[];
}

/** Takes a reply in; it settles once the reply is accepted, never at the end of its turn. */
export type ReplyReader = (reply: CardReplyTurn) => void | Promise<void>;

export interface CardActionsOptions {
  readonly cards: CardService;
  readonly tasks: Pick<TaskService, 'get' | 'close'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly overflow: Pick<OverflowFiles, 'overflowFilePath'>;
  readonly attachments: Pick<Attachments, 'keepImages'>;
  /** Writes a wake on the steerwright's lane. */
  readonly wakeSteerwright: (wake: TypedWake, origin: ServedOrigin, taskId?: string) => void;
}

/**
 * The one place where a choice on a card takes effect. It decides whether the choice may still be made, keeps it, and
 * sends it on: to the card's author, to the app's operation, or back to the window. Services that carry out a choice
 * take their place here; one that isn't there yet is said to be missing, and the card stays.
 */
export class CardActions {
  readonly #options: CardActionsOptions;
  readonly #operations = new Map<HostOp, ClickOwner>();
  readonly #effects = new Map<OwnedEffect, ClickOwner>();
  readonly #owners: { readonly owns: (cardId: string) => boolean; readonly owner: ClickOwner }[] = [];
  #crew: { readonly steer: ClickOwner; readonly reply: ReplyReader } | undefined;
  #converse: ReplyReader | undefined;

  constructor(options: CardActionsOptions) {
    this.#options = options;
    this.runsOperation('restore-account', ({ action }) => {
      const account = action.effect?.kind === 'host' ? action.effect.arg : undefined;
      return { effect: { kind: 'open', target: 'subscriptions', ...(account && { item: account }) } };
    });
  }

  /** Runs an operation that only the app's own cards name. */
  runsOperation(operation: HostOp, owner: ClickOwner): void {
    this.#operations.set(operation, owner);
  }

  /** Carries out a declared effect. */
  carriesOut(effect: OwnedEffect, owner: ClickOwner): void {
    this.#effects.set(effect, owner);
  }

  /** Takes the choices on the app's own cards of these ids, also on those that an earlier run raised. */
  takesChoicesOn(owns: (cardId: string) => boolean, owner: ClickOwner): void {
    this.#owners.push({ owns, owner });
  }

  /** Takes the captain's replies under the steerwright's cards, and under the app's own. */
  steerwrightReads(converseAboutCard: ReplyReader): void {
    this.#converse = converseAboutCard;
  }

  /** Takes what the captain chooses and writes on crewmates' cards. */
  crewReads(crew: { readonly steer: ClickOwner; readonly reply: ReplyReader }): void {
    this.#crew = crew;
  }

  /**
   * Takes one choice. A card that is gone has nothing to choose, so a second press does nothing. A refusal is thrown,
   * and leaves the card as it was.
   */
  async act(
    cardId: string,
    actionId: string,
    source: CardPressSource = 'chrome',
    value?: unknown,
    submission?: unknown,
  ): Promise<CardActResult> {
    const { cards, attachments } = this.#options;
    if (!cards.has(cardId)) return {};
    const press = source === 'chrome' ? readCarried(value) : {};
    const scriptValue = source === 'frame' ? readScriptValue(value) : undefined;
    const { images = [] } = press;
    // The pictures are copied first: from here on nothing waits, so two presses can't both be taken.
    const refs = images.length === 0 ? [] : await attachments.keepImages(images);
    const card = cards.get(cardId);
    if (card === undefined) return {};
    const shown = cards.shown(cardId) ?? card;
    const action = shown.actions.find(({ id }) => id === actionId);
    if (action === undefined) throw new CardChoiceUnavailableError(cardNoSuchChoice());
    const by = source === 'chrome' ? 'captain' : 'script';
    if (by === 'script' && (action.effect || action.until || card.author === 'host')) {
      throw new Error(cardOnlyFromControls());
    }
    const sent = this.#keep(press, refs);
    const outcome = this.#outcomeOf({
      card: shown,
      action,
      by,
      value: scriptValue,
      sent,
      pressedOffer: pressedOffer(submission),
    });
    const { fileWords: _, ...carried } = sent;
    const choice = { actionId, value: scriptValue, carried, submission };
    cards.resolve(card, choice, by === 'captain' ? 'captain' : card.author, outcome.alongside);
    void runAfter(outcome);
    return outcome.effect ? { effect: outcome.effect } : {};
  }

  /** Adds the captain's words to the card's thread and hands them to whoever answers there. It never chooses. */
  async replyToCard(cardId: string, reply: CardReply): Promise<CardThread> {
    const { cards } = this.#options;
    const card = cards.shown(cardId);
    if (card === undefined) throw new Error(cardGone());
    await this.#handOver(card, typeof reply === 'string' ? { text: reply } : reply);
    return cards.thread(cardId);
  }

  /** A note's one press; the words left in its field go with it. On the answer of an answer task it is the receipt. */
  async pressNote(cardId: string, carried: CarriedPress = {}): Promise<void> {
    const { cards, tasks } = this.#options;
    const { answers = [], ...others } = carried;
    const card = cards.shown(cardId);
    if (card === undefined) throw new Error(cardGone());
    if (card.actions.length > 0) throw new Error(cardNoSuchChoice());
    const text = answers.flatMap(({ written }) => written ?? []).join('\n');
    if (!isEmpty({ text, ...others })) await this.#handOver(card, { text, ...others });
    const note = cards.get(cardId) ?? cards.shown(cardId);
    if (note === undefined) return;
    cards.pressNote(note);
    const { taskId, answering, author } = note;
    if (answering && author === 'crewmate' && taskId !== undefined && isAnswerTask(tasks, taskId)) {
      closeAsAnswered(tasks, taskId);
    }
  }

  async #handOver(card: Card, reply: Exclude<CardReply, string>): Promise<void> {
    const { cards, broadcastEvent, overflow } = this.#options;
    if (card.replies === false) throw new Error(cardNoReply());
    if (isEmpty(reply)) throw new Error(cardReplyEmpty());
    const isCrewmates = respondentOf(card).actor === 'crewmate';
    const read = isCrewmates ? this.#crew?.reply : this.#converse;
    if (read === undefined) throw new Error(corePartMissing());
    const { notes = [], images = [], files = [] } = reply;
    const captainText = reply.text.trim();
    const messageFiles: MessageFile[] = [];
    const text = withPastedFiles(captainText, files, messageFiles, overflow);
    const { id: line } = cards.addMessage(card.id, 'captain', text, {
      ...(text !== captainText && { captainText }),
      ...(notes.length > 0 && { notes }),
    });
    if (isCrewmates) {
      const { taskId = '', title } = card;
      broadcastEvent({ type: 'steerwright_note', text: askedUnderCardLine(card.meta, title), taskId });
    }
    await read({ card, line, text, captainText, notes, images, messageFiles });
  }

  /** By the action's effect first, then by whose card it is; what an action is called decides nothing. */
  #outcomeOf(click: CardClick): ClickOutcome {
    const { card, action } = click;
    const { effect } = action;
    if (effect?.kind === 'host')
      return owned(card.author === 'host' && this.#operations.get(effect.op))(click);
    if (effect?.kind === 'open' && effect.target !== 'browser') return { effect };
    if (effect) return owned(this.#effects.get(effect.kind === 'open' ? 'browser' : effect.kind))(click);
    if (action.until) return owned(this.#effects.get('put-off'))(click);
    if (card.author === 'host') return owned(this.#owners.find(({ owns }) => owns(card.id))?.owner)(click);
    if (cardEmitter(card.id, card.taskId) === 'crewmate') return owned(this.#crew?.steer)(click);
    const origin = click.by === 'captain' ? 'captain' : 'agent';
    return { alongside: () => this.#options.wakeSteerwright(choiceWake(click), origin, card.taskId) };
  }

  #keep({ answers = [], notes = [], files = [], images = [] }: CarriedPress, refs: readonly AttachmentRef[]) {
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

/** The choice as the card's author reads it, with everything that the captain sent along. */
export function choiceWake({ card, action, by, value, sent }: CardClick): TypedWake {
  const { answers, notes, images, fileWords } = sent;
  return {
    facts: {
      kind: 'card-choice',
      to: cardEmitter(card.id, card.taskId) === 'crewmate' ? 'crewmate' : 'steerwright',
      by,
      choice: { id: action.id, label: labelForModel(action) },
      card: { id: card.id, title: card.title },
      ...(value !== undefined && { value }),
      ...(answers.length > 0 && { answers: answerLines(card.body, answers) }),
      ...(notes.length > 0 && { notes }),
      ...(fileWords !== '' && { files: fileWords }),
      ...(images.length > 0 && { attachments: images }),
    },
  };
}

/** The app's own button is drawn in the captain's language, and told in English. */
function labelForModel({ id, variant, label }: CardAction): string {
  return id === DECLINE_ACTION_ID && variant === 'ghost' ? englishOf(said('cardDecline')) : label;
}

function owned(owner: ClickOwner | false | undefined): ClickOwner {
  if (!owner) throw new CardChoiceUnavailableError(corePartMissing());
  return owner;
}

function isEmpty({ text, notes = [], files = [], images = [] }: Exclude<CardReply, string>): boolean {
  return text.trim() === '' && notes.length + files.length + images.length === 0;
}

async function runAfter({ afterwards }: ClickOutcome): Promise<void> {
  try {
    await afterwards?.();
  } catch (error) {
    console.error('[cards] what a choice set off failed:', error);
  }
}
