/*
 * Drives the settings window's integrations section with key presses and clicks against canned
 * home answers, then checks the requests that the page sends. The tests share one open window, the
 * `asked` log, `view` and the pending `signIn`, so they depend on their order. Requests land in
 * `asked` through the answers, while `window.push` carries events the other way. A test that
 * causes logged requests empties the log in its last assertion on it, or the next test would start
 * with leftovers.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { CALM, PageStage, SMALLEST_WINDOW } from '../../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../../test/standins/standInHome.ts';

import type { IntegrationRow, IntegrationsView } from '../../../../shared/integrations/integrationsView.ts';

/**
 * An entry is a short request name followed by the arguments. Assertions use `splice(0)` to read
 * and empty the log in one step; a plain `asked` is compared where it should still be empty.
 */
const asked: unknown[][] = [];
const action = (name: string, effect: 'reads' | 'changes'): IntegrationRow['actions'][number] => ({
  ...{ name, effect, enabled: true, rule: 'ask' },
});
/**
 * Also the pattern for later rows: tests spread it and replace the id and name to get a Google row
 * or a long list.
 */
const notes: IntegrationRow = {
  ...{ id: 'mcp-1', kind: 'mcp', name: 'Notes', health: 'ok', paused: false, events: [] },
  actions: [action('read_note', 'reads'), action('write_note', 'changes')],
};
/**
 * Reassigned by the Google test once the client is kept, so the answers have to read it at call
 * time.
 */
let view: IntegrationsView = {
  integrations: [notes],
  addable: [
    { kind: 'google', name: 'Google', client: { kept: false } },
    { kind: 'mcp', name: 'MCP server' },
    { kind: 'inbox', name: 'Inbox' },
  ],
};
/**
 * Logs the request and answers with `view` as it stands when called. The request changes nothing
 * in it: after an 'add' the page gets the same list back.
 */
const record =
  (name: string) =>
  (...args: unknown[]) => {
    asked.push([name, ...args]);
    return view;
  };
/**
 * Held open so that a test decides when the sign-in ends, and how.
 */
let signIn = Promise.withResolvers<IntegrationsView>();
const answers: HomeAnswers = {
  'amx:settings:panels:get': () => ({ enabled: true, offReason: null }),
  'amx:cards:list': () => [],
  'amx:forges:view': () => ({ signIns: [], hosts: [{ host: 'github.com', name: 'GitHub' }], servers: [] }),
  'amx:forges:sign-in': () => new Promise(() => {}),
  'amx:auth:stop': () => ({ ok: true }),
  'amx:browser:sign-ins': () => ({ available: false, signIns: [] }),
  'amx:browser:private-sites': () => ({ sites: [] }),
  'amx:automation:list': () => ({ state: 'ready', rules: [], events: [] }),
  'amx:integrations:view': () => view,
  'amx:integrations:add': record('add'),
  'amx:integrations:configure': record('configure'),
  'amx:integrations:rule': record('rule'),
  'amx:integrations:remove': record('remove'),
  'amx:integrations:sign-in': (...args: unknown[]) => {
    // Logged before the wait, so a sign-in that is later cancelled counts too.
    asked.push(['sign-in', ...args]);
    return signIn.promise;
  },
  'amx:integrations:cancel-sign-in': () => {
    // The order matters: the promise that the page waits on is rejected first, and only then
    // replaced. A promise settles once, so without a new one the next sign-in would fail at once
    // with the old error.
    signIn.reject(new Error('The sign-in was cancelled.'));
    signIn = Promise.withResolvers();
    return { ok: true };
  },
  'amx:integrations:keep-client': record('keep-client'),
};
const stage = new PageStage(CALM, answers);
after(() => stage.close());
/**
 * One window for the whole file. Tests await this same promise, so a section or row opened by one
 * test is still open in the next.
 */
const opened = stage.open('window', '', SMALLEST_WINDOW);
/** Scrolls there first, as a person does. */
const click = async (selector: string) => {
  const { person } = await opened;
  await person.read(`document.querySelector('${selector}').scrollIntoView({ block: 'center' })`);
  await person.click(selector);
};
/**
 * Gives the source of an expression to run in the page, not a result. The selector lands between
 * single quotes, so it may hold double quotes only.
 */
const focused = (selector: string) => `document.activeElement?.matches('${selector}')`;

test('a card only fills in the form of an MCP server, and the captain adds it', async () => {
  const { window, person, until } = await opened;
  const item = `mcp?name=Tides&runs=${encodeURIComponent('https://tides.example/mcp')}`;
  window.push('amx:event', { type: 'settings_shown', section: 'integrations', item });
  await until(`${focused('[data-mcp-form] input')} && document.activeElement.value === 'Tides'`);
  // The card has filled in the form by now, and still no request has gone out.
  assert.deepEqual(asked, []);
  await person.press('Enter');
  await until(focused('[data-mcp-add]'));
  assert.deepEqual(asked.splice(0), [
    ['add', { name: 'Tides', runs: 'https://tides.example/mcp' }, { signIn: true }],
  ]);
});

