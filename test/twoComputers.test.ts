/*
 * Runs two whole apps side by side and joins the second to the first by a link. The link is read
 * from the devices page of the first and typed into the opening gate of the second; an account
 * added and a card closed in the second must then show in the first. Last, the first cuts the
 * second off, which makes that app ask to quit. Both sides are checked after the steps that
 * concern both, since each window learns of them in its own time.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { makePages } from '../scripts/pages.ts';
import { openApp } from '../src/main/openApp.ts';
import { ChromiumWebView } from '../src/main/webview/chromium/webView.ts';
import { PATIENCE_MS } from './standins/patience.ts';
import { Person } from './standins/person.ts';
import { testFolder, testHost } from './standins/testCore.ts';

/** The whole app of one computer, with somebody at its window. */
async function computer(t: TestContext, pages: string) {
  // Browser profile and data both lie in a folder made for this call, so the two computers share
  // nothing on disk.
  const folder = testFolder(t);
  const webView = new ChromiumWebView({ profile: join(folder, 'browser'), headless: true, log: () => {} });
  const host = async () => testHost(join(folder, 'data'));
  const app = await openApp({ webView, packaged: true, pages, host, openPage: async () => {} });
  t.after(() => app.close());
  // The window is looked up only after the start is complete, and the assert stops the test if
  // there is none.
  await app.started;
  const [window] = webView.windows;
  assert(window);
  const person = new Person(window);
  const until = async (expression: string) => {
    const end = performance.now() + PATIENCE_MS;
    // Promise.resolve lets an expression be a plain value or a promise. A read that fails, as it
    // may while a page is changing, counts as not yet rather than ending the test.
    const isSo = () => person.read(`Promise.resolve(${expression}).then(Boolean)`).catch(() => false);
    while (!(await isSo())) {
      assert(performance.now() < end, `never: ${expression}`);
      await delay(50);
    }
  };
  // Waits and clicks in one: a missing element gives null and is asked for again, and the first
  // one found is clicked and ends the wait. The selector stands in single quotes, so it must not
  // contain one.
  const press = (selector: string) =>
    until(`(() => { const found = document.querySelector('${selector}'); found?.click(); return found; })()`);
  return { app, person, until, press };
}

test('a window joins at its first start, gives the steerwright there an account, and is cut off again', async (t) => {
  const pages = await makePages();
  const [home, view] = await Promise.all([computer(t, pages), computer(t, pages)]);
  await home.press('[data-key-command="settings.open"]');
  await home.press('[data-settings-tab=devices]');
  await home.press('.setting-group-head button');
  await home.until(`document.querySelector('[data-device-link] code')`);
  const link = await home.person.read(`document.querySelector('[data-device-link] code').textContent`);

  await view.press('[data-gate-choice=running]');
  await view.until(`document.querySelector('.gate-link-field input')`);
  await view.person.read(`document.querySelector('.gate-link-field input').focus()`);
  // Inserted as typing would be, with an input event, so the page notices the text; setting the
  // value alone would send none.
  await view.person.read(`document.execCommand('insertText', false, ${JSON.stringify(link)})`);
  await view.person.press('Enter');
  await view.until(`ambrovex.devices.thisMac().then(({ contact }) => contact === 'in-reach')`);
  await home.until(`document.querySelector('[data-device-row][data-controlling]')`);

  // The gate asks no more where the steerwright lives, only what it thinks with.
  await view.until(
    `document.querySelector('[data-first-run-gate=open]') && !document.querySelector('[data-gate-choice]')`,
  );
  // The reply to the prompt is set up before the account is added, because the key is asked for
  // while add is still running. Afterwards end takes the listener away.
  await view.person.read(`(async () => {
    const end = ambrovex.auth.onPrompt(({ promptId }) => void ambrovex.auth.promptReply(promptId, 'xai-key-123456789'));
    await ambrovex.accounts.add('xai', 'api_key', { signInId: 'window-1' });
    end();
  })()`);
  for (const { until } of [view, home]) await until(`!document.querySelector('[data-first-run-gate=open]')`);
  // What is answered in one window is gone from the other.
  await view.until(`ambrovex.cards.list().then(([card]) => card && ambrovex.cards.close(card.id))`);
  await home.until(`ambrovex.cards.list().then(({ length }) => length === 0)`);

  await home.press('[data-device-row][data-controlling] button');
  // The first button only raises a question; this one answers it.
  await home.press('.devices-question button[data-danger]');
  assert.deepEqual(await view.app.quitAsked, {}, 'it starts again, as its own home');
  await home.until(`!document.querySelector('[data-device-row][data-controlling]')`);
});
