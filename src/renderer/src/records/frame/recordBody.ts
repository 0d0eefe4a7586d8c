import type { RecordFact } from '../../../../shared/taskWords/recordFacts.ts';

/** Where the document finds what it draws first, and draws it. */
export const RECORD_BODY_ID = 'record-body';
export const RECORD_ROOT_ID = 'record-root';

/** What the frame of a task's record draws. The window has worded it all: the frame knows no language and no clock. */
export interface RecordBody {
  readonly view: 'info' | 'cards' | 'activity';
  readonly facts: readonly BodyFact[];
  readonly result: { readonly label: string; readonly text: string; readonly isOpen: boolean } | null;
  /** The newest first. */
  readonly lines: readonly BodyLine[];
  /** How many of them show at first, and the words that bring the others. */
  readonly first: number;
  readonly earlier: string;
  readonly noLines: string;
  readonly cards: readonly BodyCard[];
  readonly noCards: string;
}

export interface BodyFact {
  readonly key: RecordFact;
  readonly label: string;
  readonly value: string;
}

export interface BodyLine {
  readonly key: string;
  readonly age: string;
  readonly text: string;
  /** The words that name a change, and its page. */
  readonly change?: { readonly url: string; readonly from: number; readonly to: number } | undefined;
  /** Names the other task that wrote the line. */
  readonly from?: string | undefined;
  /** What opens under the line: a whole report, and the minor lines that led to it. */
  readonly whole?: string | undefined;
  readonly folded: readonly BodyLine[];
}

export interface BodyCard {
  readonly key: string;
  readonly title: string;
  readonly state: string;
  readonly isOpen: boolean;
  readonly age: string;
}
