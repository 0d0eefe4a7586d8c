import type { SQLInputValue } from 'node:sqlite';
import { CARD_AUTHORS, type Card } from '../../../shared/cards/card.ts';
import { cardEmitter } from '../../../shared/cards/ids.ts';
import { readSavedCard } from '../../../shared/cards/savedCard.ts';
import { optionalText, type Row, textColumn } from '../columns.ts';

/** The fields of a card with a column of their own. Every other field lies in `details_json`. */
const VALUE_COLUMNS = {
  id: 'id',
  taskId: 'task_id',
  author: 'author',
  priority: 'priority',
  title: 'title',
  meta: 'meta',
  body: 'body',
  status: 'status',
  createdAt: 'created_at',
  lifecycleId: 'lifecycle_id',
  offerId: 'offer_id',
  awaiting: 'awaiting',
  answeredBy: 'answered_by',
  reviewTaskId: 'review_task_id',
} as const satisfies Partial<Record<keyof Card, string>>;

const JSON_COLUMNS = {
  actions: 'actions_json',
  attachment: 'attachment_json',
  risk: 'risk_json',
  reads: 'reads_json',
  sql: 'sql_json',
} as const satisfies Partial<Record<keyof Card, string>>;

const COLUMNS = [...Object.values(VALUE_COLUMNS), ...Object.values(JSON_COLUMNS), 'details_json'];

/** Writes a card's row whole; whether it left the stack is no field of a card and stays. */
export const UPSERT_CARD = `INSERT INTO cards (${COLUMNS.join(', ')})
  VALUES (${COLUMNS.map((column) => `:${column}`).join(', ')})
  ON CONFLICT (id) DO UPDATE SET ${COLUMNS.map((column) => `${column} = excluded.${column}`).join(', ')}`;

export function cardColumns(card: Card): Record<string, SQLInputValue> {
  const row: Record<string, SQLInputValue> = {};
  const details: Partial<Card> = { ...card };
  for (const field of fieldsOf(VALUE_COLUMNS)) {
    row[VALUE_COLUMNS[field]] = card[field] ?? null;
    delete details[field];
  }
  for (const field of fieldsOf(JSON_COLUMNS)) {
    row[JSON_COLUMNS[field]] = card[field] === undefined ? null : JSON.stringify(card[field]);
    delete details[field];
  }
  row.details_json = JSON.stringify(details);
  return row;
}

/** The card that a row holds; what can't be read of it is left off, and the card is there with the rest. */
export function readCardRow(row: Row): Card | undefined {
  const saved: Partial<Record<keyof Card, unknown>> = {};
  const details = savedJson(row, 'details_json');
  if (typeof details === 'object') Object.assign(saved, details);
  for (const field of fieldsOf(VALUE_COLUMNS)) saved[field] = row[VALUE_COLUMNS[field]];
  for (const field of fieldsOf(JSON_COLUMNS)) saved[field] = savedJson(row, JSON_COLUMNS[field]);
  if (!Array.isArray(saved.actions)) saved.actions = [];
  if (saved.status !== 'streaming') saved.status = 'ready';
  saved.author =
    CARD_AUTHORS.find((author) => author === row.author) ??
    cardEmitter(textColumn(row, 'id'), optionalText(row, 'task_id'));
  return readSavedCard(saved);
}

function savedJson(row: Row, column: string): unknown {
  const text = row[column];
  if (typeof text !== 'string') return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function fieldsOf<Field extends string>(columns: Readonly<Record<Field, string>>): readonly Field[];
function fieldsOf(columns: object): readonly string[] {
  return Object.keys(columns);
}
