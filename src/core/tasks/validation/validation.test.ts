/*
 * Exercises the record from its writes to what is read back from it. The helpers build writes as
 * tuples, written passes them one after another through recordValidation at version v1 and time 1,
 * and the tests read the outcome or click on it. plan(0, ...) makes revision 1, so the runs that
 * follow it have to name 1. A write leaves the record it started from as it was, which lets
 * several cases share one base record.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LiveValidation, ValidationCheck } from '../../../shared/records/liveValidation.ts';
import {
  checklistApprovesNothing,
  decideValidation,
  StaleValidationDecisionError,
} from './decideValidation.ts';
import { acceptedValidation, liveValidationSummary } from './readValidation.ts';
import { recordValidation, type ValidationContext } from './recordValidation.ts';
import type { ValidationInput } from './validationInput.ts';

/**
 * The second part overrides the default context. Some tests take the input alone and pair it with
 * another context, to show that the same input is then refused.
 */
type Write = readonly [ValidationInput, Partial<ValidationContext>?];

/**
 * One check carries a cost and the other an account, so the rewording test covers a change of
 * either.
 */
const buy: ValidationCheck = { id: 'buy', words: 'Buys one seat.', cost: '$5' };
const mail: ValidationCheck = { id: 'mail', words: 'Mails the captain.', account: 'ada' };
const yes = { words: 'Yes', covers: 'buying', card: 'card-yes', at: 3, revision: 1 };

function plan(previousRevision: number, ids: readonly string[], checks?: ValidationCheck[]): Write {
  const scenarios = ids.map((id) => ({ id, drives: `Drives ${id}.` }));
  return [{ kind: 'plan', previousRevision, reason: 'As it is.', scenarios, ...(checks && { checks }) }];
}

function run(
  id: string,
  scenarioRevision: number,
  driven: Readonly<Record<string, string | undefined>>,
): Write {
  // An undefined result leaves the result key out and reports a missing capability instead, which
  // is what a gap request looks for in the run.
  const observations = Object.entries(driven).map(([scenario, result]) =>
    result === undefined
      ? { scenario, missingCapability: 'a phone', reason: 'None here.' }
      : { scenario, result },
  );
  // Names no scenario, so it counts for each one that the run observed.
  const evidence = [{ path: 'log.txt', text: 'it works' }];
  const about = { id, head: 'v1', scenarioRevision, completion: 'complete', verdict: 'passed' };
  return [{ kind: 'run', ...about, observations, evidence }];
}

/**
 * The numbers go into the assignment, while more changes the input alone, so a review can be made
 * to disagree with its assigned pair. Coverage is absent by default, which doesn't stand in the
 * way of acceptance.
 */
const review = (revision: number, scenarioRevision: number, more: object = {}, head = 'v1'): Write => [
  { kind: 'review', verdict: 'pass', omitted: [], ...more },
  { reviewer: { head, revision, scenarioRevision } },
];
const effect = (check: ValidationCheck, allowance?: string): Write => [
  {
    kind: 'request',
    request: { kind: 'effect', id: `ask-${check.id}`, check, ...(allowance && { allowance }) },
  },
];
/**
 * The capability is empty here, so a filled one in the record can only have come from the run.
 */
const gap = (scenario: string): Write => [
  {
    kind: 'request',
    request: {
      ...{ kind: 'gap', id: `gap-${scenario}`, head: 'v1', scenario, missingCapability: '', reason: '' },
      ...{ alternatives: [], remedies: [] },
    },
  },
];
const decision = (request: string, card: string): Write => [
  { kind: 'decision', request, card, action: 'ok' },
  { offer: 'offer-1' },
];
const click = (card: string, more: object = {}) => ({
  ...{ card, offer: 'offer-1', action: 'ok', label: 'Go on', head: 'v1', at: 9, ...more },
});

function written(writes: readonly Write[], from?: LiveValidation): LiveValidation {
  let record = from;
  for (const [input, context] of writes) {
    record = recordValidation(record, input, { head: 'v1', now: 1, ...context });
  }
  assert.ok(record);
  return record;
}

const states = ({ permissions }: LiveValidation) => permissions.map(({ state }) => state);

