/*
 * Drives the automation settings by keyboard in a staged page, against a small home kept in
 * memory. The stage's handlers read and replace `rules` and `jobs` and record requests in `saves`.
 * A handler that changes something then calls `tell`, which each test points at its own window so
 * that the page hears of it. Assertions look at both ends: the words and the focus in the page,
 * and the arrays behind the handlers. Both tests share one stage and these variables, so whatever
 * a test needs there has to be set before its page opens.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { automationRule } from '../../../../../test/standins/automationRule.ts';
import { CALM, PageStage, type ShownPage } from '../../../../../test/standins/page.ts';
import type { AutomationRule, AutomationSave } from '../../../../shared/records/automation.ts';
import type { KeptJobView } from '../../../../shared/records/keptJob.ts';

const NOW = Date.now();
/**
 * Only "idea" is given a state here, draft. The first test expects the other three to be counted
 * in "3 active", so adding a rule or changing a state shifts that number.
 */
let rules: AutomationRule[] = [
  automationRule('morning', { name: 'Morning round', nextFire: NOW + 3_600_000 }),
  automationRule('red', {
    name: 'Red runs',
    spec: {
      kind: 'event',
      integration: 'github',
      event: 'workflow_run_failed',
      filter: { repository: 'a/b' },
    },
    when: 'A workflow run fails on GitHub: a/b',
    failing: { since: NOW, reason: 'GitHub answered 502.' },
  }),
  automationRule('idea', {
    state: 'draft',
    captainRequested: false,
    prompt: 'Sum up the week',
    spec: { kind: 'every', minutes: 120 },
  }),
  automationRule('heartbeat', { name: 'Waiting work', brought: true, spec: { kind: 'every', minutes: 1 } }),
];
const saves: AutomationSave[] = [];
const job = (id: string): KeptJobView => ({
  ...{ id, label: `Backup ${id}`, computer: null, computerName: 'Harbour', account: 'sam' },
  ...{ task: 't1', key: 'WEB-1', at: NOW },
});
/**
 * Stays empty through the first test; the second fills it before opening its page.
 */
let jobs: KeptJobView[] = [];
/** What the next removal of a kept job comes to. */
let removes = false;
/**
 * Builds a new array and a new job instead of changing the old ones, and tells the window before
 * it answers. An unknown id ends in a failed assertion.
 */
const changeJob = (id: string, change: Partial<KeptJobView>) => {
  jobs = jobs.map((one) => (one.id === id ? { ...one, ...change } : one));
  tell();
  return jobs.find((one) => one.id === id) ?? assert.fail();
};
const dropJob = (id: string) => {
  jobs = jobs.filter((one) => one.id !== id);
  tell();
};
/** Tells the window that the rules changed, as the home does. */
let tell = () => {};
const stage = new PageStage(CALM, {
  'amx:cards:list': () => [],
  'amx:projects:list': () => [],
  'amx:automation:list': () => ({
    state: 'ready',
    rules,
    events: [
      {
        ...{ integration: 'github', integrationName: 'GitHub', event: 'workflow_run_failed', every: 2 },
        label: 'A workflow run fails',
        filters: [
          { id: 'repository', label: 'Repository', required: true },
          { id: 'branch', label: 'Branch', required: false },
        ],
      },
    ],
  }),
  'amx:automation:kept': () => ({ jobs }),
  'amx:automation:kept-check': (id) => changeJob(id, { checked: { at: NOW, outcome: 'running' } }),
  'amx:automation:kept-remove': (id) => {
    // With `removes` false the job stays and carries a failure with exit code 3; with true it
    // leaves the list. The answer's `removed` says which happened, and the second test goes
    // through both.
    if (removes) dropJob(id);
    else changeJob(id, { removeFailed: { at: NOW, outcome: 'failed', exitCode: 3 } });
    return { id, removed: removes };
  },
  'amx:automation:kept-forget': (id) => {
    // Forgetting takes the job off the list whatever `removes` says.
    dropJob(id);
    return { id };
  },
  'amx:automation:preview': (spec) => ({ dates: spec.kind === 'event' ? [] : [NOW + 60_000, NOW + 120_000] }),
  'amx:automation:state': (id, state) => {
    rules = rules.map((one) => (one.id === id ? { ...one, state } : one));
    tell();
    return rules.find((one) => one.id === id) ?? assert.fail();
  },
  'amx:automation:save': (save) => {
    // Recorded whole, before it is taken apart, so a test can compare the request just as the page
    // sent it.
    saves.push(save);
    // A save without an id is a new rule and becomes "made". `enable`, `projectId` and `reconnect`
    // belong to the request, so they are kept out of the facts laid over the rule.
    const { id = 'made', enable, projectId: _, reconnect: __, ...facts } = save;
    const before = rules.find((one) => one.id === id);
    // Later spreads win, so facts in the request replace the earlier ones and the rest stay.
    // Without `enable` the rule keeps its state, and a new one is a draft.
    const saved = automationRule(id, {
      ...before,
      ...facts,
      state: enable ? 'enabled' : (before?.state ?? 'draft'),
    });
    rules = [...rules.filter((one) => one.id !== id), saved];
    tell();
    return saved;
  },
  'amx:automation:runs': () => [
    {
      ...{ id: 1, plannedAt: NOW, firedAt: NOW, settledAt: NOW, missed: 2, catchUp: true, screened: 0 },
      ...{ delivery: 'handled', cards: [{ id: 'card-a', title: 'The week', open: false }] },
    },
  ],
  'amx:automation:notes': () => [{ version: 1, text: 'Ana is away.', author: 'A-2', at: NOW }],
});
after(() => stage.close());

