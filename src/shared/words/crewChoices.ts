/*
 * Maps a reasoning level or a speed to a message function and calls it on request. The satisfies
 * clauses make a level or speed without words a compile error.
 */
import {
  crewReasoningAuto,
  crewReasoningHigh,
  crewReasoningLow,
  crewReasoningMax,
  crewReasoningMedium,
  crewReasoningOff,
  crewSpeedFast,
  crewSpeedStandard,
} from '../i18n/messages.ts';
import type { CrewSpeed, ReasoningLevel } from '../records/crewChoices.ts';

const REASONING_WORDS = {
  off: crewReasoningOff,
  low: crewReasoningLow,
  medium: crewReasoningMedium,
  high: crewReasoningHigh,
  xhigh: crewReasoningMax,
} as const satisfies Readonly<Record<ReasoningLevel, () => string>>;

const SPEED_NAMES = {
  standard: crewSpeedStandard,
  fast: crewSpeedFast,
} as const satisfies Readonly<Record<CrewSpeed, () => string>>;

/** Null follows the level of the work. */
export function reasoningWord(level: ReasoningLevel | null): string {
  // Null has no entry in the table, so it is answered before the lookup; 'xhigh' takes the words
  // of crewReasoningMax.
  return level === null ? crewReasoningAuto() : REASONING_WORDS[level]();
}

export function speedWord(speed: CrewSpeed): string {
  return SPEED_NAMES[speed]();
}
