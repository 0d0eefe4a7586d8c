import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import type { TypedWake } from '../wakes/wake.ts';
import { BuildRows } from './buildRows.ts';
import { type HeldOf, holdCall } from './heldCalls.ts';

const ROW: Omit<HeldOf<'build'>, 'id'> = {
  kind: 'build',
  call: 'Work on issue #7',
  place: 'GitHub',
  issue: 7,
  issueUrl: 'https://github.com/acme/web/issues/7',
  start: 'reproduce',
  title: 'The lamp flickers',
  goal: 'It stays lit',
  why: 'Two people wrote so',
};

function rowsHome() {
  const tasks = new TestTasks();
  tasks.file('r', { shape: { unsafe_data_reader: true } });
  const wakes: TypedWake[] = [];
  const told: string[] = [];
  const state = { refuses: false, dies: false };
  const rows = new BuildRows({
    tasks: tasks.service,
    intake: {
      // Files into the same store that BuildRows searches and keeps the shape it is given, which
      // is how a repeated answer finds the earlier task.
      plan: async ({ title, shape = {} }) => {
        if (state.refuses) throw new Error('The project is gone.');
        return tasks.file(`filed-${tasks.service.list().length}`, { title, shape });
      },
    },
    forgeFor: () => undefined,
    start: async () => {
      // Throws once the task is filed but before an outcome is recorded, as if the app ended
      // between the two.
      if (state.dies) throw new Error('The app ends');
    },
    present() {},
    notify: (wake) => void wakes.push(wake),
    tell: (text) => void told.push(text),
    now: () => tasks.now,
  });
  const kept = holdCall(tasks.service, 'r', ROW) as HeldOf<'build'>;
  const outcome = () => tasks.task('r').delivery?.writeAsks?.[0]?.outcome;
  return { tasks, rows, kept, outcome, state, wakes, told };
}

test('a row whose filing was cut off is answered again, and its work is filed once', async () => {
  const { tasks, rows, kept, outcome, state, wakes } = rowsHome();
  state.dies = true;
  await assert.rejects(rows.answer('r', kept, 'start'), /The app ends/);
  // No outcome means that the row is still open, although its task already exists.
  assert.equal(outcome(), undefined);
  state.dies = false;
  await rows.answer('r', kept, 'start');
  const filed = tasks.service.list().filter(({ title }) => title === ROW.title);
  assert.equal(filed.length, 1);
  assert.partialDeepStrictEqual(outcome(), { kind: 'answered', started: true });
  // Both answers send the wake, since notify runs before start, so the two must carry the same
  // once.
  assert.equal(new Set(wakes.map(({ once }) => once)).size, 1);
});

test('two rows from one issue are two tasks', async () => {
  const { tasks, rows, kept } = rowsHome();
  const next = holdCall(tasks.service, 'r', { ...ROW, title: 'The lamp hums' }) as HeldOf<'build'>;
  await rows.answer('r', kept, 'later');
  await rows.answer('r', next, 'later');
  const filed = tasks.service.list().flatMap(({ shape, title }) => (shape?.issue ? title : []));
  assert.deepEqual(filed.sort(), [ROW.title, next.title]);
});

test('a row that can not be filed says so', async () => {
  const { rows, kept, outcome, state, told } = rowsHome();
  state.refuses = true;
  await rows.answer('r', kept, 'later');
  assert.deepEqual(outcome(), { kind: 'refused', why: 'The project is gone.' });
  assert.deepEqual(told, ['Did not file “The lamp flickers”.']);
});
