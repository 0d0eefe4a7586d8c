/*
 * Checks what `TaskTurns` leaves in a task, its timeline and its kept conversations, using a test
 * service over a database. Most tests file a task, call the service and read the outcome back
 * through the task, the timeline or the archive. The last two look at storage itself: what stays
 * after removal, and which table an older or a current record is read from.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import type { ReportFacts } from '../../shared/records/taskReport.ts';
import { openInMemoryDatabase } from '../storage/database.ts';
import { taskReadTable } from '../storage/tasks/taskReadTable.ts';
import { declaredIn } from './reports.ts';

/**
 * Leaves out `hold` and `basis`, since these two decide how a way reads back.
 */
const WAY = { action: 'wait', approach: 'ask again', evidence: 'it said so', nextFact: 'the answer' };

/** What the task's newest report declares, as it reads back. */
function declared(tasks: TestTasks, id: string): ReportFacts {
  // Takes the newest report, so a test that records two sees the facts of the second only.
  const report = tasks.service.timeline(id).findLast(({ kind }) => kind === 'report');
  assert.ok(report);
  return declaredIn(report);
}

test('a report is what the work came to, with its declared facts', () => {
  const tasks = new TestTasks();
  tasks.file('a');
  const { turns } = tasks.service;
  turns.recordReport('a', 'The page loads again. It was the cache.', {
    result: { reproduced: false },
    recoveryWays: [],
  });
  // The outcome keeps the full text. As no summary was declared, it is derived from the text, here
  // its first sentence.
  assert.deepEqual(
    [tasks.task('a').outcome, tasks.task('a').outcomeSummary],
    ['The page loads again. It was the cache.', 'The page loads again.'],
  );
  assert.deepEqual(declared(tasks, 'a'), { result: { reproduced: false } });
  assert.deepEqual(tasks.service.turns.latestResult('a')?.value, { reproduced: false });
  // An empty list is not stored at all, so a reader can't mistake it for declared ways.
  assert.ok(!('recoveryWays' in (tasks.service.timeline('a').at(-1)?.data ?? {})));

  turns.recordReport('a', 'Stuck.', {
    recoveryWays: [
      { ...WAY, hold: 'repairs', basis: 'I may' },
      { ...WAY, hold: 'checks', basis: 'I may' },
    ],
  });
  // A way that holds for repairs loses its claimed basis and is marked as needing consent, while
  // one that holds for checks keeps it.
  assert.deepEqual(declared(tasks, 'a').recoveryWays, [
    { ...WAY, hold: 'repairs', needsConsent: true },
    { ...WAY, hold: 'checks', basis: 'I may' },
  ]);
  // The second report carried no result, so the one from the first is still the latest.
  assert.deepEqual(tasks.service.turns.latestResult('a')?.value, { reproduced: false });
});

test('facts that run too long are cut in the report and kept whole beside it', () => {
  const kept: string[] = [];
  // `push` returns the new length, so the first text kept gets the reference 'report-recovery 1'.
  const keepWhole = (text: string, kind: string) => `${kind} ${kept.push(text)}`;
  const long = 'x'.repeat(5_000);
  const workWait = { observation: long, cheapestWay: 'wait' };
  const checkBack = { minutes: 5, waitingFor: long };
  // The second round has nowhere to keep the whole text, and then nothing may be cut.
  for (const options of [{ keepWhole }, {}]) {
    const tasks = new TestTasks(options);
    tasks.file('a');
    tasks.service.turns.recordReport('a', 'Waiting.', { workWait, checkBack });
    const facts = declared(tasks, 'a');
    if (options.keepWhole) {
      assert.equal(facts.overflow, 'report-recovery 1');
      assert.ok((facts.workWait?.observation.length ?? 0) < 1_000);
      // Both facts are kept together, also the short ones among their fields, so the whole can be
      // restored from one text.
      assert.deepEqual(JSON.parse(kept[0] ?? ''), { workWait, checkBack });
    } else assert.deepEqual(facts, { workWait, checkBack });
  }
});

