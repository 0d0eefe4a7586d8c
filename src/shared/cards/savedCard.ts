import type { z } from 'zod';
import { cardActionSchema } from './actions.ts';
import { type Card, cardPictureSchema, cardSchema, riskDeclarationSchema } from './card.ts';

type CardField = keyof Card;
type SavedFields = Readonly<Partial<Record<CardField, unknown>>>;

const fields: Readonly<Record<CardField, z.ZodType>> = cardSchema.shape;

/**
 * A card as it was saved, by this build or another. What cannot be read is left off, and the card is still shown;
 * nothing only when a field that every card has is missing.
 */
export function readSavedCard(saved: SavedFields): Card | undefined {
  const readable: Partial<Record<CardField, unknown>> = {};
  for (const [name, schema] of Object.entries(fields)) {
    if (!isCardField(name)) continue;
    const parsed = schema.safeParse(savedValue(name, saved[name]));
    if (parsed.success && parsed.data !== undefined) readable[name] = parsed.data;
  }
  const card = cardSchema.safeParse(readable);
  return card.success ? card.data : undefined;
}

/** An empty column is an absent field, and one unreadable member does not take its whole list with it. */
function savedValue(name: CardField, value: unknown): unknown {
  if (value === null) return undefined;
  if (name === 'actions') return readableMembers(value, cardActionSchema);
  if (name === 'pictures') return readableMembers(value, cardPictureSchema);
  if (name === 'risk') return riskDeclarationSchema.safeParse(value).data;
  return value;
}

function readableMembers(value: unknown, schema: z.ZodType): unknown {
  return Array.isArray(value) ? value.filter((member) => schema.safeParse(member).success) : value;
}

function isCardField(name: string): name is CardField {
  return Object.hasOwn(fields, name);
}
