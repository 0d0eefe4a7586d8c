/*
 * Checks that task records come through export and import unchanged, that a conflicting import is
 * refused whole, and that malformed text is refused with a message that tells what is wrong.
 * `filled()` gives the tests their records. Exports are compared as text at the fixed time 7,
 * which works because equal records at an equal time give equal lines.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { exportTaskRecords, parseTaskExport } from './taskExport.ts';

const seen = { file: '/said/one.jsonl', computer: 'Ship', provider: 'openai', model: 'gpt' };

/** Tasks with everything that a record of them can hold. */
function filled(): TestTasks {
  const tasks = new TestTasks();
  const projectId = tasks.addRepo('r', 'SHIP');
  tasks.file('a', { repoId: 'r', projectId, prompt: 'Sail' });
  // The shape names the key of "a", so "a" has to be filed first.
  tasks.file('b', { repoId: 'r', projectId, shape: { escalate_from: tasks.task('a').key } });
  tasks.service.graph.link('a', 'b', 'blocks', 'captain');
  tasks.service.capture.openAsk({ id: 'ask', text: 'Sail on' });
  tasks.service.turns.setSessionFile('a', '/said/one.jsonl', seen);
  return tasks;
}

test('an export read into another record gives the same export again', () => {
  const from = filled();
  const text = exportTaskRecords(from.service, 7);
  const to = new TestTasks();
  to.service.archive.importRecords(parseTaskExport(text));
  assert.equal(exportTaskRecords(to.service, 7), text);
  assert.deepEqual(to.task('a'), from.task('a'));
  assert.deepEqual(to.changes.at(-1)?.taskIds, ['a', 'b']);
  // The same observation once more adds nothing, which shows that the import brought the first one
  // along.
  to.service.turns.setSessionFile('a', '/said/one.jsonl', seen);
  assert.equal(to.service.archive.sessionObservations('a').length, 1);
  // Another record numbered its own lines already.
  const busy = new TestTasks();
  // Filing "c" takes up line numbers before the import, so only the texts of the lines are
  // compared here, not whole exports.
  busy.file('c');
  busy.service.archive.importRecords(parseTaskExport(text));
  const lines = (tasks: TestTasks) => tasks.service.timeline('a').map(({ text: said }) => said);
  assert.deepEqual(lines(busy), lines(from));
});

test('an import that would touch what is there changes nothing', () => {
  const tasks = filled();
  const before = exportTaskRecords(tasks.service, 7);
  const changes = tasks.changes.length;
  const bundle = parseTaskExport(before);
  assert.throws(() => tasks.service.archive.importRecords(bundle), /task "a" already exists/);
  assert.deepEqual([exportTaskRecords(tasks.service, 7), tasks.changes.length], [before, changes]);
  const other = new TestTasks();
  // Another project already holds the key SHIP, so the clash is over the key and not over a task's
  // id.
  other.addRepo('else', 'SHIP');
  assert.throws(() => other.service.archive.importRecords(bundle), /project key SHIP belongs to "/);
  // The later "tasks" entry replaces the one from the bundle. `parseTaskExport` lets any string be
  // a column name, so the import itself has to turn this one down.
  const hostile = new Map([...bundle.rows, ['tasks', [{ 'id") VALUES (1); --': 1 }]]]);
  assert.throws(() => new TestTasks().service.archive.importRecords({ ...bundle, rows: hostile }), /refused/);
});

test('a file that isn’t a whole export says where', () => {
  const header = (tasks: number) =>
    JSON.stringify({
      ...{ kind: 'header', format: 1, exportedAt: 1 },
      counts: { projects: 0, tasks, events: 0, links: 0, asks: 0 },
    });
  // Empty text loses its one blank line before the loop, so it fails for want of a header and not
  // as bad JSON. A header that declares 1 task with no rows after it fails only in the final
  // count.
  const cases = [
    ['', /^No header line$/],
    ['{"kind":"task"}', /^Line 1: a row before the header$/],
    [`${header(0)}\n{`, /^Line 2: not JSON$/],
    [header(1), /declares 1 tasks, the file holds 0/],
    [`${header(0)}\n${header(0)}`, /a second header/],
  ] as const;
  // The text goes along as the assertion's message, so a failure shows which case it was.
  for (const [text, message] of cases) assert.throws(() => parseTaskExport(text), { message }, text);
});

test('a task’s conversations count with the files of an earlier release, and purging takes them all', (t) => {
  const { service } = filled();
  const folder = testFolder(t);
  for (const name of ['one.jsonl', 'older.jsonl', 'notes.txt']) writeFileSync(join(folder, name), '');
  // "one" is both recorded and in the folder, yet is listed once; "older" is known only from its
  // file, and notes.txt is left out.
  assert.deepEqual(
    service.archive.sessions('a', folder, 'Ship').map(({ conversation, current }) => [conversation, current]),
    [
      ['one', true],
      ['older', false],
    ],
  );
  assert.equal(service.archive.purge(), 2);
  assert.deepEqual(service.archive.recordedSessions('a'), []);
});
