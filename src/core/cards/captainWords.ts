import type { Card } from '../../shared/cards/card.ts';

export const CAPTAIN_WORDS_KINDS = ['composer', 'card-reply', 'card-choice', 'crewmate-tab'] as const;

/** Words that the captain typed themselves: no label that they picked, and no file that they pasted. */
export interface CaptainWords {
  /** Names their message. */
  readonly source: string;
  readonly kind: (typeof CAPTAIN_WORDS_KINDS)[number];
  readonly words: string;
  /** The message to the steerwright that they are. */
  readonly askId?: string;
  /** The card that they were written on. */
  readonly card?: Pick<Card, 'id' | 'title' | 'body'> | undefined;
  /** The task that they are about, as far as that is known. */
  readonly taskId?: string | undefined;
}

/** Hears of them within the write that keeps their message. */
export type HearsCaptain = (said: CaptainWords) => void;
