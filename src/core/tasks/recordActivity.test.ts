/*
 * Pins how a task's events become Activity rows: which lines stand alone, which fold, what
 * sentence a row carries, and where links and actions attach. Short tuples become full events in
 * `linesOf` and then go through `condenseActivity`. `condensed` flattens the outcome to bare
 * texts, so order and folding are compared together; tests about links, other tasks or actions
 * call `condenseActivity` directly, since `condensed` drops those. The last test stands apart and
 * covers the choice between a result and its copy.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TaskActor } from '../../shared/records/task.ts';
import type { TaskEvent, TaskEventData } from '../../shared/records/taskEvent.ts';
import { latestResultOf } from './latestResult.ts';
import { type AroundActivity, condenseActivity } from './recordActivity.ts';

/**
 * The greedy match drops everything up to the last slash, so `anthropic/sonnet` reads `sonnet`; a
 * name without a slash stays whole.
 */
const LABELS = { model: (model: string) => model.replace(/.*\//, '') };

type Line = readonly [kind: string, text?: string, data?: TaskEventData | null, actor?: TaskActor];

/** The lines of one task, the first at 1, each one later than the one before. */
function linesOf(...lines: readonly Line[]): readonly TaskEvent[] {
  // Omitted fields matter: the text falls back to the kind, and the actor to `host`, whose notes
  // fold unless `data.news` says otherwise.
  return lines.map(([kind, text = kind, data = null, actor = 'host'], index) => ({
    id: index + 1,
    taskId: 't1',
    at: index + 1,
    actor,
    kind,
    text,
    data,
    ref: null,
    feed: false,
  }));
}

/** Each row with the lines folded under it. */
function condensed(lines: readonly Line[], around?: AroundActivity): readonly (readonly string[])[] {
  return condenseActivity(linesOf(...lines), LABELS, around).map(({ text, folded }) => [
    text,
    ...folded.map((line) => line.text),
  ]);
}

// The brief is `evidence`, so it appears nowhere. `New seal in.` starts as a row, but the report
// after it folds it, since no other row came between; the host's note there is itself folded and
// doesn't break the pair.
test('minor lines fold under the row that they led to, and the last ones under the newest', () => {
  assert.deepEqual(
    condensed([
      ['created', 'created "Valve"'],
      ['ask', 'Mend it.', null, 'captain'],
      ['status', 'starting'],
      ['dispatched', 'crewmate 1 started', { assignee: 'crewmate 1', model: 'anthropic/sonnet' }],
      ['note', 'the working copy is ready'],
      ['briefed', 'The whole brief.'],
      ['note', 'It leaks.', null, 'crewmate'],
      ['note', 'bookkeeping', { news: false }, 'crewmate'],
      ['progress', 'New seal in.', null, 'crewmate'],
      ['note', 'saved the work'],
      ['report', 'It is tight. Truly.', { summary: 'Tight again.' }, 'crewmate'],
      ['status', 'done - finished', { status: 'done', reason: 'finished' }],
      ['note', 'removed the working copy'],
    ]),
    [
      ['created "Valve"'],
      ['Mend it.'],
      ['crewmate 1 started on sonnet.', 'starting'],
      ['It leaks.', 'the working copy is ready'],
      ['Tight again.', 'bookkeeping', 'New seal in.', 'saved the work'],
      ['Finished', 'removed the working copy'],
    ],
  );
});

// A reading is compared with the last one that became a row, not with a folded one. `no-pr` is no
// known reading, so it counts as failed in round 0 despite its `ciRounds` of 4; 0 is not above 1,
// and it folds. A new `headSha` makes the same outcome news again.
test('a reading of the checks that says nothing new folds under the next one that does', () => {
  const failed = { headSha: 'a', items: [{ name: 'lint', state: 'failure' }] };
  assert.deepEqual(
    condensed([
      ['pr_opened', 'opened', { changeLabel: '#7', prNumber: 7 }],
      ['ci', 'red', { ci: 'red', ciRounds: 1 }],
      ['ci', 'red again', { ci: 'red', ciRounds: 1, crewVerdict: 'flaky' }],
      ['ci', 'none', { ci: 'no-pr', ciRounds: 4 }],
      ['ci', 'pending', { ci: 'pending' }],
      ['ci', 'red', { ci: 'red', ciRounds: 2 }],
      ['ci', 'new', { checks: failed, crewVerdict: 'mine' }],
      ['ci', 'new', { checks: failed, crewVerdict: 'not mine' }],
      ['ci', 'green', { ci: 'green' }],
      ['ci', 'merged', { ci: 'merged' }],
    ]),
    [
      ['Opened pull request #7.'],
      ['The checks failed on pull request #7, recorded round 1.'],
      [
        'The checks are running on pull request #7.',
        'The checks failed on pull request #7, recorded round 1.',
        'The checks failed on pull request #7.',
      ],
      ['The checks failed on pull request #7, recorded round 2.'],
      ['Checks: failed.'],
      ['The checks passed on pull request #7.', 'Checks: failed.'],
      ['The pull request #7 was merged outside the app.'],
    ],
  );
});

test('sentences are made of the facts, and link only a secure page', () => {
  // Characters 6 to 12 of `lead: hurry!` are `hurry!`, the part that the captain typed. The
  // steerwright's line carries the same span, yet folds because its actor is not the captain.
  const tab = { via: 'crewmate-tab', words: { from: 6, to: 12 } };
  const rows = condenseActivity(
    linesOf(
      ['pr_opened', 'x', { changeLabel: 'zw/task-1' }],
      ['ci', 'x', { ci: 'red' }],
      ['pr_opened', 'x', { prNumber: 7, prUrl: 'http://host.test/7' }],
      ['pr_opened', 'x', { prNumber: 8, prUrl: 'https://host.test/8' }],
      ['steered', 'lead: hurry!', tab, 'captain'],
      ['steered', 'lead: why?\n\nIt is message 1.', { via: 'card', words: { from: 6, to: 10 } }, 'captain'],
      ['steered', 'The user chose "Go".', { via: 'card' }, 'captain'],
      ['steered', 'from the steerwright', tab, 'steerwright'],
      ['note', 'Moved to the backlog.', { panel: 'Tasks' }, 'captain'],
      ['interrupted', 'interrupt requested', { effect: 'requested' }, 'captain'],
      ['interrupted', 'interrupted', { effect: 'aborted-turn' }, 'captain'],
      ['interrupted', 'interrupted', { effect: 'abort-failed' }, 'steerwright'],
      ['interrupted', 'interrupted', { effect: 'no-turn' }, 'captain'],
      ['status', 'dropped - cancelled', { status: 'dropped', reason: 'cancelled' }],
      ['status', 'Not needed.', { status: 'dropped', reason: 'cancelled' }],
      ['ci', 'unreadable', { checks: 7, ci: 3, prNumber: {} }],
    ),
    LABELS,
  );
  // Sixteen lines give twelve rows: the card choice and the steerwright's line fold, while
  // `requested` and `no-turn` are left out as evidence. In the last line each unreadable fact is
  // dropped by itself, which leaves a failed reading of the change opened last, #8.
  assert.deepEqual(
    rows.map(({ text }) => text),
    [
      'Pushed the branch zw/task-1.',
      'The checks failed on branch zw/task-1.',
      'Opened pull request #7.',
      'Opened pull request #8.',
      'You told the crewmate: hurry!',
      'You told the crewmate: why?',
      'Moved to the backlog. From the Tasks panel.',
      'You stopped its turn.',
      'Its turn could not be stopped.',
      'Dropped',
      'Not needed.',
      'The checks failed on pull request #8.',
    ],
  );
  const links = rows.flatMap(({ change, text }) =>
    change ? [[change.url, text.slice(change.from, change.to)]] : [],
  );
  // #7 has only an `http:` page. The closing row names #8 too, but its own facts hold no readable
  // number or address, so it gets no link.
  assert.deepEqual(links, [['https://host.test/8', 'pull request #8']]);
});

test("what the crewmate did folds under the task's own rows, and another task's line is a row of its own", () => {
  const [other] = linesOf(['status', 'not needed', { status: 'dropped' }]);
  assert(other);
  const from = { id: 't2', key: 'SCR-2' };
  const concerned = [
    { ...other, taskId: 't2', at: 2, relation: 'follow-up', viaTaskId: 't2', from },
  ] as const;
  // The task's own rows stand at 1, 3 and 4. An action goes to the first of them that is not
  // earlier than it, so 1.5 skips the other task's row at 2 and lands on 3; 9 is past them all and
  // falls to the last.
  const actions = [1.5, 3, 9].map((at) => ({ at, text: `at ${at}` }));
  const lines = linesOf(['created'], ['linked'], ['progress'], ['progress']);
  const rows = condenseActivity(lines, LABELS, { concerned, actions });
  assert.deepEqual(
    rows.map((row) => [row.from?.key, row.actions?.map(({ text }) => text)]),
    [
      [undefined, undefined],
      ['SCR-2', undefined],
      [undefined, ['at 1.5', 'at 3']],
      [undefined, ['at 9']],
    ],
  );
  // The key itself must be missing, which the comparison above can't tell from a key set to
  // undefined.
  assert.equal('actions' in (rows[0] ?? {}), false);
});

test('the latest typed result is the newer of the two, and of two as old the copy', () => {
  const copy = { at: 5, value: 'copy' };
  assert.deepEqual(latestResultOf({ at: 5, result: 'new' }, copy), copy);
  assert.deepEqual(latestResultOf({ at: 6, result: 'new' }, copy), { at: 6, value: 'new' });
  // An event without a result doesn't displace the copy, even when it is newer.
  assert.deepEqual(latestResultOf({ at: 9 }, copy), copy);
  assert.equal(latestResultOf(undefined, undefined), undefined);
});
