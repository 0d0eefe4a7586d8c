/*
 * Checks the rules for a merge as a plain function of facts, without git, a host or a running app.
 * A table lays a few changed facts over a ready merge that has nothing against it, and compares
 * the reasons that come back, shortened by `told`, with the expected list. A missing, an extra or
 * a misplaced reason fails its case. A second test asks, of a hand-made task record, whether an
 * approved merge is still moving by itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CheckReading } from '../../../shared/records/changeChecks.ts';
import type { MergeAuthorization } from '../../../shared/records/mergeApproval.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { SettleRefusal } from '../../tasks/refusals.ts';
import type { ChecksFacts } from './checksHold.ts';
import { type MergeFacts, type MergeReason, mergeVerdict } from './mergeVerdict.ts';
import { onItsWayIn } from './onItsWayIn.ts';

/** A change that nothing speaks against, of a task that asks first; the captain clicked its merge. */
const READY: MergeFacts = {
  ...{ road: 'host', by: 'captain', head: 'v2', agreed: 'v2' },
  ...{ isReviewed: false, isClosed: false, deliverable: 'change', delivery: 'direct-pr' },
  ...{ autonomy: false, rigor: 'standard', isAtTarget: true, isCardUp: true, passed: undefined },
  ...{ hasNewerWords: false, review: { verdict: undefined, heads: [] } },
};
/**
 * The target has a pull request number, which the host road requires of an approval; without it
 * the verdict would be `delivery`.
 */
const YES: MergeAuthorization = {
  ...{ id: 'a', version: 1, status: 'standing', issuer: 'captain', at: 0, approvedHead: 'v2', lineage: [] },
  card: { id: 'c', offerId: 'o', actionId: 'merge' },
  target: {
    ...{ prNumber: 7, owner: 'acme', name: 'web', host: 'github.com' },
    ...{ delivery: 'direct-pr', branch: 'b', repoId: 'r' },
  },
  generation: 1,
};
/**
 * An approval that the app gave itself lasts while autonomy is on and its card is up. `READY` has
 * autonomy off, so it is switched on here.
 */
const APPS = { by: 'app', approval: { ...YES, issuer: 'autonomy' }, autonomy: true } as const;
/**
 * The asker stays the captain, as in `READY`, but `fromWords` keeps this from counting as a click.
 * So careful work still needs its review, and the yes is lost with `words-gone` once `passed` is
 * undefined.
 */
const WORDS = { approval: { ...YES, fromWords: true }, passed: ['asks-first'] } as const;
/**
 * There is no approval here, so the leave is judged from `front`, `sent` and autonomy instead of
 * from the ground of a kept yes.
 */
const BY_STEERWRIGHT = { by: 'steerwright', autonomy: true } as const;
/**
 * The verdict hands a refusal on without reading it, so one value serves for both open parts and
 * waits.
 */
const REFUSAL: SettleRefusal = {
  ...{ refused: 'blocked', tasks: [], ways: [], text: 'T-1 waits.' },
  task: { id: 't', key: 'T-1', title: 'T' },
};
/**
 * The reading belongs to `v2`, the version that `READY` would merge. `more` comes last and can
 * replace a fact: `head: 'v9'` no longer matches the reading, which gives `checks unread`.
 */
const checks = (items: CheckReading['items'], more: Partial<ChecksFacts> = {}): Partial<MergeFacts> => ({
  checks: { head: 'v2', reading: { headSha: 'v2', items }, noneInProject: false, known: [], ...more },
});
const RED = { name: 'lint', state: 'failure' } as const;
const RUNS = { name: 'test', state: 'pending' } as const;

/**
 * Two gates can hold for several causes, so their cause is told as well, as in `leave asks-first`
 * or `checks failed`; for the others the name of the gate is enough.
 */
const told = (reason: MergeReason) => {
  if (reason.gate === 'leave') return `leave ${reason.lost}`;
  return reason.gate === 'checks' ? `checks ${reason.state}` : reason.gate;
};

/**
 * The reasons are listed in the order in which the gates are asked, not in that of the facts: a
 * bad story and a bad name give `name` before `story`. With `lint` known, its failure is passed
 * over and the pending `test` is left, hence `checks running`.
 */
