/*
 * Drives the batch record through its course, from the line to a combined batch and on to a hold,
 * release, merge, close or send-back, and checks what each step leaves behind. The helpers build
 * the starting records: a line, an open batch at head batch-1, and that batch held for its checks.
 * Many cases branch from one shared record, which works only while the steps return new records
 * and leave the given one as it was. Where a step must change nothing, the strict equal compares
 * the object itself, so an equal copy would fail.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BatchChange, BatchRecord } from '../../../shared/records/batch.ts';
import { batchRecordSchema, EMPTY_BATCH_RECORD } from '../../../shared/records/batch.ts';
import { type Combined, combined, held, merged, pruned, release, reopened, sentBack } from './course.ts';
import { declared, fixWaits, withBases } from './fixes.ts';
import { asChange, carried, enqueue, forms, freedOfClash, revise, withdraw } from './line.ts';
import { batchStatus, standing } from './places.ts';
import { builtOnBatch, rebuildTold, toldRebuild } from './rebuilds.ts';

const BRANCH = 'ambrovex-batch/1f';

/**
 * The head comes from the task, so change('a', 1) and change('a', 5) are one version approved at
 * two times. Pass another head, such as a-2, for a newer version.
 */
function change(taskId: string, at: number, more: Partial<BatchChange> = {}): BatchChange {
  return { taskId, branch: `crew/${taskId}`, head: `${taskId}-1`, title: taskId, body: '', at, ...more };
}

/** What a combine answers that took all changes. */
function all(changes: readonly BatchChange[], head = 'batch-1'): Combined {
  // The commit follows from the head, so a-1 gets commit-a-1, which a merge receipt is compared
  // with later.
  const members = changes.map((one) => ({ ...one, commit: `commit-${one.head}` }));
  return { base: 'main-1', head, members, leftOut: [], waiting: [] };
}

function inLine(...changes: readonly BatchChange[]): BatchRecord {
  // reduce also hands over the index and the array. enqueue takes two parameters and ignores them,
  // but a third one added there would receive the index.
  return changes.reduce(enqueue, EMPTY_BATCH_RECORD);
}

function opened(...changes: readonly BatchChange[]): BatchRecord {
  const record = combined(inLine(...changes), all(changes), BRANCH, 100);
  // The page is filled in by hand after the combine. Merges below name its number 31, and the
  // status link reads its address.
  return record.open ? { ...record, open: { ...record.open, number: 31, url: 'https://host/31' } } : record;
}

function heldAt(record: BatchRecord): BatchRecord {
  // The hold names whatever head is open, so the same helper holds batch-1 or, after another
  // combine, batch-2.
  return held(record, { at: 200, head: record.open?.head ?? '', reason: 'checks', checks: ['build'] });
}

/**
 * The default lets a record without an open batch read as an empty list.
 */
const tasksOf = (changes: readonly BatchChange[] = []) => changes.map(({ taskId }) => taskId);

test('a batch starts with the first change in line, later where others are waited for, and never beside an open one', () => {
  const line = inLine(change('a', 1_000));
  assert.equal(forms(EMPTY_BATCH_RECORD), false);
  assert.equal(forms(line), true);
  // Approved at 1000, the change has waited 499 of 500 here, one too few. At 1500 it has waited
  // exactly 500, which is enough.
  assert.equal(forms(line, { gapMs: 500, now: 1_499 }), false);
  assert.equal(forms(line, { gapMs: 500, now: 1_500 }), true);
  // b is in line, but the open batch alone keeps another from forming.
  assert.equal(forms(enqueue(opened(change('a', 1)), change('b', 2))), false);
});

test('a version keeps the place that it has, and only a newer one gives its task another', () => {
  const line = inLine(change('a', 1));
  // The later approval time does not count: task and head match, so the very same record comes
  // back.
  assert.equal(enqueue(line, change('a', 5)), line);
  assert.deepEqual(tasksOf(enqueue(line, change('a', 5, { head: 'a-2' })).line), ['a']);

  const open = opened(change('a', 1), change('b', 2));
  assert.equal(enqueue(open, change('a', 5)), open);
  // The new head takes a-1 out of the open batch, which is marked stale with b alone in it, and
  // a-2 joins the line.
  const again = enqueue(open, change('a', 5, { head: 'a-2' }));
  assert.deepEqual([tasksOf(again.open?.members), again.open?.stale], [['b'], true]);
  assert.deepEqual(
    again.line.map(({ head }) => head),
    ['a-2'],
  );

  const back = sentBack(heldAt(open), [{ taskId: 'a', head: 'a-1', reason: 'x', at: 3, failed: [] }]);
  assert.equal(enqueue(back, change('a', 5)), back, 'what was sent back joins no batch at that version');
  assert.equal(standing(back, 'a', 'a-1')?.state, 'sent-back');
  // Only the sent-back head is barred, so the next version of the same task gets in line as usual.
  assert.deepEqual(tasksOf(enqueue(back, change('a', 5, { head: 'a-2' })).line), ['a']);
});