test('a conversation is kept once, and what is seen of it whenever that changed', () => {
  const tasks = new TestTasks();
  tasks.file('a');
  const use = (accountId: string, began: string | null = null) => {
    // Moves the clock by one for each use. Five uses put the opening at `now - 4` and the last
    // sight at `now`.
    tasks.now += 1;
    const seen = { provider: 'p', model: 'm', account_id: accountId, began };
    tasks.service.turns.setSessionFile('a', '/sessions/one.jsonl', seen);
  };
  use('first');
  use('first', 'resume');
  use('second');
  use('first');
  use('first');
  const { archive } = tasks.service;
  const [conversation, ...others] = archive.recordedSessions('a');
  assert.deepEqual(
    [conversation?.conversation, conversation?.opened_at, conversation?.last_at, others.length],
    ['one', tasks.now - 4, tasks.now, 0],
  );
  // Five uses give three observations: a repeat adds none, nor does a change of `began` alone, but
  // going back to the first account does.
  assert.deepEqual(
    archive.sessionObservations('a').map(({ seq, account_id }) => [seq, account_id]),
    [
      [1, 'first'],
      [2, 'second'],
      [3, 'first'],
    ],
  );
  // Without anything seen, only the token to resume with changes; no second conversation is
  // recorded.
  tasks.service.turns.setSessionFile('a', '/sessions/two.jsonl');
  assert.equal(archive.recordedSessions('a').length, 1);
  assert.equal(tasks.task('a').sessionFile, '/sessions/two.jsonl');
});

test('a hold until a time ends with the next turn that the crewmate is given', () => {
  const tasks = new TestTasks();
  tasks.file('a', { status: 'active' });
  tasks.file('closed');
  tasks.close('closed');
  const { turns } = tasks.service;
  assert.deepEqual(turns.hold('closed', 99, 'later'), { ok: false });
  assert.deepEqual(turns.hold('a', 99, 'later'), { ok: true });
  // The task is idle from here, so the change to running below is a real one. `setActivity` does
  // nothing where the activity stays the same.
  turns.markIdle('a', 50);
  assert.deepEqual([tasks.task('a').gate?.until, tasks.task('a').idleSince], [99, 50]);
  turns.setActivity('a', 'running');
  // Being given a turn clears both the hold and the idle time, because this turn is not a nudge.
  assert.deepEqual([tasks.task('a').gate, tasks.task('a').idleSince], [null, null]);
  assert.deepEqual(
    tasks.service.timeline('a').map(({ text }) => text),
    ['created "Task a"', 'held - later', 'no longer held'],
  );
  assert.equal(turns.setActivity('closed', 'running'), false);
});

test('what is removed for good leaves nothing behind but its numbers', () => {
  const tasks = new TestTasks();
  const { service, changes } = tasks;
  tasks.file('failed', { shape: { kind: 'fix', basis: 'x' } });
  service.archive.discardFailedSpawn('failed');
  // Discarding again must do no harm: the newest change is still the one that names the removed
  // task.
  service.archive.discardFailedSpawn('failed');
  assert.deepEqual(changes.at(-1), { seq: 2, taskIds: [], events: [], removed: ['failed'] });
  tasks.file('a');
  // An empty object still counts as something seen, so a conversation is recorded and the purge
  // has more than the task to remove.
  service.turns.setSessionFile('a', 'one', {});
  service.capture.openAsk({ id: 'm', text: 'Hello' });
  service.capture.attachAsk('m', 'a', { via: 'host:fallback' });
  assert.equal(service.archive.purge(), 1);
  assert.deepEqual(changes.at(-1)?.removed, ['a']);
  // These tables may keep rows. Any other table with a row left in it fails the test, including
  // one added later.
  const kept = new Set(['projects', 'settings', 'schema_migrations', 'sequences', 'sqlite_sequence']);
  const tables = tasks.db.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all();
  const left = tables
    .map(({ name }) => String(name))
    .filter((name) => !kept.has(name) && tasks.db.prepare(`SELECT 1 FROM ${name}`).get());
  assert.deepEqual(left, []);
  // The two removed tasks used up the first two numbers, and these are not given out again.
  assert.equal(tasks.file('next').key, 'SCR-3');
});

test('a record of any age says where its tasks are read', () => {
  assert.deepEqual(
    [16, undefined].map((version) => taskReadTable(openInMemoryDatabase(version))),
    ['tasks', 'task_records'],
  );
});
