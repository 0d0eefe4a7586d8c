import { type Said, saidLine, wordedLine } from '../i18n/said.ts';
import type { CardAction } from './actions.ts';
import type { Card } from './card.ts';

/** Words on a card: the app's own as a fact, or anybody's as they were written. */
export type CardWords = Said | string;

/**
 * A card's title as it is kept: with its fact beside the English, which models read, so that people read it in the
 * language of the moment.
 */
export function keptTitle(words: CardWords): Pick<Card, 'title' | 'titleSaid'> {
  if (typeof words === 'string') return { title: words };
  const { text: title, said: titleSaid } = saidLine(words);
  return { title, titleSaid };
}

/** The same for a button's label. */
export function keptLabel(words: CardWords): Pick<CardAction, 'label' | 'labelSaid'> {
  if (typeof words === 'string') return { label: words };
  const { text: label, said: labelSaid } = saidLine(words);
  return { label, labelSaid };
}

/** A card's title as a person reads it now. */
export function titleOf({ title, titleSaid }: Pick<Card, 'title' | 'titleSaid'>): string {
  return wordedLine({ text: title, said: titleSaid });
}

/** A button's label as a person reads it now. */
export function labelOf({ label, labelSaid }: Pick<CardAction, 'label' | 'labelSaid'>): string {
  return wordedLine({ text: label, said: labelSaid });
}
