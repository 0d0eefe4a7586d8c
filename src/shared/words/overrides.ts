import { joinedWords } from '../common/joinedWords.ts';
import type { HoldOverride } from '../records/holdOverride.ts';

/** What the captain's words can pass on a task, as people and models read it. */
const PHRASES: Readonly<Record<string, string>> = {
  checks: 'the checks',
  waits: 'the waits',
  'asks-first': 'asking before a merge',
  decisions: 'open decisions',
  story: 'the story',
};
const SCOPES = { task: 'for the rest of this task', version: 'for this version' } as const;

/** The holds that an override passes, without those that hold nothing any more. */
export function passedPhrases({ holds }: Pick<HoldOverride, 'holds'>): readonly string[] {
  return holds.flatMap((hold) => (Object.hasOwn(PHRASES, hold) ? (PHRASES[hold] ?? []) : []));
}

export function passesOf({ holds, until }: Pick<HoldOverride, 'holds' | 'until'>): string {
  return `${joinedWords(passedPhrases({ holds }))} ${SCOPES[until]}`;
}

type StandingWords = Pick<HoldOverride, 'words' | 'holds' | 'until'>;

/** What a crewmate hears of the captain's word that passes holds on its task. */
export function standingOverrideWords(override: StandingWords): string {
  if (passedPhrases(override).length === 0) {
    return `The captain said "${override.words}". It passes nothing now: the holds that it named are retired.`;
  }
  return `The captain's own words pass ${passesOf(override)}: "${override.words}"`;
}

export function overrideTakenBackWords(override: StandingWords): string {
  return `The captain took back the word that passed ${joinedWords(passedPhrases(override))}. They hold again.`;
}

/** The direction that it rested on says something else now. */
export function overrideEndedWords(override: StandingWords): string {
  return `The direction changed on which the captain's word rested that passed ${joinedWords(passedPhrases(override))}. They hold again.`;
}

export function allowanceTakenBackWords({
  words,
  covers,
}: {
  readonly words: string;
  readonly covers: string;
}): string {
  return `The captain's yes "${words}" no longer stands. It covered ${covers}: ask again before you use that.`;
}