test('the line goes in the order of the approvals, whatever order it was saved in', () => {
  const built = (members: readonly BatchChange[]) => ({
    onBatch: { head: 'batch-1', members: members.map(({ taskId, head }) => ({ taskId, head })) },
  });
  const [a, b] = [change('a', 10), change('b', 20)];
  // r was approved at 50, after every other change here, so its place in the last two cases can
  // come only from the batch it was built on.
  const rebuilt = change('r', 50, built([a, b]));
  const open = opened(a, b);
  // Each row holds a name, the record, what to take along and the expected order. In the last two,
  // c was approved at 1 and still comes after r. Once a and b have merged, none of them is left to
  // stand behind, so r goes to the front; once they are back in line, r goes right behind b.
  const cases: readonly [string, BatchRecord, 'line' | undefined, string][] = [
    ['approvals', inLine(change('3', 3), change('1', 1), change('2', 2)), undefined, '1 2 3'],
    ['an open batch takes nobody along', enqueue(open, change('c', 1)), undefined, 'a b'],
    ['the end of a hold takes the line', enqueue(heldAt(open), change('c', 1)), 'line', 'a b c'],
    [
      'a fix goes right behind the members',
      declared(enqueue(enqueue(heldAt(open), change('c', 1)), change('f', 9)), 'f'),
      'line',
      'a b f c',
    ],
    [
      'built on what merged, it goes first',
      enqueue(enqueue(merged(open, 31, 300), change('c', 1)), rebuilt),
      undefined,
      'r c',
    ],
    [
      'built on what came back, it goes right behind that',
      enqueue(enqueue(reopened(open, 300), change('c', 1)), rebuilt),
      undefined,
      'a b r c',
    ],
  ];
  for (const [name, record, take, expected] of cases) {
    assert.equal(tasksOf(carried(record, take)).join(' '), expected, name);
  }
});

test('a batch that was closed goes back in front of the line, also a second time', () => {
  // The batch keeps its own order, b at 20 before a at 30, and both go ahead of early, although
  // that was approved at 1.
  const back = reopened(enqueue(opened(change('b', 20), change('a', 30)), change('early', 1)), 300);
  assert.deepEqual(tasksOf(carried(back)), ['b', 'a', 'early']);
  assert.equal(back.open, undefined);
  // A commit belongs to a member of a batch, so it must be gone once the change is back in line.
  assert.ok(back.line.every((one) => !('commit' in one)));
  // Only a is taken the second time while b stays in line. When that batch closes too, a goes
  // ahead of b, which came back the first time.
  const onlyA = all(
    carried(back).filter(({ taskId }) => taskId === 'a'),
    'batch-2',
  );
  const twice = reopened(combined(back, onlyA, BRANCH, 400), 500);
  assert.deepEqual(tasksOf(carried(twice)), ['a', 'b', 'early']);
});

test('members whose approvals ended leave a held batch open and empty, with the line as it was', () => {
  // Withdraws a and then b from the held batch, each call working on the record that the one
  // before returned.
  const record = ['a', 'b'].reduce(
    withdraw,
    enqueue(heldAt(opened(change('a', 1), change('b', 2))), change('c', 3)),
  );
  assert.deepEqual([record.open?.members, record.open?.stale], [[], true]);
  assert.deepEqual(tasksOf(record.line), ['c']);
  // A task found in neither line, batch nor left-out entries gives back the same record.
  assert.equal(withdraw(record, 'nobody'), record);
});

test('new words for the same version join the line or make the batch be combined anew', () => {
  const line = revise(inLine(change('a', 1)), change('a', 1, { title: 'Better' }));
  assert.equal(line.line[0]?.title, 'Better');
  const open = opened(change('a', 1));
  // Nothing differs in title or body, so the batch is not marked stale and need not be combined
  // again.
  assert.equal(revise(open, change('a', 1)), open);
  const revised = revise(open, change('a', 1, { title: 'Better' }));
  assert.deepEqual([revised.open?.members[0]?.title, revised.open?.stale], ['Better', true]);
});

