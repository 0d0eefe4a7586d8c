/*
 * Checks that an early ask is kept for the first body that listens, while an early focus is lost.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { onPanelAsk, onPanelFocus, pushPanelAsk, pushPanelFocus } from './panelAsks.ts';

test('what is asked of a panel before it is drawn waits for its first body; the keyboard waits for none', async () => {
  const heard: string[] = [];
  const hear = (body: string) => () => heard.push(body);
  pushPanelAsk('clock', 'search', 'key');
  pushPanelFocus('clock');
  const end = onPanelAsk('clock', ({ name, via }) => heard.push(`${name}:${via}`));
  const endFocus = onPanelFocus('clock', hear('focus'));
  assert.deepEqual(heard, []);
  // `onPanelAsk` hands kept asks over in a microtask queued before this one, so `search` has been
  // heard when the test goes on.
  await Promise.resolve();
  onPanelAsk('clock', hear('second'))();
  assert.deepEqual(heard, ['search:key']);
  pushPanelAsk('clock', 'add', 'click');
  pushPanelFocus('clock');
  assert.deepEqual(heard, ['search:key', 'add:click', 'focus']);
  end();
  endFocus();
});