const tab = ({ person, until }: ShownPage) => ({
  /** Walks on with Tab until a control has the keyboard, and presses it. */
  async press(name: string, key = 'Enter') {
    // A control goes by its aria-label, or by its text where it has none, and the match is exact.
    // `JSON.stringify` quotes the name for use inside the page's expression.
    const has = `(document.activeElement.ariaLabel ?? document.activeElement.textContent) === ${JSON.stringify(name)}`;
    // The focus is looked at before the first Tab, so a control that already has it is pressed at
    // once. After 60 Tabs without a match the test fails instead of walking on forever.
    for (let steps = 0; !(await person.read(has)); steps += 1) {
      assert.ok(steps < 60, `the keyboard never reaches "${name}"`);
      await person.press('Tab');
    }
    await person.press(key);
  },
  async type(text: string) {
    for (const letter of text) await person.press(letter);
  },
  shows: (words: string) =>
    until(`document.querySelector('.settings-panel')?.textContent.includes(${JSON.stringify(words)})`),
});

test('automations are made, turned on and paused by keyboard alone', async () => {
  const page = await stage.open('window', '', { width: 1100, height: 900 });
  const { window, person, until } = page;
  tell = () => window.push('amx:automation:changed', { ok: true });
  const { press, type, shows } = tab(page);
  window.push('amx:keyboard:command', { command: 'settings.automation' });
  await shows('Morning round');
  // The pattern also fixes the order of the rows: the count, then the failing rule, then the
  // draft, whose 120 minutes read as "Every 2 hours". Its `s` flag lets the dots run across line
  // breaks.
  const text = String(await person.read('document.querySelector(".settings-panel").textContent'));
  assert.match(text, /3 active.*GitHub answered 502.*Every 2 hours · set up by your steerwright/s);

  await press('Pause');
  await shows('1 paused');
  assert.equal(rules.find(({ id }) => id === 'morning')?.state, 'paused');

  await person.press('Home');
  await press('New automation');
  await until('document.querySelector(".automation-form input")');
  await person.press('Tab');
  await type('Tides');
  await person.press('Tab');
  await type('Look at {{time}}');
  await press('Turn on…');
  await until('document.querySelector("dialog[open]")');
  // Enter goes to whatever has the focus, so the dialog's own button must have it first.
  await until('document.activeElement.textContent === "Turn on"');
  await person.press('Enter');
  await until('!document.querySelector("dialog[open]")');
  await shows('History');
  // Exactly one save is expected. The schedule was never touched: a new draft's "09:00" becomes
  // hour 9 and minute 0, and its empty time zone is left out of the spec.
  assert.deepEqual(
    saves.map(({ name, prompt, spec, enable }) => [name, prompt, spec, enable]),
    [['Tides', 'Look at {{time}}', { kind: 'daily', hour: 9, minute: 0 }, true]],
  );
  await press('Back');
  await shows('Tides');
  window.push('amx:event', { type: 'settings_shown', section: 'automation', item: 'red' });
  await until(`document.querySelector('.setting-page-head h2')?.textContent.startsWith('Red runs')`);

  // Typing in the name while the prompt changes elsewhere must lose neither: the name keeps its Q
  // and the prompt takes the new words.
  await person.read(`document.querySelector('.automation-form input').focus()`);
  await type('Q');
  rules = rules.map((one) => (one.id === 'red' ? { ...one, revision: 2, prompt: 'Other words' } : one));
  tell();
  // Waiting for the new prompt comes first; otherwise the check for Q could pass before the change
  // had reached the form.
  await until(`document.querySelector('.automation-form textarea')?.value === 'Other words'`);
  assert.match(String(await person.read(`document.querySelector('.automation-form input').value`)), /Q/);
});

test('jobs that outlived their tasks are checked, removed and forgotten by keyboard alone', async () => {
  jobs = [job('a'), job('b')];
  const page = await stage.open('window', '', { width: 960, height: 640 });
  const { window, person, until } = page;
  tell = () => window.push('amx:automation:changed', { ok: true });
  const { press, shows } = tab(page);
  const has = (mark: string) => `document.activeElement.matches('[data-kept-${mark}]')`;
  window.push('amx:event', { type: 'settings_shown', section: 'automation', item: 'kept:a' });
  await until(has('check'));
  await person.press('Enter');
  await shows('Running · checked');
  await press('Remove');
  await until(has('remove-for-good'));
  await person.press('Enter');
  // `removes` is still false, so this removal fails, and only now is forgetting awaited.
  await until(`document.querySelector('[data-kept-remove-failed=failed]')`);
  await until(`document.querySelector('[data-kept-forget]')`);
  await press('Remove');
  await until(has('remove-for-good'));
  // While the removal is being asked about, forgetting is not on offer. Escape then brings the
  // focus back to the remove button.
  assert.equal(await person.read(`document.querySelector('[data-kept-forget]')`), null);
  await person.press('Escape');
  await until(has('remove'));
  await press('Forget it on Harbour');
  await until(`document.querySelectorAll('[data-kept-check]').length === 1`);
  // Job "a" is forgotten by now, so this removal, which succeeds, takes "b" and leaves the list
  // empty.
  removes = true;
  await press('Remove');
  await until(has('remove-for-good'));
  await person.press('Enter');
  await until(`!document.querySelector('[data-kept-running]')`);
  assert.deepEqual(jobs, []);
});
