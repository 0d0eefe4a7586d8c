/*
 * Turns a change's validation record into what can be said of one version: whether its proof is
 * accepted, whose move it is if not, and a row for each scenario. liveValidationSummary builds on
 * the answer of acceptedValidation, which decides its label and whether results of an earlier run
 * may count. Both take the last run in the record as the current one, so they rely on runs staying
 * in the order they were added. Nothing here changes the record.
 */
import type {
  LiveValidation,
  ValidationRunRecord,
  ValidationScenario,
} from '../../../shared/records/liveValidation.ts';
import {
  LIVE_VALIDATION_WORDS,
  type LiveValidationSummary,
  type ValidationAcceptance,
} from '../../../shared/words/liveValidation.ts';

type Recorded = LiveValidation | null | undefined;

export interface AcceptedValidation extends ValidationAcceptance {
  readonly label: string;
  /** Whose move it is while it isn't accepted. */
  readonly by?: 'crewmate' | 'reviewer';
}

export interface ValidationRow extends Pick<ValidationScenario, 'id' | 'drives' | 'adverse'> {
  readonly result: string;
  /** Of the newest run that drove it, at whatever version. */
  readonly evidence: ValidationRunRecord['evidence'];
}

export interface ValidationSummary extends LiveValidationSummary {
  readonly rows: readonly ValidationRow[];
}

/** Whether an independent review accepted the proof for this version, which may be one that was driven earlier. */
export function acceptedValidation(state: Recorded, head: string): AcceptedValidation {
  const { awaiting, unreviewed, noSurface, demonstrated } = LIVE_VALIDATION_WORDS;
  const run = state?.runs.at(-1);
  if (!state || !isProven(state, run)) return { ready: false, label: awaiting, by: 'crewmate' };
  // This picks the label and doesn't decide acceptance. With the last run at v1 and a head of v2
  // the label is awaiting, yet a passing review of v2 can still make it ready.
  const isDriven = !hasNoSurface(state, run) && run?.head === head;
  const label = isDriven ? unreviewed : awaiting;
  const review = currentReview(state, head);
  if (review === undefined) return { ready: false, label, by: 'reviewer' };
  if (review.verdict !== 'pass' || review.coverage === 'missing')
    return { ready: false, label, by: 'crewmate' };
  return { ready: true, label: hasNoSurface(state, run) ? noSurface : demonstrated };
}

/** How each scenario of the change did at a version, and where its evidence is. */
export function liveValidationSummary(state: Recorded, head: string): ValidationSummary {
  const accepted = acceptedValidation(state, head);
  const { runs = [], plans = [], scenarios = [] } = state ?? {};
  const run = runs.at(-1);
  // An accepted version shows the last run's results even if that run was at another head, since
  // the review took them as proof.
  const isShown = accepted.ready || run?.head === head;
  const observed = new Map(run?.observations.map((observation) => [observation.scenario, observation]));
  const isDriven = (id: string) => isShown && observed.get(id)?.result !== undefined;
  return {
    label: accepted.label,
    reason: run?.reason || (plans.at(-1)?.reason ?? ''),
    live: scenarios.filter(({ id }) => isDriven(id)).length,
    total: scenarios.length,
    rows: scenarios.map(({ id, drives, adverse }) => ({
      id,
      drives,
      ...(adverse !== undefined && { adverse }),
      result: resultWords(observed.get(id), isShown, accepted.ready),
      evidence: evidenceOf(runs, id),
    })),
  };
}

/** The newest review of the version, unless something came after it that it didn't read. */
function currentReview({ reviews, runs, scenarioRevision }: LiveValidation, head: string) {
  const review = reviews.findLast((one) => one.head === head);
  // A review's revision is the number of runs it was given, so one with revision 1 lapses once a
  // second run is recorded.
  if (review === undefined || review.revision < runs.length) return undefined;
  return (review.scenarioRevision ?? scenarioRevision) < scenarioRevision ? undefined : review;
}

/** Whether the current plan has run, or there is nothing to run. */
function isProven(state: LiveValidation, run: ValidationRunRecord | undefined): boolean {
  if (state.plans.length === 0) return false;
  if (state.scenarios.length === 0) return true;
  // Raising the plan from revision 1 to 2 leaves a run of plan 1 behind, and the change has to be
  // driven again.
  return run?.scenarioRevision === state.scenarioRevision && run.verdict !== 'failed';
}

function hasNoSurface({ scenarios }: LiveValidation, run: ValidationRunRecord | undefined): boolean {
  return scenarios.length === 0 || run?.verdict === 'no-surface';
}

function resultWords(
  observation: ValidationRunRecord['observations'][number] | undefined,
  isShown: boolean,
  isAccepted: boolean,
): string {
  const { awaiting, earlier, notDriven, failed, passed, unreviewed } = LIVE_VALIDATION_WORDS;
  if (observation === undefined) return awaiting;
  // Tested before the result, so a failure at an earlier version reads as earlier and not as a
  // failure of this one.
  if (!isShown) return earlier;
  if (observation.result === undefined) return notDriven;
  if (observation.result === 'failed') return failed;
  return isAccepted ? passed : unreviewed;
}

function evidenceOf(runs: readonly ValidationRunRecord[], id: string): ValidationRunRecord['evidence'] {
  const run = runs.findLast(({ observations }) => observations.some(({ scenario }) => scenario === id));
  // Evidence that names no scenario takes this id by default, so it shows for each scenario that
  // the run observed.
  return run?.evidence.filter(({ scenario = id }) => scenario === id) ?? [];
}
