/*
 * Drives the automation panel on a staged page whose channel handlers answer from this module's
 * own variables. The list handler reads `rules` when it is called, so the test swaps that variable
 * first and then pushes a changed event to make the page see the new list. Requests to change a
 * setting are gathered in `changes`, which the test compares after pressing keys inside the
 * panel's frame. The stage is closed once the tests are over.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { automationRule } from '../../../test/standins/automationRule.ts';
import { untilInFrame } from '../../../test/standins/frameDocuments.ts';
import { CALM, PageStage } from '../../../test/standins/page.ts';

/**
 * Holds just a brought rule at first, and with this list the panel must stay away.
 */
let rules = [automationRule('heartbeat', { name: 'Waiting work', brought: true })];
const changes: unknown[] = [];
const stage = new PageStage(CALM, {
  'amx:cards:list': () => [],
  'amx:projects:list': () => [],
  'amx:automation:list': () => ({ state: 'ready', rules, events: [] }),
  'amx:plugins:settings:change': (change) => {
    // The request is recorded and accepted, but `rules` stays as it was, so a later list still
    // gives tides in its old state.
    changes.push(change);
    return { ok: true };
  },
});
after(() => stage.close());

test('the panel comes with the first automation, and has it paused and opened in Settings', async () => {
  const { window, person, until } = await stage.open('window');
  await until(`document.querySelector('[data-side-panel]')`);
  const panel = `document.querySelector('[data-side-panel="automation"]')`;
  assert.equal(await person.read(`Boolean(${panel})`), false, 'a runbook alone brings no panel');
  // The old list is spread in last, which makes three rows: tides, red and heartbeat. The next run
  // of tides lies a minute ahead, so its row has a date to show.
  rules = [
    automationRule('tides', { name: 'Tides', nextFire: Date.now() + 60_000 }),
    automationRule('red', { name: 'Red runs', failing: { since: 0, reason: 'GitHub answered 502.' } }),
    ...rules,
  ];
  window.push('amx:automation:changed', { ok: true });
  await until(panel);
  const within = (expression: string) => untilInFrame('[data-automations]', `Boolean(${expression})`);
  await within(`document.querySelectorAll('[data-automation]').length === 3`);
  await within(`/Next: /.test(document.querySelector('[data-automation=tides]').innerText)`);
  await within(`document.querySelector('[data-automation=red][data-failing]').innerText.includes('502')`);

  window.push('amx:keyboard:command', { command: 'regions.right' });
  await person.read(`${panel}.querySelector('iframe').focus()`);
  await person.press('Tab');
  await within(`document.activeElement.matches('[data-automation=tides] button')`);
  await person.press('Enter');
  await within(`true`);
  // The key press crosses from the frame to the handler asynchronously, so look again every 20 ms
  // until the request has been recorded.
  while (changes.length === 0) await new Promise((resolve) => setTimeout(resolve, 20));
  assert.deepEqual(changes, [
    { extensionId: 'automation', name: 'automation-state', value: { id: 'tides', state: 'paused' } },
  ]);
  for (let steps = 0; steps < 3; steps += 1) await person.press('Tab');
  await person.press('Enter');
  await until(
    `document.querySelector('[role=tab][aria-selected=true]')?.dataset.settingsTab === 'automation'`,
  );
});