test('a review clears a version until newer proof or a newer plan comes after it', () => {
  let record = written([plan(0, ['a']), run('one', 1, { a: 'passed' })]);
  assert.deepEqual(acceptedValidation(record, 'v1'), {
    ready: false,
    label: 'Driven live, not reviewed yet',
    by: 'reviewer',
  });
  const ready: boolean[] = [];
  // The first review read one run and clears v1. The second run makes two, so that review lapses
  // until one with revision 2 arrives. The plan then raises scenarioRevision to 2 while the last
  // run names 1, which hands the move back to the crewmate.
  for (const write of [review(1, 1), run('two', 1, { a: 'passed' }), review(2, 1), plan(1, ['a', 'b'])]) {
    record = written([write], record);
    ready.push(acceptedValidation(record, 'v1').ready);
  }
  assert.deepEqual(ready, [true, false, true, false]);
  // Two writes before the loop and four in it.
  assert.equal(record.stateRevision, 6);
  assert.equal(acceptedValidation(record, 'v1').by, 'crewmate');
});

test('what is accepted says how it was proven, and earlier proof is never shown as that of a newer version', () => {
  const driven = written([plan(0, ['a', 'b']), run('one', 1, { a: 'passed', b: 'passed' }), review(1, 1)]);
  assert.deepEqual(acceptedValidation(driven, 'v1'), { ready: true, label: 'Demonstrated for this version' });
  const now = liveValidationSummary(driven, 'v1');
  // No run or review is at v2, so the results turn to earlier and live drops to 0. The evidence
  // stays, because it is looked up without regard to the version.
  const later = liveValidationSummary(driven, 'v2');
  assert.deepEqual([now.live, now.total, now.rows[0]?.result], [2, 2, 'Passed live']);
  assert.deepEqual([later.live, later.rows[0]?.result], [0, 'Driven at an earlier version only']);
  assert.notEqual(later.label, now.label);
  assert.deepEqual(later.rows[0]?.evidence, now.rows[0]?.evidence);
  // A change of its words alone rests on the one run there was.
  const reworded = written([review(1, 1, {}, 'v2')], driven);
  assert.equal(acceptedValidation(reworded, 'v2').label, 'Demonstrated for this version');
  assert.equal(liveValidationSummary(reworded, 'v2').rows[0]?.result, 'Passed live');
  // Either the verdict or the coverage would be enough to keep this from being accepted.
  const lacking = { verdict: 'inconclusive', coverage: 'missing', omitted: ['a'] };
  assert.equal(acceptedValidation(written([review(1, 1, lacking, 'v2')], driven), 'v2').by, 'crewmate');

  const still = { id: 'one', head: 'v1', scenarioRevision: 1, completion: 'complete', verdict: 'no-surface' };
  const prose = written([
    plan(0, []),
    [{ kind: 'run', ...still, reason: 'Only prose changed.', observations: [], evidence: [] }],
  ]);
  // A plan without scenarios counts as proven, so the reviewer is next.
  assert.equal(acceptedValidation(prose, 'v1').by, 'reviewer');
  const read = written([review(1, 1)], prose);
  assert.deepEqual(acceptedValidation(read, 'v1'), { ready: true, label: 'No running surface' });
});

