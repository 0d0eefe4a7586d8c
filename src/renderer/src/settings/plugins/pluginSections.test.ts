/*
 * Opens a plugin's section in Settings and checks that its tab follows `devices`, that its frame
 * fills the space, that it asks for its data, and that Escape inside it closes Settings. `reads`
 * counts the feed calls on the test's side, while `asking` on the page collects the frames that
 * have sent a request.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage } from '../../../../../test/standins/page.ts';

let reads = 0;
const stage = new PageStage(CALM, {
  'amx:feed:recent': () => {
    reads += 1;
    return [{ kind: 'ok', text: 'Merged it', at: 1 }];
  },
  'amx:tasks:board': () => ({ seq: 1, at: 0, projects: [], tasks: [], links: [] }),
  'amx:cards:list': () => [],
});
after(() => stage.close());

test("a plugin's section stands under a tab of its own, and shows what the plugin reads", async () => {
  const { window, person, until } = await stage.open('panel-gallery', '?section=activity');
  window.push('amx:keyboard:command', { command: 'settings.open' });
  const tab = `document.querySelector('[data-settings-tab="activity"]')`;
  await until(`${tab}?.previousElementSibling.dataset.settingsTab === 'devices'`);
  // Taken before the tab is opened, so that reads made earlier don't count for the section.
  const before = reads;
  // Has to listen before the click, or the frame's first request could be missed.
  await person.read(`(window.asking = new Set(), addEventListener('message', ({ source, data }) => {
    if (data.type === 'request') asking.add(source);
  }), true)`);
  await person.click('[data-settings-tab="activity"]');
  const frame = `document.querySelector('[data-settings-frame="activity"] iframe')`;
  await until(`${frame}?.getBoundingClientRect().height === innerHeight - 120`);
  // Until its page is there, the frame would lose the keyboard again.
  await until(`asking.has(${frame}.contentWindow)`);
  // The count lives in the test and not in the page, so `until` can't wait for it.
  while (reads === before) await new Promise((resolve) => setTimeout(resolve, 50));
  assert.equal(await person.read(`${tab}.getAttribute('aria-selected')`), 'true');
  // Puts the keyboard inside the frame, so Escape has to find its way out from there.
  await person.click('[data-settings-frame] iframe');
  await person.press('Escape');
  await until(`!document.querySelector('.settings')`);
});
