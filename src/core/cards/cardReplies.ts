import type { CardAnswer } from '../../shared/cards/answers.ts';
import type { Card } from '../../shared/cards/card.ts';
import type { CardNote } from '../../shared/cards/notes.ts';
import type { CardReply, CarriedPress } from '../../shared/cards/press.ts';
import type { CardThread } from '../../shared/cards/thread.ts';
import {
  cardGone,
  cardNoReply,
  cardNoSuchChoice,
  cardReplyEmpty,
  corePartMissing,
} from '../../shared/i18n/messages.ts';
import type { TurnImage } from '../../shared/records/attachment.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { Through } from '../../shared/records/through.ts';
import { isFeedbackRequest } from '../../shared/words/feedbackRequest.ts';
import { askedThrough } from '../actor.ts';
import { type MessageFile, withPastedFiles } from '../attachments/composerTurn.ts';
import type { OverflowFiles } from '../attachments/overflow.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { answerLines } from './answerLines.ts';
import { closeAsAnswered, isAnswerTask } from './answerTasks.ts';
import type { HearsCaptain } from './captainWords.ts';
import type { CardService } from './cardService.ts';
import { type CardWriter, respondentOf, STEERWRIGHT_WRITER } from './cardWriter.ts';
import { askedUnderCardLine } from './feedLines.ts';

/** The captain's words under a card, on their way to whoever answers them. */
export interface CardReplyTurn {
  readonly card: Card;
  /** The words with pasted files and the preview's settings folded in. */
  readonly text: string;
  /** The typed words alone. */
  readonly captainText: string;
  readonly notes: readonly CardNote[];
  readonly images: readonly TurnImage[];
  readonly messageFiles: readonly MessageFile[];
  readonly through?: Through;
}

/** What a reply sets off. */
export interface ReplyOutcome {
  /** Written together with the reply's line in the card's thread, or neither is. */
  readonly alongside?: (line: number) => void;
  /** Runs once the reply is kept, and settles when it is handed over, never at the end of its turn. */
  readonly afterwards?: () => void | Promise<void>;
}

/** Readies what a reply sets off. Until it has answered, the reply stands nowhere; a throw refuses it. */
export type ReplyReader = (reply: CardReplyTurn) => ReplyOutcome | Promise<ReplyOutcome>;

export interface CardRepliesOptions {
  readonly cards: CardService;
  readonly tasks: Pick<TaskService, 'get' | 'close'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly overflow: Pick<OverflowFiles, 'overflowFilePath'>;
  readonly captainWrote?: HearsCaptain;
}

/** What the captain writes under cards, on its way to whoever answers there. */
export class CardReplies {
  readonly #options: CardRepliesOptions;
  readonly #readers = new Map<CardWriter['actor'], ReplyReader>();

  constructor(options: CardRepliesOptions) {
    this.#options = options;
  }

  readBy(actor: CardWriter['actor'], reader: ReplyReader): void {
    this.#readers.set(actor, reader);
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
    const { taskId, answering, author } = note;
    cards.pressNote(note, () => {
      if (answering && author === 'crewmate' && taskId !== undefined && isAnswerTask(tasks, taskId)) {
        closeAsAnswered(tasks, taskId);
      }
    });
  }

  async #handOver(card: Card, reply: Exclude<CardReply, string>): Promise<void> {
    const { cards, broadcastEvent, overflow, captainWrote } = this.#options;
    if (card.replies === false) throw new Error(cardNoReply());
    if (isEmpty(reply)) throw new Error(cardReplyEmpty());
    // Words on the app itself are the steerwright's, whoever's card they stand under.
    const isElsewhere = isFeedbackRequest(reply.text) && respondentOf(card).actor === 'crewmate';
    const { actor } = isElsewhere ? STEERWRIGHT_WRITER : respondentOf(card);
    const read = this.#readers.get(actor);
    if (read === undefined) throw new Error(corePartMissing());
    const { notes = [], settings = [], images = [], files = [] } = reply;
    const captainText = reply.text.trim();
    const messageFiles: MessageFile[] = [];
    const text = withPastedFiles(captainText, files, messageFiles, overflow);
    const through = askedThrough();
    const marked = through && { through };
    const { alongside, afterwards } = await read({
      ...{ card, captainText, notes, images, messageFiles, ...marked },
      text: withSettings(text, card, settings),
    });
    const details = {
      ...(text !== captainText && { captainText }),
      ...(notes.length > 0 && { notes }),
      ...(settings.length > 0 && { settings }),
      ...marked,
    };
    const line = cards.addMessage(card.id, 'captain', text, details, ({ id }) => {
      alongside?.(id);
      // What the steerwright answers is a message to it, which tells of its words itself.
      if (actor !== 'crewmate') return;
      captainWrote?.({
        ...{ source: `line:${id}`, kind: 'card-reply', words: captainText },
        ...{ card, taskId: card.taskId },
      });
    });
    if (isElsewhere) cards.threads.giveUpAnswer({ cardId: card.id, line: line.id });
    if (actor === 'crewmate') {
      const { taskId = '', title } = card;
      broadcastEvent({ type: 'steerwright_note', text: askedUnderCardLine(card.meta, title), taskId });
    }
    await afterwards?.();
  }
}

/** The words for whoever answers, with what the captain had set in the card's preview as they wrote them. */
function withSettings(text: string, { body }: Card, settings: readonly CardAnswer[]): string {
  if (settings.length === 0) return text;
  return [text, '', "Set in the card's preview:", ...answerLines(body, settings)].join('\n').trimStart();
}

function isEmpty({ text, notes = [], files = [], images = [] }: Exclude<CardReply, string>): boolean {
  return text.trim() === '' && notes.length + files.length + images.length === 0;
}
