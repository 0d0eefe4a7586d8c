/*
 * Checks how a layout change is shown, queued, saved and taken back, through a shell store whose
 * home answers only the channels that a test names. The recorded calls show what reached the home,
 * while the store's layout shows what the window draws in the meantime.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type HomeAnswers, standInHome } from '../../../../test/standins/standInHome.ts';
import { DEFAULT_LAYOUT, type Layout, layoutSchema } from '../../../shared/records/layout.ts';
import { createShellStore } from './shellStore.ts';

const SAVED: Layout = { ...DEFAULT_LAYOUT, hiddenPanels: { knowledge: true }, focusedProjectId: 'a' };
const storage = { length: 0, key: () => null, getItem: () => null, setItem() {}, removeItem() {} };

const focusOn = (focusedProjectId: string) => (layout: Layout) => ({ ...layout, focusedProjectId });

function layoutOver(answers: HomeAnswers) {
  const { api, asked } = standInHome(answers);
  const store = createShellStore({ api, keySystem: 'ctrl', storage });
  return { shell: () => store.getState(), asked };
}

test('a change shows at once, and is made of what is saved, also before that was read', async () => {
  const { shell, asked } = layoutOver({
    'amx:settings:layout:get': () => SAVED,
    'amx:settings:layout:set': (layout) => layoutSchema.parse(layout),
  });
  // Neither change is awaited before the next step, so both are on their way while nothing has
  // been read yet. The first write reads SAVED before it sets, and the second builds on the first
  // one's answer.
  const first = shell().changeLayout(focusOn('b'));
  const second = shell().changeLayout((layout) => ({ ...layout, collapsedPanels: { tasks: true } }));
  assert.equal(shell().layout.focusedProjectId, 'b');
  assert.deepEqual(await Promise.all([first, second]), [true, true]);
  const wanted = { ...SAVED, focusedProjectId: 'b', collapsedPanels: { tasks: true } };
  assert.deepEqual(asked.at(-1), ['amx:settings:layout:set', wanted]);
});

test('a layout that could not be read is never written over, and a refused change is taken back', async () => {
  const answers: HomeAnswers = { 'amx:settings:layout:set': (layout) => layoutSchema.parse(layout) };
  const { shell, asked } = layoutOver(answers);
  // With no answer for the read, the write fails before setLayout is called, so the default layout
  // can't replace the saved one.
  assert.equal(await shell().changeLayout(focusOn('b')), false);
  assert.deepEqual(
    asked.map(([channel]) => channel),
    ['amx:settings:layout:get'],
  );
  delete answers['amx:settings:layout:set'];
  // A pushed layout counts as confirmed, so the next change skips the read and fails at the write
  // itself.
  shell().applyLayout(SAVED);
  assert.equal(await shell().changeLayout(focusOn('b')), false);
  assert.deepEqual(shell().layout, SAVED);
});
