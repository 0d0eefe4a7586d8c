/*
 * Checks sortReport and idleTurn on plain sets of witnesses, with no task, card or crewmate behind
 * them. Each case names just the witnesses that hold, in one flat object, and witnessesOf lays
 * them over a set in which nothing holds. RANKED drives the order of the rules, so its rows must
 * follow the order in which sortReport tries them. TURNS covers combinations in which one rule
 * gives way to another, or in which the two functions see the same task differently.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type IdleTurn, idleTurn, type ReportRule, sortReport } from './sortReport.ts';
import type { MovingWitnesses, Witnesses } from './witnesses.ts';

/**
 * Flattens the nested groups, so that a case can write jobsRunning or reviewOpen right beside
 * waitedOn. That works only while no name occurs in two groups.
 */
type Known = Partial<Omit<Witnesses, 'moving' | 'idle'>> &
  Partial<MovingWitnesses> &
  Partial<Witnesses['idle']>;

/**
 * proofUnread and carefulUnreviewed are optional and stay out: their absence is what keeps their
 * rules from holding.
 */
const NOTHING: Witnesses = {
  threadAwaitingAuthor: false,
  needsSteerwright: false,
  waitedOn: false,
  closingText: false,
  reviewReread: false,
  decisionCardOpen: false,
  finishedCardUp: false,
  answerReady: false,
  finished: false,
  finishedNoCard: false,
  captainGateOwed: false,
  filedFollowups: false,
  inBacklog: false,
  waitsOnUnstarted: false,
  programPart: false,
  internalStep: false,
  moving: {
    jobsRunning: false,
    checksWatched: false,
    deliverable: false,
    pendingSettle: false,
    timedWait: false,
    mergeInLine: false,
    guidanceDue: false,
    waitsOnUnderway: false,
    accountHeld: false,
    outOfReach: false,
  },
  idle: { reviewOpen: false, askedSteerwright: false, workObservable: false },
};

const proofUnread = { run: 2, head: 'abc' };
const carefulUnreviewed = { head: 'abc' };

/** What decides each rule alone, the strongest first. */
const RANKED: readonly (readonly [Known, ReportRule, 'wakes' | 'quiet'])[] = [
  [{ threadAwaitingAuthor: true }, 'thread-unanswered', 'quiet'],
  [{ needsSteerwright: true }, 'needs-steerwright', 'wakes'],
  [{ waitedOn: true }, 'waited-on', 'wakes'],
  [{ reviewReread: true }, 'review-reread', 'wakes'],
  [{ proofUnread }, 'proof-unread', 'wakes'],
  [{ carefulUnreviewed }, 'careful-unreviewed', 'wakes'],
  [{ decisionCardOpen: true }, 'captain-card', 'quiet'],
  [{ finishedCardUp: true }, 'captain-card', 'quiet'],
  [{ answerReady: true }, 'captain-card', 'quiet'],
  [{ filedFollowups: true }, 'filed-followups', 'wakes'],
  [{ inBacklog: true }, 'in-backlog', 'quiet'],
  [{ waitsOnUnstarted: true }, 'waits-unstarted', 'wakes'],
  [{ programPart: true }, 'program-part', 'quiet'],
  [{ jobsRunning: true }, 'still-moving', 'quiet'],
  [{ checksWatched: true }, 'still-moving', 'quiet'],
  [{ accountHeld: true }, 'still-moving', 'quiet'],
  [{ outOfReach: true }, 'still-moving', 'quiet'],
  [{ deliverable: true }, 'still-moving', 'quiet'],
  [{ pendingSettle: true }, 'still-moving', 'quiet'],
  [{ timedWait: true }, 'still-moving', 'quiet'],
  [{ mergeInLine: true }, 'still-moving', 'quiet'],
  [{ guidanceDue: true }, 'still-moving', 'quiet'],
  [{ waitsOnUnderway: true }, 'still-moving', 'quiet'],
  [{}, 'stopped', 'wakes'],
];

