/*
 * Checks the feed of lines by recording events into an in-memory database and reading them back
 * through `recent`. The tests cover the key shown for a task, the single line that a run rewrites
 * or withdraws, and the cap on how many lines stay.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { wordedLine } from '../../shared/i18n/said.ts';
import { ACTIVITY_LINES_MAX, ActivityStore } from './activityStore.ts';
import { openInMemoryDatabase } from './database.ts';

test('lines read back as they were written, each with the key that its task has now', () => {
  const db = openInMemoryDatabase();
  db.exec("INSERT INTO tasks (id, key, status, created_at) VALUES ('t1', 'SCR-1', 'open', 1)");
  db.exec(
    "INSERT INTO activity_lines (at, kind, text, task_key) VALUES (1, 'ok', 'From an older release', 'OLD-1')",
  );
  const store = new ActivityStore(db, () => 50);
  store.record({
    type: 'task_started',
    taskId: 't1',
    title: 'Mend the cart',
    machineId: 'local',
    crewmate: 'one',
  });
  store.record({ type: 'assistant_delta', taskId: 't1', text: 'Opening' });
  store.record({ type: 'steerwright_note', text: 'Automation turned on' });
  // The store isn't told of the new key: `recent` joins `tasks` at each read, so lines already
  // written show it too.
  db.exec("UPDATE tasks SET key = 'WEB-4'");

  // The delta left no line, so `more` is empty. The row inserted by hand names no task id and
  // falls back to its own `task_key`.
  const [old, started, note, ...more] = new ActivityStore(db).recent();
  assert.deepEqual(more, []);
  assert.deepEqual([old?.kind, old?.taskKey], ['ok', 'OLD-1']);
  assert.deepEqual([started?.at, started?.taskKey, started?.said?.m], [50, 'WEB-4', 'feedStarted']);
  assert.equal(started && wordedLine(started), started?.text);
  assert.deepEqual(note, { kind: 'info', text: 'Automation turned on', at: 50 });
});

test('a run rewrites its one line in place and can take it back', () => {
  const db = openInMemoryDatabase();
  const store = new ActivityStore(db);
  const step = (id: string, text: string) => store.record({ type: 'personalized', text, run: { id } });
  const texts = () => store.recent().map(({ text }) => text);
  step('theme', 'Theme: light');
  step('size', 'Size: 110%');
  // The conflict on `run_id` updates kind, text and words but neither `id` nor `at`, so the theme
  // stays ahead of the size.
  step('theme', 'Theme: dark');
  assert.deepEqual(texts(), ['Theme: dark', 'Size: 110%']);
  store.record({ type: 'personalized', text: '', run: { id: 'theme', withdrawn: true } });
  assert.deepEqual(texts(), ['Size: 110%']);
});

test('only the newest lines are held', () => {
  const db = openInMemoryDatabase();
  const store = new ActivityStore(db);
  // Inside a transaction `writeSoon` runs its work at once, so 302 lines cost one commit.
  db.transaction(() => {
    for (let line = 1; line <= ACTIVITY_LINES_MAX + 2; line += 1) {
      store.record({ type: 'steerwright_note', text: `line ${line}` });
    }
  });
  const lines = store.recent();
  assert.deepEqual([lines.length, lines[0]?.text], [ACTIVITY_LINES_MAX, 'line 3']);
});