test('the held versions read newest first and outlast combines, closes and merges', () => {
  const once = heldAt(opened(change('a', 1)));
  // Released, combined again as batch-2 and held once more, the record lists the newer head before
  // batch-1.
  const again = heldAt(combined(release(once), all([change('a', 1)], 'batch-2'), BRANCH, 300));
  assert.deepEqual(again.held, ['batch-2', 'batch-1']);
  assert.deepEqual(reopened(again, 400).held, again.held);
  assert.deepEqual(merged(again, 31, 400).held, again.held);
});

test('a hold ends with an approved fix, by its task or by the commit that was named', () => {
  const open = heldAt(opened(change('a', 1)));
  // own is the declared task's change; other belongs to another task but has the commit named in
  // the declaration as its head.
  const [own, other] = [change('f', 9), change('takeover', 9, { head: 'fix-commit' })];
  const bound = declared(open, 'f', 'fix-commit');
  // Writes a failed trial of f-1 straight into the open batch, so that no real run is needed.
  const failed = (record: BatchRecord): BatchRecord =>
    record.open
      ? {
          ...record,
          open: { ...record.open, trial: { task: 'f', version: 'f-1', head: 't', failed: ['build'] } },
        }
      : record;
  // The last argument makes the batch wait for f, so the change of the task other does not end the
  // hold, though it was declared a fix.
  const awaiting = sentBack(
    declared(open, 'other'),
    [{ taskId: 'a', head: 'a-1', reason: 'x', at: 3, failed: [] }],
    'f',
  );
  // The rows build on each other: bound names fix-commit, and declaring f again without a commit
  // drops that name, so the takeover change no longer counts.
  const cases: readonly [string, BatchRecord, boolean][] = [
    ['nobody declared it', enqueue(open, own), false],
    ['declared, not yet approved', bound, false],
    ['its own task', enqueue(bound, own), true],
    ['whoever brings the commit', enqueue(bound, other), true],
    ['another version of that other change', enqueue(bound, { ...other, head: 'later' }), false],
    ['declared again without a commit', enqueue(declared(bound, 'f'), other), false],
    ['its run failed at that version', failed(enqueue(bound, own)), false],
    ['another fix than the one waited for', enqueue(awaiting, change('other', 4)), false],
    ['the one waited for', enqueue(awaiting, own), true],
  ];
  for (const [name, record, expected] of cases) assert.equal(fixWaits(record), expected, name);
  assert.ok(awaiting.open?.hold, 'a batch that waits for a fix stays held, also without a member');
});

test('a fix is measured from the held version on which it was first combined', () => {
  const record = declared(heldAt(opened(change('a', 1))), 'f');
  const first = withBases(record, { members: [change('f', 2, { heldBase: 'batch-1' })], leftOut: [] });
  // f now comes with batch-2 as its base and is left out, yet the base noted first must stay
  // batch-1.
  const second = withBases(first, {
    members: [],
    leftOut: [{ change: change('f', 2, { heldBase: 'batch-2' }) }],
  });
  assert.deepEqual(second.fixBases, { f: 'batch-1' });
  // The open batch would carry only its members, so 'line' is needed to see f, which comes last
  // behind a. The plain change gains fix and heldBase from the record.
  assert.deepEqual(carried(enqueue(second, change('f', 5)), 'line').at(-1), {
    ...change('f', 5),
    fix: true,
    heldBase: 'batch-1',
  });
});

test('a crewmate is told once to build on the open batch, for as long as that batch is what it was', () => {
  const open = enqueue(opened(change('a', 1)), change('b', 2));
  const b = { taskId: 'b', head: 'b-1' };
  // Without an open batch there is nothing to build on, so nothing is noted and nothing is news.
  assert.deepEqual(toldRebuild(inLine(change('b', 2)), b, 5), {
    record: inLine(change('b', 2)),
    fresh: false,
  });
  const told = toldRebuild(open, b, 5);
  assert.equal(told.fresh, true);
  assert.equal(rebuildTold(told.record, b), true);
  assert.equal(toldRebuild(told.record, b, 6).fresh, false);
  // batch-1 is still the open head here, so this answer comes from the open batch itself.
  assert.deepEqual(builtOnBatch(told.record, 'b', 'batch-1')?.members, [{ taskId: 'a', head: 'a-1' }]);
  assert.equal(builtOnBatch(told.record, 'b', 'elsewhere'), undefined);

  // The branch stays the same, but the batch now carries a-2 in place of a-1, and the members are
  // what the earlier telling is compared by.
  const moved = combined(told.record, all([change('a', 1, { head: 'a-2' })], 'batch-2'), BRANCH, 7);
  assert.equal(rebuildTold(moved, b), false, 'it carries another version now');
  // batch-1 is no longer the open head, so this is found through the note kept when b was told.
  assert.ok(builtOnBatch(moved, 'b', 'batch-1'), 'the version that it was told of still counts');
});

