/*
 * Moves the Activity panel from the left rail to the right one by keyboard, in a window on a real
 * core, and follows that move into the feed and the stored layout. The first home is then disposed
 * and a second one started on the same folder, which has to report an equal layout and draw the
 * panel on the right.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

const ON_RAIL = (side: string) =>
  `document.querySelector('[data-rail="${side}"] > [data-side-panel="activity"]')`;

test('panels stay where they were put, over a restart, and Activity says where that is', async (t) => {
  const model = await ModelServer.start();
  t.after(() => model.close());
  const folder = testFolder(t);
  const home = await TalkingHome.start(folder, `${model.url}/v1`);
  const { person, until } = await openWindow(t, home);
  await until(ON_RAIL('left'));
  // The shortcut acts on the panel that has the focus, so its toggle is focused before the keys
  // are pressed.
  await person.read(`${ON_RAIL('left')}.querySelector('[aria-expanded]').focus()`);
  await person.press('Alt+ArrowRight');
  await until(ON_RAIL('right'));
  await home.until(() => home.events.some(({ type }) => type === 'personalized'));
  const lines = await home.core.dispatch('amx:feed:recent', []);
  assert.match(lines.at(-1)?.text ?? '', /Activity moved to the right rail, bottom$/);
  const { layout } = await home.core.dispatch('amx:shell:preferences', []);
  // The layout is read before this, as the value to compare with, and the folder is released
  // before the next home opens it.
  await home.core.dispose();

  const later = await TalkingHome.start(folder);
  t.after(() => later.core.dispose());
  assert.deepEqual((await later.core.dispatch('amx:shell:preferences', [])).layout, layout);
  const again = await openWindow(t, later);
  await again.until(ON_RAIL('right'));
});
