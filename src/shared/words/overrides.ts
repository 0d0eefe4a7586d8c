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

type Holds = HoldOverride['holds'];
type Direction = NonNullable<HoldOverride['direction']>;

/** The holds that an override passes, without those that hold nothing any more. */
export function passedPhrases(holds: Holds): readonly string[] {
  return holds.flatMap((hold) => (Object.hasOwn(PHRASES, hold) ? (PHRASES[hold] ?? []) : []));
}

export function passesOf({ holds, until }: Pick<HoldOverride, 'holds' | 'until'>): string {
  return `${joinedWords(passedPhrases(holds))} ${SCOPES[until]}`;
}

/** What a crewmate hears of the captain's word that passes holds on its task. */
export function standingOverrideWords(override: Pick<HoldOverride, 'words' | 'holds' | 'until'>): string {
  const { words, holds } = override;
  if (passedPhrases(holds).length === 0) {
    return `The captain said "${words}". It passes nothing now: count holds are retired, like those on reviews and on live proof.`;
  }
  return `The captain's own words pass ${passesOf(override)}: "${words}"`;
}

/** Follows them where they rest on a direction. */
export function directionOverrideWords({ id }: Direction): string {
  return `They rest on the project's direction d:${id}, and end when it changes.`;
}

export function overrideTakenBackWords(holds: Holds): string {
  return `The captain took back the word that passed ${holdsAgain(holds)}`;
}

/** The direction says something else now. */
export function directionOverrideEndedWords(holds: Holds, { id }: Direction): string {
  return `The project's direction d:${id} changed, so the captain's word no longer stands that passed ${holdsAgain(holds)}`;
}

function holdsAgain(holds: Holds): string {
  const phrases = passedPhrases(holds);
  return phrases.length === 0 ? 'only retired holds.' : `${joinedWords(phrases)}. They hold again.`;
}
