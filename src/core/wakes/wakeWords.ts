/*
 * Joins the families of wake kinds into one table and derives the types of kinds and facts from
 * it, so a kind added to a family reaches them by itself. A key that two families share would
 * silently take the later spread's entry. At run time factsOf uses the same table to turn a saved
 * row's loose facts into those of one kind.
 */
import type { z } from 'zod';
import { ANSWER_WORDS } from './answers.ts';
import { BATCH_WAKE_WORDS } from './batches.ts';
import { BROWSER_WORDS } from './browsers.ts';
import { CAPTAIN_WORDS } from './captain.ts';
import { CHECK_WORDS } from './checks.ts';
import { COMPUTER_WORDS } from './computers.ts';
import { CORRECTION_REVIEW_WORDS } from './corrections.ts';
import { COST_WORDS } from './costs.ts';
import { CREWMATE_WORDS } from './crewmate.ts';
import { DEPENDENCY_WORDS } from './dependencies.ts';
import { FREEZE_WORDS } from './freezes.ts';
import { IDLE_WORDS } from './idle.ts';
import { JOB_WORDS } from './jobs.ts';
import type { KindWords } from './kindWords.ts';
import { NEXT_MOVE_WORDS } from './nextMove.ts';
import { OUTAGE_WORDS } from './outages.ts';
import { PANEL_WORDS } from './panels.ts';
import { PROGRAM_WORDS } from './programs.ts';
import { PROJECT_WORDS } from './projects.ts';
import { QUESTION_WORDS } from './questions.ts';
import { REPORT_WORDS } from './reports.ts';
import { RETIRED_WORDS } from './retired.ts';
import { SCHEDULED_WORDS } from './scheduled.ts';
import { SEAT_WORDS } from './seat.ts';
import { SECRET_WORDS } from './secrets.ts';
import { SETTLING_WORDS } from './settling.ts';
import { START_WORDS } from './starts.ts';
import { TURN_WORDS } from './turns.ts';
import { UPDATE_WORDS } from './updates.ts';
import type { SavedFacts } from './wake.ts';

/** Every kind, by the name that saved rows know it under. Each family adds one line. */
const families = {
  ...ANSWER_WORDS,
  ...BATCH_WAKE_WORDS,
  ...BROWSER_WORDS,
  ...CAPTAIN_WORDS,
  ...CHECK_WORDS,
  ...COMPUTER_WORDS,
  ...CORRECTION_REVIEW_WORDS,
  ...COST_WORDS,
  ...CREWMATE_WORDS,
  ...DEPENDENCY_WORDS,
  ...FREEZE_WORDS,
  ...IDLE_WORDS,
  ...JOB_WORDS,
  ...OUTAGE_WORDS,
  ...NEXT_MOVE_WORDS,
  ...PANEL_WORDS,
  ...PROGRAM_WORDS,
  ...PROJECT_WORDS,
  ...QUESTION_WORDS,
  ...REPORT_WORDS,
  ...SCHEDULED_WORDS,
  ...SEAT_WORDS,
  ...SECRET_WORDS,
  ...SETTLING_WORDS,
  ...START_WORDS,
  ...TURN_WORDS,
  ...UPDATE_WORDS,
  ...RETIRED_WORDS,
};

type FactsByKind = { [Kind in keyof typeof families]: z.infer<(typeof families)[Kind]['facts']> };
export type WakeKind = keyof FactsByKind;
/**
 * Indexing the mapped type by its own keys gives a union told apart by kind: once kind is
 * 'dead-wait', the compiler knows task and on.
 */
export type WakeFacts = { [Kind in WakeKind]: { readonly kind: Kind } & FactsByKind[Kind] }[WakeKind];

/**
 * The mapped annotation lets a lookup by a generic Kind, as in factsOf, keep the schema paired
 * with that kind's facts.
 */
export const WAKE_WORDS: { readonly [Kind in WakeKind]: KindWords<FactsByKind[Kind]> } = families;

/** The facts of a row's wake when it is of this kind, for owners that act on more than its words. */
export function factsOf<Kind extends WakeKind>(
  { facts }: { readonly facts?: SavedFacts | undefined },
  kind: Kind,
): FactsByKind[Kind] | undefined {
  // The kind is compared before the parse, so a row is never read through another kind's schema.
  // safeParse does not throw: facts saved without a needed field give undefined, just as a row
  // without facts does.
  return facts?.kind === kind ? WAKE_WORDS[kind].facts.safeParse(facts).data : undefined;
}
