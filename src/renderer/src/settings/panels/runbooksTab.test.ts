/*
 * Drives the runbooks section of Settings with keys against a stage that keeps the list in
 * `runbooks` and the folder requests in `opened`. Two answers fail on purpose, so that the page
 * has to show their words. Later the list is changed behind the page's back, and the test checks
 * what makes the page read it again. The counts such as '1 on · 1 off' depend on the switches
 * pressed before.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage } from '../../../../../test/standins/page.ts';
import type { RunbookView } from '../../../../shared/records/runbook.ts';

/**
 * `more` is spread last, so it wins over the defaults: `source: 'yours'` replaces 'builtin'.
 */
const view = (id: string, more: Partial<RunbookView> = {}): RunbookView => ({
  ...{ id, name: id, description: `What ${id} says.`, author: 'Ambrovex', enabled: true, source: 'builtin' },
  ...more,
});
let runbooks: RunbookView[] = [view('Workflows'), view('Naming')];
const opened: unknown[] = [];
const stage = new PageStage(CALM, {
  'amx:cards:list': () => [],
  'amx:settings:runbooks:get': () => runbooks,
  'amx:settings:runbooks:set': (id, on) => {
    // Thrown before the list is touched, so `Naming` is still on after the refusal.
    if (id === 'Naming') throw new Error('Naming is not available.');
    runbooks = runbooks.map((one) => (one.id === id ? { ...one, enabled: on } : one));
    return runbooks;
  },
  'amx:app:open-runbook-folder': (id) => {
    // Noted before the throw, so a request that fails is counted too.
    opened.push(id);
    if (id === null) throw new Error('The system could not open this folder. Try again.');
    return { ok: true };
  },
});
after(() => stage.close());

test('runbooks are turned on and off, looked at and asked for, by keys alone', async () => {
  const { window, person, until } = await stage.open('window', '', { width: 960, height: 720 });
  await person.read('document.querySelector("textarea").focus()');
  window.push('amx:keyboard:command', { command: 'settings.runbooks' });
  const at = (name: string, what = 'button') => `document.querySelector('[data-setting="${name}"] ${what}')`;
  const says = (words: string) =>
    until(`document.querySelector('.settings-panel')?.innerText.includes(${JSON.stringify(words)})`);
  await says('2 on');
  await says('You have no runbooks of your own yet.');

  await person.read(`${at('runbook-Workflows', '[role=switch]')}.focus()`);
  await person.press(' ');
  // Both began on, and `Workflows` has just been turned off.
  await says('1 on · 1 off');
  await person.read(`${at('runbook-Naming', '[role=switch]')}.focus()`);
  await person.press(' ');
  await says('Naming is not available.');
  assert.equal(runbooks.find(({ id }) => id === 'Naming')?.enabled, true);

  await person.read(`${at('runbook-Workflows')}.focus()`);
  await person.press('Enter');
  // The folder row belongs to no single runbook and asks with null, which the stage refuses.
  await person.read(`${at('runbooks-folder')}.focus()`);
  await person.press('Enter');
  await says('The system could not open this folder. Try again.');
  assert.deepEqual(opened, ['Workflows', null]);

  runbooks = [
    ...runbooks,
    view('mine', { source: 'yours', enabled: false, error: 'runbook.json can not be used.' }),
  ];
  // Replacing the variable tells the page nothing; this event makes it read the list again.
  window.push('amx:runbooks:changed', { ok: true });
  await says('runbook.json can not be used.');
  // A runbook with an error gets no switch. It is left out of the counts as well, or the next line
  // would wait for 2 off.
  assert.equal(await person.read(`${at('runbook-mine', '[role=switch]')} === null`), true);
  await says('1 on · 1 off');
  runbooks = [...runbooks, view('by-hand', { source: 'yours' })];
  // No event is pushed this time: the window's focus alone has to bring the new list.
  await person.read(`window.dispatchEvent(new Event('focus'))`);
  await says('What by-hand says.');

  await person.read(`document.querySelector('.runbooks-examples button').focus()`);
  await person.press('Enter');
  await until(`document.querySelector('textarea')?.value.startsWith('Give every crewmate a skill')`);
  await window.close();
});
