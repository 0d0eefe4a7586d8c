import type { CardAction, CardEffect, ShellEffect } from '../../shared/cards/actions.ts';
import type { CardAnswer, CardQuestion } from '../../shared/cards/answers.ts';
import type { Card } from '../../shared/cards/card.ts';
import { cardEmitter } from '../../shared/cards/ids.ts';
import type { CardNote } from '../../shared/cards/notes.ts';
import type { AttachmentRef } from '../attachments/attachments.ts';
import type { MessageFile } from '../attachments/composerTurn.ts';
import type { TurnAttachment } from '../wakes/captain.ts';
import type { TypedWake } from '../wakes/wake.ts';
import { answerLines } from './answerLines.ts';
import type { ScriptValue } from './press.ts';

/** A choice on a card, as it is about to be taken. */
export interface CardClick {
  readonly card: Card;
  readonly action: CardAction;
  /** Only a press on the card's own controls is the captain's. */
  readonly by: 'captain' | 'script';
  /** What a script handed over. */
  readonly value?: ScriptValue;
  readonly sent: SentWithChoice;
  /** What became of the task's browser that the card is about, where that is no longer there. */
  readonly gone?: 'stopped' | 'quit';
  /** The version that the window showed when the press was made, where it says so. */
  readonly pressedOffer?: string | undefined;
  /** The words that stood on the button when it was pressed, in English, where the window says so. */
  readonly pressedLabel?: string | undefined;
  /** What the card's body asked, where the window says so. */
  readonly pressedQuestions?: readonly CardQuestion[] | undefined;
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

/** What a choice sets off once it is taken. */
export interface ClickOutcome {
  /** Written together with the choice: a throw refuses it, and the card stands as it was. */
  readonly alongside?: () => void;
  /** Runs once the choice is kept; its failures are its own to tell. */
  readonly afterwards?: () => void | Promise<void>;
  /** What the window opens. */
  readonly effect?: ShellEffect;
}

/** The click chose nothing: the card stays as it is, with what stands in its field. */
export interface CardStays {
  readonly stays: true;
  /** What the window opens. */
  readonly effect?: ShellEffect;
}

/**
 * Something has to end well before anything is chosen, such as the computer's own dialog. Until then the card stands,
 * and nothing of the choice is kept or told. What the choice itself does belongs into the outcome: by the end of the
 * wait the card may have gone or show something else, and then nothing more happens.
 */
export interface AsksFirst {
  /** Answers `{ stays: true }` where the person thought better of it, and throws as an owner does to refuse. */
  readonly first: () => Promise<ClickOutcome | CardStays>;
}

/**
 * Decides what a choice sets off, or throws `CardChoiceUnavailableError` when it can't be made now. It runs in the same
 * pass in which the choice is kept, so it must not wait for anything but in `first`.
 */
export type ClickOwner = (click: CardClick) => ClickOutcome | CardStays | AsksFirst;

/** Takes every choice at once, or refuses it. */
export type ChoiceTaker = (click: CardClick) => ClickOutcome;

/** The effects that a card's author declares and that another service carries out. */
export type OwnedEffect = Exclude<CardEffect['kind'], 'open' | 'host'> | 'browser';

/** Whether the captain sent anything along that somebody has to read. */
export function carriesWords({ answers, notes, images, files, fileWords }: SentWithChoice): boolean {
  return fileWords !== '' || [answers, notes, images, files].some(({ length }) => length > 0);
}

/** The choice as the card's author reads it, with everything that the captain sent along. */
export function choiceWake({ card, action, by, value, sent, gone }: CardClick): TypedWake {
  const { answers, notes, images, fileWords } = sent;
  return {
    facts: {
      kind: 'card-choice',
      to: cardEmitter(card.id, card.taskId) === 'crewmate' ? 'crewmate' : 'steerwright',
      by,
      choice: { id: action.id, label: action.label },
      card: { id: card.id, title: card.title },
      ...(gone && { gone }),
      ...(value !== undefined && { value }),
      ...(answers.length > 0 && { answers: answerLines(card.body, answers) }),
      ...(notes.length > 0 && { notes }),
      ...(fileWords !== '' && { files: fileWords }),
      ...(images.length > 0 && { attachments: images }),
    },
  };
}
