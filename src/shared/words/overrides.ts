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
