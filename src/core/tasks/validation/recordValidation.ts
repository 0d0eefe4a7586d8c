/*
 * Adds one write to a change's validation record. recordValidation keeps reviewers to reviews,
 * brings the permissions in line with the current plan and hands over to the function for that
 * kind of input, which returns a new record or throws. The writes build on one another: a run
 * needs a plan, a gap request needs a run that couldn't drive its scenario, a decision needs a
 * waiting request, and a review needs the assignment from the context. scenarioRevision goes up
 * with a plan, stateRevision with any write.
 */
import { givenFields } from '../../../shared/common/givenFields.ts';
import type { LiveValidation, ValidationPermission } from '../../../shared/records/liveValidation.ts';
import type { CaptainAllowance } from '../../../shared/records/taskDelivery.ts';
import {
  approvalsForRun,
  isEffect,
  isStillGiven,
  permissionsUnderPlan,
  plannedChecks,
  sameCheck,
  standingAllowance,
} from './checkApprovals.ts';
import type { ValidationInput, ValidationInputOf } from './validationInput.ts';

/** The version and the record that a reviewer was given to judge. */
export interface AssignedValidation {
  readonly head: string;
  /** How many runs there were. */
  readonly revision: number;
  /**
   * The plan that the reviewer read. It is stored with the review, which stops counting once the
   * record has a higher one.
   */
  readonly scenarioRevision: number;
  /** The task that reviews. */
  readonly from?: string | undefined;
}

export interface ValidationContext {
  /** The version that the change has now. */
  readonly head: string;
  /** Absent for the crewmate that builds the change. */
  readonly reviewer?: AssignedValidation | undefined;
  /** The offer that the card shows which a decision names. */
  readonly offer?: string | undefined;
  /** The one that it shows next, where that asks. */
  readonly awaited?: NonNullable<ValidationPermission['decision']>['awaited'];
  /** The captain's standing yeses. */
  readonly allowances?: readonly CaptainAllowance[] | undefined;
  readonly now: number;
}

/**
 * The first write of a change starts from this shared object, so writers have to copy what they
 * extend. A push into one of its arrays would show up in other changes' records.
 */
const EMPTY: LiveValidation = {
  scenarioRevision: 0,
  scenarios: [],
  plans: [],
  runs: [],
  reviews: [],
  permissions: [],
  stateRevision: 0,
};

/** The record with one more write. Throws where the write may not be made; the record is as it was then. */
export function recordValidation(
  record: LiveValidation | null | undefined,
  input: ValidationInput,
  context: ValidationContext,
): LiveValidation {
  if (context.reviewer && input.kind !== 'review') {
    throw new Error(`A reviewer never records a ${input.kind}: that is the builder's.`);
  }
  const before = record ?? EMPTY;
  // Stored states can lag behind the plan, and the writes below look for approvals here. Without
  // this step, an approval stored as expired would stay so although its check is planned again in
  // the same words.
  const state = { ...before, permissions: [...permissionsUnderPlan(before)] };
  const written = write(state, input, context);
  return { ...written, stateRevision: before.stateRevision + 1 };
}

function write(state: LiveValidation, input: ValidationInput, context: ValidationContext): LiveValidation {
  switch (input.kind) {
    case 'plan':
      return withPlan(state, input, context);
    case 'run':
      return withRun(state, input, context);
    case 'request':
      return withRequest(state, input, context);
    case 'decision':
      return withDecision(state, input, context);
    case 'review':
      return withReview(state, input, context);
  }
}