test('by keyboard a row opens, an action is allowed always, and a removal asks first', async () => {
  const { person, until } = await opened;
  await person.read(`document.querySelector('[data-integration-toggle]').focus()`);
  await person.press('Enter');
  await until(`document.querySelector('[data-integration-action=write_note] input:checked')`);
  // Focus goes to the checked choice of the group, so that ArrowRight moves on to its neighbour,
  // which is logged as `true`.
  await person.read(`document.querySelector('[data-integration-action=write_note] input:checked').focus()`);
  await person.press('ArrowRight');
  await until(`document.querySelector('.integrations-details')`);
  await click('.integrations-buttons [data-danger]');
  await until(focused('.integrations-question button'));
  await person.press('Escape');
  await until(`!document.querySelector('.integrations-question')`);
  // The exact list also shows that no 'remove' went out: Escape left the question without an
  // answer.
  assert.deepEqual(asked.splice(0), [['rule', 'mcp-1', 'write_note', true]]);
});

test('Google is signed in to only once its client is kept and its notice accepted', async (t) => {
  const { window, person, until } = await opened;
  await click('[data-google-add]');
  await until(`document.querySelector('[data-google-setup]')`);
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-test-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'client.json');
  const choose = async (content: string) => {
    writeFileSync(file, content);
    await person.willPick([file]);
    await click('.integrations-choose');
  };
  // 16 * 1024 + 1 is 16385 characters, one more than the file chosen next, and has to end in an
  // error.
  await choose(' '.repeat(16 * 1024 + 1));
  await until(`document.querySelector('[data-settings-error=google-client]')`);
  // Padded with spaces to exactly 16384, the largest size expected to pass. JSON allows trailing
  // spaces, and the log below expects them to be handed on unchanged.
  const client = '{"installed":{}}'.padEnd(16 * 1024);
  await choose(client);
  await until(`document.querySelector('[data-google-setup]').textContent.includes('client.json is ready')`);
  await click('[data-google-setup] [type=submit]');
  await until(focused('[data-integration-notice] button'));
  assert.deepEqual(asked.splice(0), [['keep-client', 'google', client]]);
  await person.press('Escape');
  await until(focused('[data-google-add]'));
  // Replaces the shared variable as well as pushing it, so that later answers agree with what the
  // page was told.
  view = { ...view, addable: [{ kind: 'google', name: 'Google', client: { kept: true } }] };
  window.push('amx:integrations', view);
  await until(`document.querySelector('[data-google-add]').textContent.includes('Sign in')`);
  await click('[data-google-add]');
  await until(focused('[data-integration-notice] button'));
  assert.deepEqual(asked, []);
  await person.press('Enter');
  await until(`document.querySelector('[data-integration-notice] [data-pending]')`);
  // Escape during the pending sign-in leads to the cancel answer, whose rejection shows as the
  // error. The notice stays open, so the next Enter tries again.
  await person.press('Escape');
  await until(`document.querySelector('[data-settings-error=google-notice]')`);
  await person.press('Enter');
  await until(`!document.querySelector('[data-settings-error=google-notice]')`);
  // The row comes in the place of what led to it, and takes the keyboard over.
  window.push('amx:integrations', {
    addable: [],
    integrations: [{ ...notes, id: 'google', kind: 'google', name: 'Google', client: { kept: true } }],
  });
  signIn.resolve(view);
  await until(focused('[data-integration-toggle=google]'));
  // Two equal entries: the cancelled attempt and the one that was resolved.
  assert.deepEqual(asked.splice(0), Array(2).fill(['sign-in', 'google', 'notice-accepted']));
});

test("a code host's chip has the keyboard again once its sign-in is cancelled", async () => {
  const { person, until } = await opened;
  const chip = '[data-forge-chip="github.com"]';
  await click(chip);
  await until(`document.querySelector('${chip}').disabled`);
  await click('[data-connect-aside] [data-variant=ghost]');
  await until(focused(chip));
  assert.equal(await person.read(`document.querySelector('${chip}').disabled`), false);
});

test('while Google is not reached its row offers a check, whatever else stands on it', async () => {
  const { window, until } = await opened;
  const client = { kept: true, endsAt: Date.parse('2027-01-05') };
  const google = { ...notes, id: 'google', kind: 'google', name: 'Google', client } as const;
  const next = (words: string) =>
    `document.querySelector('[data-integration-next=google]')?.textContent === '${words}'`;
  // The client is the same in both rounds, so health alone accounts for the change of words.
  for (const [health, words] of [
    ['ok', 'Set up again'],
    ['unavailable', 'Check now'],
  ] as const) {
    window.push('amx:integrations', { ...view, integrations: [{ ...google, health }] });
    await until(next(words));
  }
});

test('in a long list the row with the keyboard is never under the search', async () => {
  const { window, person, until } = await opened;
  const integrations = Array.from({ length: 24 }, (_, at) => ({
    ...notes,
    id: `mcp-${at}`,
    name: `Notes ${at}`,
  }));
  window.push('amx:integrations', { ...view, integrations });
  await until(`document.querySelectorAll('[data-integration-toggle]').length === 24`);
  // Goes from the last row up to the first, because scrolling upwards brings a row in at the top
  // edge, where the search could cover it.
  const isClear = await person.read(`(() => {
    const rows = [...document.querySelectorAll('[data-integration-toggle]')];
    const search = rows[0].closest('.setting-row').parentElement.querySelector('.setting-search');
    return rows.reverse().every((row) => {
      row.focus();
      return row.getBoundingClientRect().top >= search.getBoundingClientRect().bottom;
    });
  })()`);
  assert.equal(isClear, true);
});
