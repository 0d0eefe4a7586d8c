import { escapeCardText } from '../../../shared/cards/text.ts';
import { type Said, type SaidPart, saidMark } from '../../../shared/i18n/said.ts';

/** Sentences as one paragraph of a card's body. */
export function cardParagraph(...sentences: readonly (Said | SaidPart)[]): string {
  return `<p>${sentences.map(marked).join(' ')}</p>`;
}

function marked(sentence: Said | SaidPart): string {
  if ('m' in sentence) return saidMark(sentence);
  return sentence.said ? saidMark(sentence.said) : escapeCardText(sentence.text);
}