function withPlan(
  state: LiveValidation,
  { previousRevision, reason, scenarios, checks }: ValidationInputOf<'plan'>,
  { now }: ValidationContext,
): LiveValidation {
  // The writer names the revision it read. Of two plans written against revision 1, the first
  // makes it 2 and the second is refused instead of replacing a plan its writer never saw.
  if (previousRevision !== state.scenarioRevision) {
    throw new Error(
      `Plan refused: the current plan is revision ${state.scenarioRevision}, not ${previousRevision}. Read it, and replace that one.`,
    );
  }
  refuseTwice('scenario', scenarios);
  refuseTwice('check', checks ?? []);
  const revision = state.scenarioRevision + 1;
  const plan = { revision, reason, scenarios, ...(checks && { checks }), at: now };
  const planned = { ...state, scenarioRevision: revision, scenarios, plans: [...state.plans, plan] };
  // Worked out again, because the states that came in belong to the old plan. A check reworded
  // here loses its approval in the same write.
  return { ...planned, permissions: [...permissionsUnderPlan(planned)] };
}

function withRun(
  state: LiveValidation,
  { kind: _, ...run }: ValidationInputOf<'run'>,
  { head, allowances = [], now }: ValidationContext,
): LiveValidation {
  const refuse = (why: string): never => {
    throw new Error(`Run refused: ${why}.`);
  };
  const { id, scenarioRevision, completion, verdict, reason = '', observations, evidence } = run;
  if (state.plans.length === 0) refuse('there is no plan yet that it could run');
  if (scenarioRevision !== state.scenarioRevision) {
    refuse(`it ran plan ${scenarioRevision}, and the current one is ${state.scenarioRevision}`);
  }
  if (run.head !== head) refuse(`it ran at ${run.head}, and your change is at ${head}`);
  if (state.runs.some((earlier) => earlier.id === id)) refuse(`a run ${id} is recorded already`);
  const isComplete = completion === 'complete';
  // Settled before scenarios and approvals are looked at, so a run that drove nothing needs no yes
  // and need not mention the planned scenarios.
  if (verdict === 'no-surface') {
    if (reason.trim() === '') refuse('say why nothing of the change runs');
    if (observations.length + evidence.length > 0) {
      refuse('a change without a running surface has neither observations nor evidence');
    }
    return { ...state, runs: [...state.runs, { ...run, checkApprovals: [], at: now }] };
  }
  const known = new Set(state.scenarios.map((scenario) => scenario.id));
  const stranger = observations.find(({ scenario }) => !known.has(scenario));
  if (stranger) refuse(`plan ${scenarioRevision} has no scenario ${stranger.scenario}`);
  // An observation without a result is enough, so a complete run may say that a scenario couldn't
  // be driven but can't leave it out. With a and b planned and a alone observed, unseen is b.
  const unseen = state.scenarios.find(
    (planned) => !observations.some(({ scenario }) => scenario === planned.id),
  );
  if (isComplete && unseen) refuse(`it is complete, and says nothing of scenario ${unseen.id}`);
  // Throws where a yes that the run needs no longer holds, so that run isn't recorded. The ids it
  // gives stay with the run.
  const checkApprovals = [...approvalsForRun(state, allowances, isComplete)];
  return { ...state, runs: [...state.runs, { ...run, checkApprovals, at: now }] };
}