const CASES: readonly (readonly [what: string, facts: Partial<MergeFacts>, reasons: readonly string[]])[] = [
  ['a click', {}, []],
  ["the app's own yes", APPS, []],
  ["the captain's words", WORDS, []],
  ['a closed task', { isClosed: true }, ['closed']],
  ['an answer', { deliverable: 'answer' }, ['deliverable']],
  ["somebody else's change for an answer", { deliverable: 'answer', isReviewed: true }, []],
  ['another address', { approval: YES, isAtTarget: false }, ['address']],
  ['a batch without batches', { road: 'batch' }, ['delivery']],
  ['a change that stays here', { delivery: 'local-only' }, ['delivery']],
  ['a landing that the captain asks for', { road: 'folder' }, []],
  ['a landing past its code host', { ...BY_STEERWRIGHT, road: 'folder' }, ['delivery']],
  ['a task that asks first', { by: 'steerwright' }, ['leave asks-first']],
  ['words that let the steerwright merge', { by: 'steerwright', passed: ['asks-first'] }, []],
  ['words that let the app do nothing', { by: 'app', passed: ['asks-first'] }, ['leave asks-first']],
  ['an approved merge', { ...BY_STEERWRIGHT, front: YES }, ['leave approved']],
  [
    'a yes taken back',
    { ...BY_STEERWRIGHT, front: { ...YES, status: 'revoked', holds: true } },
    ['leave taken-back'],
  ],
  ['a merge that may be out', { ...BY_STEERWRIGHT, sent: 'old' }, ['leave unread']],
  ['a click while one may be out', { sent: 'recent' }, ['outcome']],
  ['a click long after one', { sent: 'old' }, []],
  ['words taken back', { ...WORDS, passed: undefined }, ['leave words-gone']],
  ['a card taken down', { ...APPS, isCardUp: false }, ['leave card-gone']],
  [
    'a merge that has left',
    { ...APPS, isCardUp: false, approval: { ...APPS.approval, attempt: { token: 't', head: 'v2', at: 0 } } },
    [],
  ],
  ['a newer version', { head: 'v3' }, ['version']],
  ['newer words', { hasNewerWords: true }, ['guidance']],
  ['open parts and a wait, also for a click', { parts: REFUSAL, waits: REFUSAL }, ['parts', 'waits']],
  ['a wait that the captain passes', { waits: REFUSAL, passed: ['waits'] }, []],
  ['a question, for a click', { question: 'Which?' }, []],
  ['a question', { ...APPS, question: 'Which?' }, ['questions']],
  ["a question beside somebody else's change", { isReviewed: true, question: 'Which?' }, ['questions']],
  ['careful work, for a click', { rigor: 'reviewed' }, []],
  ['careful work', { ...APPS, rigor: 'reviewed' }, ['review']],
  ['careful work by words', { ...WORDS, rigor: 'reviewed' }, ['review']],
  ['findings', { ...APPS, rigor: 'reviewed', review: { verdict: 'findings', heads: ['v2'] } }, ['review']],
  [
    'a pass of an old version',
    { ...APPS, rigor: 'reviewed', review: { verdict: 'pass', heads: ['v1'] } },
    ['review'],
  ],
  ['a pass', { ...APPS, rigor: 'reviewed', review: { verdict: 'pass', heads: ['v1', 'v2'] } }, []],
  ['failed checks', checks([RED, RUNS]), ['checks failed']],
  ['failures that are known', checks([RED], { known: ['lint'] }), []],
  ['known failures while others run', checks([RED, RUNS], { known: ['lint'] }), ['checks running']],
  ['checks of another version', checks([], { head: 'v9' }), ['checks unread']],
  ['no checks', checks([]), ['checks none']],
  ['no checks in the project', checks([], { noneInProject: true }), []],
  ['checks that the captain passes', { ...checks([RED]), passed: ['checks'] }, []],
  ['an unpublished story with a bad name', { story: 'No.', name: 'No.' }, ['name', 'story']],
  [
    'a card that goes up',
    { by: undefined, waits: REFUSAL, question: 'Which?', rigor: 'reviewed' },
    ['waits'],
  ],
];

test('a merge hears every reason against it, the weightiest first', () => {
  for (const [what, facts, reasons] of CASES) {
    // The facts are laid over `READY` one level deep, so a case that gives `review` or `approval`
    // replaces it whole. For the last case, `by: undefined` silences the gates for questions and
    // review, which leaves `waits`.
    assert.deepEqual(mergeVerdict({ ...READY, ...facts }).map(told), reasons, what);
  }
});

test('an approved merge that waits for a job which somebody has to start is not on its way in', () => {
  const inLine = (...items: readonly object[]) => {
    const checks = { headSha: 'v1', items };
    const mergeAuthorization = { status: 'standing', waiting: { on: 'checks', head: 'v1' } };
    const task = { id: 't1', delivery: { checks, mergeAuthorization } } as unknown as TaskRecord;
    // Nobody holds the task, so being settled at this moment can't be what puts it in line. The
    // casts hide from the type check that the services and the record are filled in only in part.
    return onItsWayIn({ exclusion: { holder: () => undefined } } as never, task).inLine;
  };
  const [runs, waits] = [
    { name: 'test', state: 'pending' },
    { name: 'deploy', state: 'neutral', manual: true },
  ];
  // A running job keeps the merge in line even beside a manual one. With the manual job alone
  // nothing would move until somebody starts it, so the answer turns to false.
  assert.deepEqual([inLine(runs), inLine(runs, waits), inLine(waits)], [true, true, false]);
});
