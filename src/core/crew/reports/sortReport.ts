import type { MovingWitnesses, ReportVerdict, Witnesses } from './witnesses.ts';

export interface ReportSort {
  readonly rule: ReportRule;
  readonly verdict: ReportVerdict;
  /** The steerwright is woken with the report. */
  readonly wake: boolean;
  readonly reason: string;
}

/** Saved with each sort: a name keeps its meaning. */
export type ReportRule = (typeof RULES)[number]['rule'] | 'stopped';

/** Whose move it is while a crewmate sits idle. "asked": the steerwright's, whom the crewmate asked. */
export type IdleTurn = 'captain' | 'asked' | 'moving' | 'crewmate';

/** Decides whether the steerwright hears a crewmate's report now, by the first rule that holds. */
export function sortReport(witnesses: Witnesses): ReportSort {
  for (const { rule, wake, reason } of RULES) {
    const why = reason(witnesses);
    if (why) return { rule, verdict: wake ? 'captain' : 'routine', wake, reason: why };
  }
  const reason = 'the crewmate has stopped, and nothing of its work moves.';
  return { rule: 'stopped', verdict: 'captain', wake: true, reason };
}

/** A saved answer keeps it the captain's turn, however long ago it was given and whether or not a card shows it. */
export function idleTurn({
  decisionCardOpen,
  answerReady,
  captainGateOwed,
  moving,
  idle,
}: Witnesses): IdleTurn {
  if (decisionCardOpen || answerReady || captainGateOwed) return 'captain';
  if (idle.askedSteerwright) return 'asked';
  return idle.reviewOpen || whatMoves(moving) ? 'moving' : 'crewmate';
}

interface Rule {
  readonly rule: string;
  readonly wake: boolean;
  /** Why the rule holds; nothing when it doesn't. */
  readonly reason: (witnesses: Witnesses) => string | false | undefined;
}

const RULES = [
  {
    rule: 'thread-unanswered',
    wake: false,
    reason: (of) =>
      of.threadAwaitingAuthor && "the captain's message under its card waits for the crewmate's answer.",
  },
  {
    rule: 'needs-steerwright',
    wake: true,
    reason: (of) => of.needsSteerwright && 'the report asks the steerwright to act.',
  },
  {
    rule: 'waited-on',
    wake: true,
    reason: (of) =>
      of.waitedOn && !(of.closingText && goesOnByItself(of.moving)) && 'other work waits on this task.',
  },
  {
    rule: 'review-reread',
    wake: true,
    reason: (of) => of.reviewReread && "an open review's findings wait for the steerwright to read them.",
  },
  {
    rule: 'proof-unread',
    wake: true,
    reason: ({ proofUnread: proof }) =>
      proof && `nobody has read the proof of run ${proof.run} at ${proof.head}.`,
  },
  {
    rule: 'careful-unreviewed',
    wake: true,
    reason: ({ carefulUnreviewed: work }) => work && `no review has judged the Careful work at ${work.head}.`,
  },
  {
    rule: 'captain-card',
    wake: false,
    reason: (of) =>
      (of.decisionCardOpen && 'a card asks the captain to decide.') ||
      (of.finishedCardUp && 'the card of the finished work is up for the captain.') ||
      (of.answerReady && 'an answer is saved for the captain.'),
  },
  {
    rule: 'filed-followups',
    wake: true,
    reason: (of) => of.filedFollowups && 'the report filed follow-up tasks.',
  },
  {
    rule: 'in-backlog',
    wake: false,
    reason: (of) => of.inBacklog && !of.finished && 'the task stands in the backlog, unfinished.',
  },
  {
    rule: 'waits-unstarted',
    wake: true,
    reason: (of) => of.waitsOnUnstarted && 'it waits on work that the steerwright must start.',
  },
  {
    rule: 'program-part',
    wake: false,
    reason: (of) => of.programPart && "it answers its program's call; the program goes on from there.",
  },
  { rule: 'still-moving', wake: false, reason: (of) => whatMoves(of.moving) },
] as const satisfies readonly Rule[];

const MOVING_REASONS: Readonly<Record<keyof MovingWitnesses, string>> = {
  jobsRunning: 'a background job of the task runs.',
  guidanceDue: 'the crewmate is about to read what was said to it.',
  checksWatched: "the checks of the task's change are watched.",
  accountHeld: "the crewmate's account is cut off; its turn continues when the account serves again.",
  outOfReach: "the crewmate's computer is out of reach; its turn continues when the computer is back.",
  deliverable: "the task's change is on its way to delivery.",
  pendingSettle: 'the task is about to be settled.',
  timedWait: "the crewmate's turn continues at a set time.",
  mergeInLine: 'its approved change waits in line to be merged.',
  waitsOnUnderway: "it waits on work underway; the crewmate's turn continues when that work closes.",
};

const MOVING = Object.keys(MOVING_REASONS) as readonly (keyof MovingWitnesses)[];

function whatMoves(moving: MovingWitnesses): string | undefined {
  const witness = MOVING.find((name) => moving[name]);
  return witness && MOVING_REASONS[witness];
}

/** Not so for a crewmate that is cut off: whoever waits on its task must hear of it. */
function goesOnByItself(moving: MovingWitnesses): boolean {
  return whatMoves({ ...moving, accountHeld: false, outOfReach: false }) !== undefined;
}