function withRequest(
  state: LiveValidation,
  { request }: ValidationInputOf<'request'>,
  { allowances = [], now, head }: ValidationContext,
): LiveValidation {
  // Asking again under the same id replaces the request that still waits, and its decision with
  // it. Approved or expired ones of that id stay.
  const others = state.permissions.filter(
    (permission) => permission.request.id !== request.id || permission.state !== 'requested',
  );
  const asked = (permission: ValidationPermission) => ({ ...state, permissions: [...others, permission] });
  if (request.kind === 'gap') {
    const run = state.runs.at(-1);
    const seen = run?.observations.find(({ scenario }) => scenario === request.scenario);
    // The capability comes from the run and not from the request, so a gap can't claim what the
    // run didn't report. A scenario that the run doesn't mention leaves it undefined and is
    // refused.
    const { missingCapability, reason = request.reason } = seen ?? {};
    if (run?.head !== request.head || missingCapability === undefined) {
      throw new Error(
        `Request refused: the latest run doesn't say that scenario ${request.scenario} could not be driven at ${request.head}.`,
      );
    }
    return asked({ request: { ...request, missingCapability, reason }, state: 'requested' });
  }
  const { check, allowance: card } = request;
  const isPlanned = plannedChecks(state)?.some((planned) => sameCheck(planned, check)) ?? true;
  if (!isPlanned)
    throw new Error(`Request refused: the plan does not have check ${check.id} in these words.`);
  const answered = state.permissions.find(
    (permission) =>
      isEffect(permission) &&
      permission.state === 'approved' &&
      sameCheck(permission.request.check, check) &&
      isStillGiven(permission, allowances),
  );
  if (answered) {
    throw new Error(
      `Request refused: check ${check.id} is approved in these words. Run it without asking again.`,
    );
  }
  if (card === undefined) return asked({ request, state: 'requested' });
  const yes = standingAllowance(allowances, card);
  if (yes === undefined) {
    throw new Error(
      `Request refused: card ${card} is no yes of the captain's that stands. Name one of the Already allowed list, or ask on a card.`,
    );
  }
  // Keeps which revision of the yes this approval rests on, so a later run can tell when the
  // captain has changed it: a snapshot of revision 1 doesn't hold once the allowance is at 2.
  const allowanceSnapshot = givenFields({ at: yes.at, revision: yes.revision });
  return asked({ request, state: 'approved', allowanceSnapshot, at: now, head });
}

function withDecision(
  state: LiveValidation,
  { request: id, card, action }: ValidationInputOf<'decision'>,
  { offer, awaited }: ValidationContext,
): LiveValidation {
  const asked = state.permissions.findLast(
    ({ request, state: standing }) => request.id === id && standing === 'requested',
  );
  if (asked === undefined) throw new Error(`Decision refused: no request ${id} waits for the captain.`);
  const { request } = asked;
  // A click answers the gaps of a card together, so those of one head must share it. While gap-a
  // waits on card-1, gap-b can't go to card-2.
  const elsewhere = state.permissions.find(
    (other) =>
      request.kind === 'gap' &&
      other.request.kind === 'gap' &&
      other.state === 'requested' &&
      other.request.head === request.head &&
      other.decision !== undefined &&
      other.decision.card !== card,
  );
  if (elsewhere) {
    throw new Error(
      `Decision refused: the gaps of one version are asked on one card, and ${elsewhere.request.id} is on ${elsewhere.decision?.card}.`,
    );
  }
  // Notes which card, offer and action will count as the yes. The request stays requested until
  // decideValidation gets a click that matches all three.
  const decision = givenFields({ card, offer, awaited, action });
  const permissions = state.permissions.map((other) => (other === asked ? { ...other, decision } : other));
  return { ...state, permissions };
}

function withReview(
  state: LiveValidation,
  { verdict, coverage, omitted, findings, ...of }: ValidationInputOf<'review'>,
  { reviewer, now }: ValidationContext,
): LiveValidation {
  if (reviewer === undefined)
    throw new Error('Review refused: an independent reviewer judges the change, not its builder.');
  // A pair that is left out falls back to the assigned one. Runs added since the assignment don't
  // stop the review from being stored, but acceptedValidation then passes over it.
  const { head = reviewer.head, revision = reviewer.revision } = of;
  if (head !== reviewer.head || revision !== reviewer.revision) {
    throw new Error(
      `Review refused: the assigned pair is version ${reviewer.head} with validation revision ${reviewer.revision}, not ${head} with ${revision}.`,
    );
  }
  const { scenarioRevision, from } = reviewer;
  const judged = { verdict, coverage, omitted, findings };
  const review = givenFields({ head, revision, scenarioRevision, ...judged, from, at: now });
  return { ...state, reviews: [...state.reviews, review] };
}

function refuseTwice(what: string, items: readonly { readonly id: string }[]): void {
  const ids = items.map(({ id }) => id);
  // indexOf finds the first place of an id, so in a, b, a the last one sits at 2, gets 0 and is
  // reported.
  const twice = ids.find((id, at) => ids.indexOf(id) !== at);
  if (twice !== undefined) throw new Error(`Plan refused: it has two ${what}s "${twice}".`);
}