test('each version has one place, and its words', () => {
  const leftOut = {
    change: change('c', 3),
    kind: 'ahead' as const,
    reason: 'it clashes',
    ahead: 'a',
    clash: true as const,
  };
  // One record with three places: a in the batch, b in line and c left out because of a.
  const open = { ...enqueue(opened(change('a', 1)), change('b', 2)), leftOut: [leftOut] };
  const told = toldRebuild(open, { taskId: 'c', head: 'c-1' }, 5).record;
  const place = (record: BatchRecord, task: string) => standing(record, task, `${task}-1`);
  assert.equal(batchStatus(place(open, 'a'))?.kind, 'in-batch');
  assert.equal(batchStatus(place(open, 'a'))?.link, 'https://host/31');
  assert.equal(batchStatus(place(heldAt(open), 'a'))?.kind, 'failed', 'nobody else can have failed it');
  assert.equal(batchStatus(place(heldAt(opened(change('a', 1), change('b', 2))), 'a'))?.kind, 'in-batch');
  assert.equal(batchStatus(place(open, 'b'))?.kind, 'waiting');
  assert.equal(batchStatus(place(open, 'c')), undefined);
  // The words 'no place' tell a lost left-out entry apart from one that merely has no rebuild,
  // which gives undefined.
  const rebuildOf = (record: BatchRecord) => {
    const found = place(record, 'c');
    return found?.state === 'left-out' ? found.rebuild?.head : 'no place';
  };
  assert.equal(rebuildOf(told), 'batch-1');
  // A rebuild stands while its batch is open and after it merged. Once the batch was closed, as in
  // the next check, it stands no longer.
  assert.equal(rebuildOf(merged(told, 31, 9)), 'batch-1');
  assert.equal(rebuildOf(reopened(told, 9)), undefined);
  assert.equal(standing(open, 'a', 'a-2'), undefined);
  const receipt = place(merged(open, 31, 9), 'a');
  assert.equal(receipt?.state === 'merged' && receipt.receipt.sha, 'commit-a-1');
  assert.deepEqual(freedOfClash(open), []);
  assert.deepEqual(freedOfClash(merged(open, 31, 9)), [], 'what merged still stands in its way');
  // With a withdrawn, it is in neither the line, the batch nor the receipts, so c has nothing in
  // its way any more.
  assert.deepEqual(freedOfClash(withdraw(open, 'a')), [leftOut]);
});

test('what a combine did not take waits in line or is left out, and old entries go', () => {
  const base = opened(change('a', 1), change('b', 2), change('c', 3));
  // The second combine takes a, leaves b out for a conflict and lets c wait, so each of the three
  // members ends up somewhere else.
  const result: Combined = {
    ...all([change('a', 1)], 'batch-2'),
    leftOut: [{ change: change('b', 2), kind: 'conflict', reason: 'x' }],
    waiting: [{ taskId: 'c', head: 'c-1' }],
  };
  const next = combined(heldAt(base), result, BRANCH, 300);
  assert.deepEqual([tasksOf(next.open?.members), tasksOf(next.line)], [['a'], ['c']]);
  // The batch keeps its number and its start at 100 through a new combine, while the hold is gone.
  assert.deepEqual([next.open?.number, next.open?.hold, next.open?.at], [31, undefined, 100]);
  assert.deepEqual(
    next.leftOut.map(({ change: { taskId } }) => taskId),
    ['b'],
  );
  // JSON drops keys that are undefined and the strict comparison notices, so a cleared field must
  // be removed from the record, not set to undefined.
  assert.deepEqual(batchRecordSchema.parse(JSON.parse(JSON.stringify(next))), next);

  const done = merged(next, 31, 400);
  assert.equal(
    pruned(done, () => false, 500),
    done,
  );
  // At 48 hours after the merge at 400, the receipt, the left-out entry and the finished batch are
  // gone. c, for which the predicate answers false, keeps its place in line.
  const old = pruned(done, (task) => task !== 'c', 400 + 48 * 60 * 60_000);
  assert.deepEqual([old.receipts, old.leftOut, old.finished, tasksOf(old.line)], [[], [], [], ['c']]);
  assert.deepEqual(asChange({ ...change('a', 1), commit: 'x' }), change('a', 1));
});