test('a report is sorted by the strongest thing known of its task', () => {
  for (const [at, [known, rule, wakes]] of RANKED.entries()) {
    // Merges this row with all rows below it, so that its rule must win over the weaker ones
    // together. For 'in-backlog' this also sets waitsOnUnstarted, programPart and the moving
    // witnesses, and the sort must still stay quiet.
    const withWeaker: Known = Object.assign({}, ...RANKED.slice(at).map(([weaker]) => weaker));
    for (const witnesses of [known, withWeaker]) {
      // The reason is split off because its wording differs by witness; only its form is checked,
      // while the other fields must match exactly.
      const { reason, ...sort } = sortReport(witnessesOf(witnesses));
      const wake = wakes === 'wakes';
      assert.deepEqual(sort, { rule, wake, verdict: wake ? 'captain' : 'routine' }, inspect(witnesses));
      assert.match(reason, /^\w.*\.$/);
    }
  }
});

/**
 * With closingText, 'waited-on' gives way to work that goes on by itself, so adding jobsRunning
 * turns the sort into 'still-moving'. accountHeld and outOfReach don't count for that and leave
 * 'waited-on' standing, though idleTurn still answers 'moving' for them. A finished task in the
 * backlog slips past 'in-backlog' and ends at 'stopped'.
 */
const TURNS: readonly (readonly [Known, ReportRule, IdleTurn])[] = [
  [{ waitedOn: true, jobsRunning: true }, 'waited-on', 'moving'],
  [{ waitedOn: true, closingText: true }, 'waited-on', 'crewmate'],
  [{ waitedOn: true, closingText: true, jobsRunning: true }, 'still-moving', 'moving'],
  [{ waitedOn: true, closingText: true, accountHeld: true, outOfReach: true }, 'waited-on', 'moving'],
  [{ waitedOn: true, closingText: true, jobsRunning: true, proofUnread }, 'proof-unread', 'moving'],
  [
    { answerReady: true, finished: true, finishedNoCard: true, captainGateOwed: true },
    'captain-card',
    'captain',
  ],
  [{ captainGateOwed: true, accountHeld: true }, 'still-moving', 'captain'],
  [{ inBacklog: true, captainGateOwed: true }, 'in-backlog', 'captain'],
  [{ inBacklog: true, finished: true }, 'stopped', 'crewmate'],
  [{ programPart: true, internalStep: true, jobsRunning: true }, 'program-part', 'moving'],
  [{ waitsOnUnstarted: true }, 'waits-unstarted', 'crewmate'],
  [{ reviewOpen: true, workObservable: true }, 'stopped', 'moving'],
  [{ reviewOpen: true, askedSteerwright: true }, 'stopped', 'asked'],
  [{ reviewOpen: true, askedSteerwright: true, decisionCardOpen: true }, 'captain-card', 'captain'],
];

test('what is known of a task says whose turn it is after a report and while its crewmate is idle', () => {
  for (const [known, rule, turn] of TURNS) {
    const witnesses = witnessesOf(known);
    assert.deepEqual([sortReport(witnesses).rule, idleTurn(witnesses)], [rule, turn], inspect(known));
  }
});

test('a report that waits on work underway says when its crewmate goes on', () => {
  assert.equal(
    sortReport(witnessesOf({ waitsOnUnderway: true })).reason,
    "it waits on work underway; the crewmate's turn continues when that work closes.",
  );
});

/**
 * Spreads the flat names over the top level and both groups alike; the surplus copies are never
 * read.
 */
function witnessesOf(known: Known): Witnesses {
  return {
    ...NOTHING,
    ...known,
    moving: { ...NOTHING.moving, ...known },
    idle: { ...NOTHING.idle, ...known },
  };
}

function inspect(known: Known): string {
  return JSON.stringify(known);
}
