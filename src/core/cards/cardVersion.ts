import type { z } from 'zod';
import { cardNavigationParts, type NavigationPart } from '../../shared/cardMarkup/navigationParts.ts';
import { type Card, cardSchema } from '../../shared/cards/card.ts';
import { sameValue } from '../../shared/common/sameValue.ts';

/** What the captain reads of a card. */
const READ = { title: true, titleSaid: true, body: true, actions: true, pictures: true } as const;

/** What goes with it: what else is drawn on the card, what its body may reach, and what a yes on it covers. */
const DRAWN = {
  width: true,
  attachment: true,
  reads: true,
  sql: true,
  risk: true,
  requiredActions: true,
  afterMerge: true,
  presentationRevision: true,
  headSha: true,
  sinceSeen: true,
  allows: true,
  validationDecision: true,
} as const;

/** A version of a card as it is offered to the captain: everything of it that its author can change on the stage. */
export const cardVersionSchema = cardSchema.pick({ ...READ, ...DRAWN }).strip();
export type CardVersion = z.infer<typeof cardVersionSchema>;
const besideVersionSchema = cardSchema.omit({ ...READ, ...DRAWN }).strip();
export type ReadVersion = Pick<Card, keyof typeof READ>;

export function versionOf(card: Card): CardVersion {
  return cardVersionSchema.parse(card);
}

/** The card with another version of it in place of its own. */
export function withVersion(card: Card, version: CardVersion): Card {
  return { ...besideVersionSchema.parse(card), ...version };
}

/** The parts of two versions' bodies, so that those which show the same have the same key. */
export function partsOfBoth(
  one: ReadVersion,
  other: ReadVersion,
): readonly [one: readonly NavigationPart[], other: readonly NavigationPart[]] {
  const pictures = [...(one.pictures ?? []), ...(other.pictures ?? [])];
  // A copy from before digests were kept can be told from no other.
  const told = pictures.every(({ sha256 }) => sha256 !== undefined) ? pictures : [];
  return [cardNavigationParts(one.body, told), cardNavigationParts(other.body, told)];
}

/** Whether the captain would see the same, however the copies of pictures and the scripts of figures are named. */
export function looksSame(one: CardVersion, other: CardVersion): boolean {
  if (sameValue(one, other)) return true;
  const drawn = ({ title: _t, body: _b, pictures: _p, ...rest }: CardVersion) => rest;
  if (one.title !== other.title || !sameValue(drawn(one), drawn(other))) return false;
  const [before, after] = partsOfBoth(one, other).map((parts) => parts.map(({ key }) => key));
  return sameValue(before, after);
}
