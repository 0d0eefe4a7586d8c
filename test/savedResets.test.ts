import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as passes } from 'node:timers/promises';
import { StandInCodex, signCodexInAs } from './standins/codex.ts';
import { openWindow } from './standins/homeWindow.ts';
import { accountFolder, saveAccounts } from './standins/savedAccounts.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';
import { Vendors } from './standins/vendors.ts';

/**
 * This runs as a process of its own, so it can be killed without any chance to tidy up and without
 * ending the test.
 */
const resetUse = join(import.meta.dirname, 'standins', 'resetUse.ts');

test('an app that is killed in the middle of a use finishes it later, and one reset is gone', async (t) => {
  const folder = testFolder(t);
  const codex = new StandInCodex(folder, { breaksOff: 'hangs' });
  const vendors = await Vendors.start(t);
  vendors.accounts.set('codex-work', { left: [0, 12], savedResets: 2 });
  const work = { id: 'Work', providerId: 'openai-codex', key: 'codex-work', refresh: 'r', owner: 'own' };
  saveAccounts(folder, [work]);
  signCodexInAs(join(accountFolder(folder, work), 'codex'), 'own');
  const { PATH } = process.env;
  process.env.PATH = [codex.bin, PATH].join(delimiter);
  t.after(() => {
    process.env.PATH = PATH;
  });

  const app = spawn(process.execPath, [resetUse, folder, 'Work'], { stdio: 'inherit' });
  t.after(() => app.kill('SIGKILL'));
  // The kill has to fall after codex has spent the reset and before the app is done with it. The
  // check of exitCode stops the loop if the app ends early, when the count might never come.
  while (codex.service.spent.length === 0) {
    assert.equal(app.exitCode, null);
    await passes(50);
  }
  // The exit is awaited, so that the killed app and the new home never work on the folder at the
  // same time.
  app.kill('SIGKILL');
  await once(app, 'exit');
  codex.set({ breaksOff: undefined });

  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  await home.core.dispatch('amx:quota:refresh', []);
  const { window, person, until, press } = await openWindow(t, home);
  window.push('amx:keyboard:command', { command: 'settings.open' });
  await until(
    `[...document.querySelectorAll('button, a')].find((each) => each.textContent.includes('Intelligence'))`,
  );
  await press('Intelligence');
  await until(`document.querySelectorAll('.account-meter').length === 2`);
  await until(`document.querySelector('.account-row').textContent.includes('2 saved resets')`);
  await person.read(`document.querySelector('.account-row [aria-haspopup=menu]').click()`);
  const item = `[...document.querySelectorAll('[role=menuitem]')].find((each) => each.textContent === 'Use a saved reset')`;
  await until(item);
  await person.read(`${item}.click()`);
  // One of the two lines comes from the killed app, the other from this click. Codex began with
  // two resets and ends with one left and one spent, and the lines are identical, so the Set has
  // one member: the second try repeated the first.
  await home.until(() => codex.service.asked.filter((line) => line.includes('consume')).length === 2);
  await until(`!document.querySelector('[data-connect-aside]')`);
  const { resets, spent, asked } = codex.service;
  assert.deepEqual([resets, spent.length], [1, 1]);
  assert.equal(new Set(asked.filter((line) => line.includes('consume'))).size, 1);
});

test('an account that uses its saved resets by itself spends one, whatever breaks off in between', async (t) => {
  const folder = testFolder(t);
  const codex = new StandInCodex(folder, { breaksOff: 'dies' });
  const vendors = await Vendors.start(t);
  const work = { id: 'Work', providerId: 'openai-codex', key: 'codex-work', refresh: 'r', owner: 'own' };
  const spent = { left: [50, 0], savedResets: 2 } as const;
  vendors.accounts.set(work.key, spent);
  saveAccounts(folder, [work]);
  signCodexInAs(join(accountFolder(folder, work), 'codex'), 'own');
  const { PATH } = process.env;
  process.env.PATH = [codex.bin, PATH].join(delimiter);
  t.after(() => {
    process.env.PATH = PATH;
  });

  const first = await TalkingHome.start(folder);
  await first.core.dispatch('amx:accounts:use-saved-resets', ['Work', true]);
  // Turning the setting on spends nothing yet; the use begins with the quota refresh that follows.
  assert.deepEqual(codex.service.spent, []);
  await first.core.dispatch('amx:quota:refresh', []);
  await first.until(() => codex.service.spent.length === 1);
  await first.core.dispose();

  codex.set({ breaksOff: undefined });
  const next = await TalkingHome.start(folder);
  t.after(() => next.core.dispose());
  await next.core.dispatch('amx:quota:refresh', []);
  await next.until(() => codex.service.asked.filter((line) => line.includes('consume')).length === 2);
  // The vendor now reports full quota again and one reset left. Three more refreshes must leave
  // that reset alone, and the counts below stay at 1 and 1.
  vendors.accounts.set(work.key, { left: [50, 100], savedResets: 1 });
  for (let turn = 0; turn < 3; turn += 1) await next.core.dispatch('amx:quota:refresh', []);
  const { resets, spent: keys, asked } = codex.service;
  assert.deepEqual([resets, keys.length], [1, 1]);
  assert.equal(new Set(asked.filter((line) => line.includes('consume'))).size, 1);
});