test('an approval holds for the exact words of its check', () => {
  const asked = written([
    plan(0, ['a'], [buy, mail]),
    effect(buy),
    effect(mail),
    decision('ask-buy', 'card-1'),
    decision('ask-mail', 'card-2'),
  ]);
  const approved = decideValidation(decideValidation(asked, click('card-1')), click('card-2'));
  assert.deepEqual(states(approved), ['approved', 'approved']);
  const reworded = written(
    [
      plan(
        1,
        ['a'],
        [
          { ...buy, cost: '$6' },
          { ...mail, account: 'bob' },
        ],
      ),
    ],
    approved,
  );
  assert.deepEqual(states(reworded), ['expired', 'expired']);
  // The cost went from $5 to $6 and the account from ada to bob, so both approvals are expired.
  // The refusal names buy, the first check of the plan.
  assert.throws(() => written([run('one', 2, { a: 'passed' })], reworded), /check buy expired/);
  // Expiry isn't final: the old words, back as plan 3, revive both approvals without another
  // click.
  const restored = written([plan(2, ['a'], [buy, mail])], reworded);
  assert.deepEqual(states(restored), ['approved', 'approved']);
  assert.throws(() => written([effect(buy)], restored), /without asking again/);
  // As an earlier version of the app left it.
  const expired = restored.permissions.map((permission) => ({ ...permission, state: 'expired' as const }));
  // The run passes although the stored states say expired, because recordValidation works them out
  // again first. That adds nothing of its own to stateRevision, which rises by 1 for the write.
  const ran = written([run('one', 3, { a: 'passed' })], { ...restored, permissions: expired });
  assert.deepEqual(states(ran), ['approved', 'approved']);
  assert.deepEqual(ran.runs[0]?.checkApprovals, ['ask-buy', 'ask-mail']);
  assert.deepEqual([ran.scenarioRevision, ran.stateRevision], [3, restored.stateRevision + 1]);
});

test('a check that rests on a standing yes runs until the captain takes that back', () => {
  const planned = written([plan(0, ['a'], [buy])]);
  const [ask] = effect(buy, 'card-yes');
  assert.throws(() => written([[ask, { allowances: [] }]], planned), /Already allowed/);
  const asked = written([[ask, { allowances: [yes] }]], planned);
  assert.deepEqual(states(asked), ['approved']);
  const [one] = run('one', 1, { a: 'passed' });
  written([[one, { allowances: [yes] }]], asked);
  // An empty list is a yes taken back; revision 2 is a yes changed since the request kept revision
  // 1. Neither lets the run through.
  for (const allowances of [[], [{ ...yes, revision: 2 }]]) {
    assert.throws(() => written([[one, { allowances }]], asked), /needs your approval/);
  }
});

test('the captain approves the gaps whose rows are ticked, on the very offer that was shown', () => {
  const record = written([
    plan(0, ['a', 'b']),
    run('one', 1, { a: undefined, b: undefined }),
    gap('a'),
    gap('b'),
    decision('gap-a', 'card-1'),
    decision('gap-b', 'card-1'),
  ]);
  assert.equal(
    record.permissions[0]?.request.kind === 'gap' && record.permissions[0].request.missingCapability,
    'a phone',
  );
  // The strict assert compares identity, so the very same record has to come back, not an equal
  // copy.
  assert.equal(decideValidation(record, click('card-1', { offer: 'offer-2' })), record);
  assert.equal(checklistApprovesNothing(record, click('card-1', { ticked: [] })), true);
  const ticked = click('card-1', { ticked: ['gap-b'] });
  assert.equal(checklistApprovesNothing(record, ticked), false);
  assert.deepEqual(states(decideValidation(record, ticked)), ['requested', 'approved']);
  // Plan 2 has scenario c alone, so the ticked gap-b asks about something no longer planned and
  // the click throws instead of quietly changing nothing.
  const replanned = written([plan(1, ['c'])], record);
  assert.throws(() => decideValidation(replanned, ticked), StaleValidationDecisionError);
});

test('nobody writes what is not theirs', () => {
  const record = written([plan(0, ['a']), run('one', 1, { a: 'passed' })]);
  const reviewer = { head: 'v1', revision: 1, scenarioRevision: 1 };
  // The patterns pin which refusal is met, as a write can break more than one rule: run two of
  // plan 2 also says nothing of scenario a. The first entry names the right previous revision, so
  // the reviewer in its context is the cause.
  const refused: readonly (readonly [Write, RegExp])[] = [
    [[plan(1, [])[0], { reviewer }], /never records/],
    [review(1, 1, { revision: 2 }), /assigned pair/],
    [[review(1, 1)[0]], /independent reviewer/],
    [plan(0, []), /revision 1, not 0/],
    [run('two', 2, {}), /ran plan 2/],
    [[run('two', 1, { a: 'passed' })[0], { head: 'v2' }], /your change is at v2/],
    [decision('ask-buy', 'card-1'), /no request ask-buy/],
  ];
  for (const [write, words] of refused) assert.throws(() => written([write], record), words);
});
