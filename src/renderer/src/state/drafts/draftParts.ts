import type { CardAnswer } from '../../../../shared/cards/answers.ts';
import type { CardNote } from '../../../../shared/cards/notes.ts';
import { canonicalJson } from '../../../../shared/common/canonicalJson.ts';

/** What a window, or the home, holds of a card that isn't answered yet. */
export interface DraftParts {
  readonly answers: readonly CardAnswer[];
  readonly words: string;
  readonly notes: readonly CardNote[];
}

/** A part that changes by itself: the words, the notes, or the answer to one question. */
export type DraftPart = 'words' | 'notes' | `answer:${string}`;

/** What a part holds, as numbers that can be kept and compared in its place. */
export interface PartMark {
  /** 0 for nothing, and for an answer that is what the card recommends: whatever it recommends then stands. */
  readonly mark: number;
  /** Tells an answer by its values alone. */
  readonly values: number;
}

export type PartMarks = ReadonlyMap<DraftPart, PartMark>;

export function marksOf({ answers, words, notes }: DraftParts): PartMarks {
  return new Map<DraftPart, PartMark>([
    ['words', plainMark(words)],
    ['notes', plainMark(notes.length > 0 ? canonicalJson(notes) : '')],
    ...answers.map(({ name, values, changed }) => {
      const number = numberFor(JSON.stringify(values));
      return [`answer:${name}`, { mark: changed ? number : 0, values: number }] as const;
    }),
  ]);
}

export function isAnswerPart(part: string): part is Extract<DraftPart, `answer:${string}`> {
  return part.startsWith('answer:');
}

/**
 * Whether a part is still what a mark was taken of. An answer is so by its values alone, since each version of a card says
 * for itself what it recommends: else windows that draw different versions would correct each other for ever.
 */
export function isAsMarked({ mark, values }: PartMark, taken = 0): boolean {
  return mark === taken || values === taken;
}

/** The named parts, as a change carries them. */
export function changeOf(
  { answers, words, notes }: DraftParts,
  parts: { readonly has: (part: DraftPart) => boolean },
): { answers?: CardAnswer[]; words?: string; notes?: CardNote[] } {
  const picked = answers.filter(({ name }) => parts.has(`answer:${name}`));
  return {
    ...(picked.length > 0 && { answers: picked }),
    ...(parts.has('words') && { words }),
    ...(parts.has('notes') && { notes: [...notes] }),
  };
}

function plainMark(text: string): PartMark {
  const number = text === '' ? 0 : numberFor(text);
  return { mark: number, values: number };
}

/** A number from 1 on that another text has only by rare chance (FNV-1a). */
function numberFor(text: string): number {
  let number = 0x811c9dc5;
  for (let place = 0; place < text.length; place += 1) {
    number = Math.imul(number ^ text.charCodeAt(place), 0x01000193);
  }
  return number >>> 0 || 1;
}
