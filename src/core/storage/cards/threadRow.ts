/*
 * Turns a line under a card into the columns of its row and a saved row back into a message.
 * Optional parts go into two JSON columns on the way in and are checked against schemas on the way
 * out. `CardStore.appendMessage` runs both in a row, so its caller gets the line as it was saved.
 */
import type { SQLInputValue } from 'node:sqlite';
import {
  CARD_VOICES,
  type CardMessage,
  type CardRevisionLinks,
  cardMessageSchema,
  cardRevisionLinksSchema,
} from '../../../shared/cards/thread.ts';
import { jsonColumn, numberColumn, type Row, textColumn } from '../columns.ts';
import { readFields } from '../tasks/savedFields.ts';

/** A line to be written under a card. */
export interface NewCardMessage extends Omit<CardMessage, 'id' | 'at' | 'revision'> {
  /**
   * Left out, the line takes the time handed to `messageColumns`.
   */
  readonly at?: number | undefined;
  /** The typed words alone, where pasted files are folded into `text`. */
  readonly captainText?: string | undefined;
  readonly revision?: CardRevisionLinks | undefined;
}

/** The changes that a host line points at. */

const detailsSchema = cardMessageSchema.pick({
  notes: true,
  settings: true,
  contributor: true,
  answersMessage: true,
  clarification: true,
  through: true,
});

/**
 * The typed words are written here, but `readMessageRow` doesn't give them back;
 * `CardStore.captainInput` reads them. Details that are undefined drop out of the JSON, so a line
 * without any saves `{}`.
 */
export function messageColumns(line: NewCardMessage, now: number): Record<string, SQLInputValue> {
  const { notes, settings, contributor, answersMessage, clarification, through } = line;
  return {
    card_id: line.cardId,
    who: line.who,
    text: line.text,
    at: line.at ?? now,
    captain_text: line.captainText ?? null,
    revision_json: line.revision === undefined ? null : JSON.stringify(line.revision),
    details_json: JSON.stringify({ notes, settings, contributor, answersMessage, clarification, through }),
  };
}

/**
 * A saved voice that isn't in `CARD_VOICES` reads as "host".
 */
export function readMessageRow(row: Row): CardMessage {
  const revision = jsonColumn(row, 'revision_json', cardRevisionLinksSchema);
  return {
    id: numberColumn(row, 'id'),
    cardId: textColumn(row, 'card_id'),
    who: CARD_VOICES.find((voice) => voice === row.who) ?? 'host',
    text: textColumn(row, 'text'),
    at: numberColumn(row, 'at'),
    ...readFields(row, 'details_json', detailsSchema),
    ...(revision && { revision }),
  };
}
