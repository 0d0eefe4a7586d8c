import { redactSecretWords } from '../../common/secretWords.ts';

/** Something that the app knows of the captain, and what it is, such as "sign-in". */
export interface HeldFact {
  readonly kind: string;
  readonly value: string;
}

/** Shorter names are words that a report needs. */
const LEAST_CHARACTERS = 4;

export interface MaskedText {
  readonly text: string;
  /** The kinds of what was taken out. */
  readonly masked: readonly string[];
}

/** The text as strangers may read it: without keys, and with a mark wherever it named something of the captain's. */
export function withoutHeldFacts(text: string, held: readonly HeldFact[]): MaskedText {
  const masked = new Set<string>();
  let shown = redactSecretWords(text);
  const known = held
    .filter(({ value }) => value.trim().length >= LEAST_CHARACTERS)
    .toSorted((one, other) => other.value.length - one.value.length);
  for (const { kind, value } of known) {
    const named = new RegExp(`(?<![\\p{L}\\p{N}_])${RegExp.escape(value.trim())}(?![\\p{L}\\p{N}_])`, 'giu');
    shown = shown.replace(named, () => {
      masked.add(kind);
      return `[${kind}]`;
    });
  }
  return { text: shown, masked: [...masked] };
}
