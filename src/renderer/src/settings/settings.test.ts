/*
 * Drives the Settings window as a person would, by keys, clicks and pushed messages, against a
 * home whose answers are given here. The tests share one page and the variables behind those
 * answers, and they run in order: the first leaves Settings open, and the later ones begin by
 * choosing a tab in it. Steps wait with until, which takes an expression to be evaluated in the
 * page, before they go on. Many end by checking the shared variables, to show that a change truly
 * reached the home.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage, type ShownPage } from '../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../test/standins/standInHome.ts';
import type { AccountView } from '../../../shared/records/account.ts';
import { DEFAULT_APPEARANCE } from '../../../shared/records/appearance.ts';
import { DEFAULT_SAVED_KEYMAP, presetKeymap } from '../../../shared/records/keymap.ts';
import { DEFAULT_LAYOUT } from '../../../shared/records/layout.ts';
import type { LocalOrchestratorSetting } from '../../../shared/records/steerwrightSeat.ts';
import type { UpdateInstallResult, UpdateStatus } from '../../../shared/records/update.ts';

/**
 * Starts away from the usual keymap, so that the reset can be seen to change something.
 */
let keymap = presetKeymap('vim');
let local: LocalOrchestratorSetting = { enabled: false, endpoint: '', model: '' };
/**
 * One account is enough: the test of disconnecting first keeps it and then removes it, and expects
 * an empty list at the end.
 */
let accounts: AccountView[] = [
  {
    id: 'a',
    providerId: 'xai',
    kind: 'api_key',
    label: 'Ship',
    enabled: true,
    createdAt: 0,
    connected: true,
    pinned: false,
  },
];
/**
 * Records the update requests in order. The promise stays open until the update is put off, which
 * keeps the install pending for as long as the test needs.
 */
const updates = { asked: [] as string[], installed: Promise.withResolvers<UpdateInstallResult>() };
/**
 * Derived from the last request: after 'install' it tells of a task still being saved, and after
 * 'later', or with no request yet, it is idle.
 */
const updateStatus = (): UpdateStatus => ({
  currentVersion: '0.1.30',
  channel: 'stable',
  latestVersion: '0.1.31',
  updateAvailable: true,
  install: { asksPassword: false, restarts: true },
  ...(updates.asked.at(-1) === 'install'
    ? { phase: 'installing', work: { state: 'saving', tasks: ['Write the log'] } }
    : { phase: 'idle' }),
});
const note = (version: string) => ({
  ...{ version, name: `stable ${version}`, cardId: version, listed: true, shownAt: 0 },
});
/**
 * Answers by channel name. Those that set something write the variables above, so a later get
 * returns what was saved.
 */
const answers: HomeAnswers = {
  'amx:update:status': updateStatus,
  'amx:update:check': updateStatus,
  'amx:update:install': () => {
    // Recorded before the promise is returned, so a status read while the install is pending
    // already says 'installing'.
    updates.asked.push('install');
    return updates.installed.promise;
  },
  'amx:update:later': () => {
    updates.asked.push('later');
    // Ends the pending install as put off. The 'later' recorded just before turns the status back
    // to idle.
    updates.installed.resolve({ ok: false, later: true, problem: 'Later.' });
    return updateStatus();
  },
  'amx:release-notes': () => ({ ...note('0.1.30'), notes: [note('0.1.30'), note('0.1.29')] }),
  'amx:settings:appearance:get': () => ({ theme: 'dark' }),
  'amx:settings:appearance:set': (appearance) => appearance,
  'amx:settings:keys:get': () => ({ saved: keymap, unreadable: false }),
  'amx:settings:keys:set': (saved) => {
    // Replaces the keymap the test reads, so an assertion on it sees what the page saved.
    keymap = saved;
    return { saved, unreadable: false };
  },
  'amx:settings:panels:get': () => ({ enabled: true, offReason: null }),
  'amx:cards:list': () => [],
  'amx:accounts:providers': () => [],
  'amx:accounts:list': () => accounts,
  'amx:accounts:disconnect': (id) => {
    accounts = accounts.filter((account) => account.id !== id);
    return { ok: true };
  },
  'amx:quota:snapshot': () => null,
  'amx:models:slots:get': () => ({ models: [], byName: [] }),
  'amx:settings:steerwright-seat:get': () => ({ model: null, accountId: null }),
  'amx:settings:local-orchestrator:get': () => local,
  'amx:settings:local-orchestrator:set': (setting) => {
    // Refuses before anything is stored, so a refused endpoint leaves the earlier setting whole.
    if (setting.endpoint === 'nowhere') throw new Error('Enter the endpoint as an address.');
    local = setting;
    return local;
  },
};
const stage = new PageStage(CALM, answers);
/**
 * A promise that the tests await; the page is opened once, and what one test leaves on it the next
 * one finds.
 */
const opened = stage.open('window', '', { width: 960, height: 640 });
after(() => stage.close());

/**
 * Sends a command by its name, without depending on which keys the current keymap binds to it.
 */
const press = ({ window }: ShownPage, command: string) => window.push('amx:keyboard:command', { command });
/**
 * Gives the source of an expression, not its result; until and person.read evaluate it in the
 * page.
 */
const selected = (section: string) =>
  `document.querySelector('[role=tab][aria-selected=true]')?.dataset.settingsTab === '${section}'`;

test('the keyboard steps through the sections, and Escape leads back to where it was', async () => {
  const page = await opened;
  const { person, until } = page;
  // Puts the focus in the text area first, as this is the place Escape has to return to.
  await person.read('document.querySelector("textarea").focus()');
  press(page, 'settings.open');
  await until(`${selected('general')} && document.activeElement.dataset.settingsTab === 'general'`);
  // From 'general' the steps go to appearance, panels, back to appearance, then to devices at the
  // end. Down and right both lead on, and each step waits for its tab, so keys do not overtake the
  // page.
  for (const [key, section] of [
    ['ArrowDown', 'appearance'],
    ['ArrowRight', 'panels'],
    ['ArrowUp', 'appearance'],
    ['End', 'devices'],
  ] as const) {
    await person.press(key);
    await until(selected(section));
  }
  // The selection stands on devices, the last section, so one step up is usage.
  press(page, 'move.up');
  await until(selected('usage'));
  // While Settings is open the window behind it must take neither focus nor clicks.
  assert.equal(await person.read('Boolean(document.querySelector(".window-home").inert)'), true);
  await person.press('Escape');
  await until('!document.querySelector("[role=tab]") && document.activeElement.tagName === "TEXTAREA"');
  // A command can open Settings straight at a section, here after it was closed by Escape.
  press(page, 'settings.usage');
  await until(selected('usage'));
  press(page, 'commands.search');
  await until('document.querySelector("[data-command-search]")');
  await person.press('Escape');
  await until('!document.querySelector("[data-command-search]")');
  // The first Escape was used up by the command search, so Settings is still open on the same tab.
  assert.equal(await person.read(selected('usage')), true, 'what is open over Settings closes first');
});

test('a language that lacks words is shown where it was chosen, and another leaves the focus on its picker', async () => {
  const { window, person, until } = await opened;
  await person.click('[data-settings-tab="appearance"]');
  const picker = 'document.querySelector("[data-setting=language] select")';
  await until(picker);
  const offered = () => person.read(`[...${picker}.options].map(({ value }) => value).join()`);
  // The values joined by a comma: an empty one first, then 'en'.
  assert.equal(await offered(), ',en');
  // The language comes from outside and not from the picker, which did not offer 'ar' a moment
  // ago.
  window.push('amx:shell:preferences', {
    appearance: { ...DEFAULT_APPEARANCE, language: 'ar' },
    layout: DEFAULT_LAYOUT,
    panels: { enabled: true, offReason: null },
  });
  // A select can only have the value 'ar' if it holds such an option, so this also shows that the
  // option was added.
  await until(`document.documentElement.lang === 'ar' && ${picker}?.value === 'ar'`);
  // Sets the value and sends the event by hand. It has to bubble, since React listens for it at
  // the root of the page.
  await person.read(`(() => {
    ${picker}.focus();
    ${picker}.value = '';
    ${picker}.dispatchEvent(new Event('change', { bubbles: true }));
  })()`);
  await until(`document.documentElement.lang === 'en' && document.activeElement === ${picker}`);
  // Once 'ar' is no longer chosen it is gone from the list again.
  assert.equal(await offered(), ',en');
});

test("the captain's panels are shown as others turned them, and why they are off", async () => {
  const { window, person, until } = await opened;
  await person.click('[data-settings-tab="general"]');
  const row = 'document.querySelector("[data-setting=panels]")';
  await until(`${row}?.textContent.includes('may run')`);
  // Off first and then on, so the second step proves that the reason goes away and leaves the
  // panels running for later tests.
  for (const [enabled, offReason, words] of [
    [false, 'safe-mode', 'closed twice'],
    [true, null, 'may run'],
  ] as const) {
    const panels = { enabled, offReason };
    window.push('amx:shell:preferences', { appearance: DEFAULT_APPEARANCE, layout: DEFAULT_LAYOUT, panels });
    await until(`${row}.textContent.includes('${words}')`);
  }
});

test('Escape closes an open list, and what is typed to search, before it leaves', async () => {
  const { person, until } = await opened;
  await person.click('[data-settings-tab="appearance"]');
  await person.click('[data-setting="language"] select');
  await until('document.querySelector("select:open")');
  await person.press('Escape');
  await until('!document.querySelector("select:open")');
  // The same key would close Settings if the list had not taken it, so the tab must still be
  // selected.
  assert.equal(await person.read(selected('appearance')), true);

  await person.click('[data-settings-tab="keyboard"]');
  await until('document.querySelector("[type=search]")');
  await person.click('[type="search"]');
  await person.press('q');
  await until('document.querySelector("[type=search]").value === "q"');
  await person.press('Escape');
  // Escape empties the field first; only the check after it shows that Settings stayed open.
  await until('document.querySelector("[type=search]").value === ""');
  assert.equal(await person.read(selected('keyboard')), true);
});

test('a refused setting shows why within sight, and is saved when tried again', async () => {
  const { person, until } = await opened;
  await person.click('[data-settings-tab="subscriptions"]');
  await until('document.querySelector("[data-setting=local-seat] [role=switch]")');
  await person.read('document.querySelector("[data-setting=local-seat] [role=switch]").click()');
  // The field is waited for after the switch is pressed, and found anew in each expression, so a
  // redraw does not leave an old element behind.
  const field = 'document.querySelector("[data-setting=local-seat] input")';
  await until(field);
  const save = async (endpoint: string) => {
    // Selecting the old text makes typing replace it; otherwise the second try would be added to
    // 'nowhere'.
    await person.read(`${field}.focus(), ${field}.select()`);
    for (const letter of endpoint) await person.press(letter);
    await person.press('Enter');
  };
  await save('nowhere');
  const alert = 'document.querySelector("[data-settings-error=local-seat]")';
  await until(`${alert}?.textContent === 'Enter the endpoint as an address.'`);
  // Being in the document is not enough: the top and bottom of the message must lie within the
  // window's height.
  await until(`(({ top, bottom }) => top >= 0 && bottom <= innerHeight)(${alert}.getBoundingClientRect())`);
  await save('http://here');
  await until(`!${alert}`);
  // The switch pressed at the start is still on, and only the address that was accepted is stored.
  assert.deepEqual(local, { enabled: true, endpoint: 'http://here', model: '' });
});

test('disconnecting asks first, and Enter takes it back', async () => {
  const { person, until } = await opened;
  // Opens the account's menu and picks its last entry, which has to remain the one that
  // disconnects. It ends when Cancel has the focus, which is why Enter then takes it back.
  const ask = async () => {
    await person.read('document.querySelector("[data-account=a] [aria-haspopup]").click()');
    await until('document.querySelectorAll("[role=menuitem]").length > 0');
    await person.read('[...document.querySelectorAll("[role=menuitem]")].at(-1).click()');
    await until('document.activeElement.textContent === "Cancel"');
  };
  await ask();
  await person.press('Enter');
  await until('!document.querySelector(".account-row-step")');
  // The home still has the account, so closing the step sent no request to disconnect.
  assert.equal(accounts.length, 1);
  await ask();
  await person.read('document.querySelector(".account-row-step [data-danger]").click()');
  await until('!document.querySelector("[data-account=a]")');
  assert.deepEqual(accounts, []);
});

test('all keys go back to the usual ones at the second press', async () => {
  const { person, until } = await opened;
  await person.click('[data-settings-tab="keyboard"]');
  // Found by its text whatever the case, since the same button reads 'Reset all keys' and then
  // 'Confirm reset'.
  const reset =
    '[...document.querySelectorAll("button")].find((button) => /reset/i.test(button.textContent))';
  await until(`${reset}?.textContent === 'Reset all keys'`);
  await person.read(`${reset}.click()`);
  await until(`${reset}.textContent === 'Confirm reset'`);
  // The first press only changes the button's words; the saved keymap is still the one the tests
  // began with.
  assert.equal(keymap.preset, 'vim');
  await person.read(`${reset}.click()`);
  // With the usual keys in place there is no reset button left to find.
  await until(`!${reset}`);
  assert.deepEqual(keymap, DEFAULT_SAVED_KEYMAP);
});

test('the version is updated at a press, which can be put off while the crew ends its steps', async () => {
  const { window, person, until } = await opened;
  press(await opened, 'updates.check');
  // JSON.stringify turns the words into a quoted literal that is valid inside the expression.
  const line = (words: string) =>
    `document.querySelector('[data-update-line]')?.textContent.includes(${JSON.stringify(words)})`;
  await until(line('0.1.31 is available.'));
  await person.read('document.querySelector(".update-buttons button").click()');
  // The task comes from the status that follows 'install', so its showing proves that the install
  // was asked for and is pending.
  await until('document.querySelector(".update-step li")?.textContent === "Write the log"');
  // The second button puts the update off, and the line then offers the version again.
  await person.read('document.querySelectorAll(".update-buttons button")[1].click()');
  await until(line('0.1.31 is available.'));
  assert.deepEqual(updates.asked, ['install', 'later']);

  await person.read('document.querySelector("[data-release-note]").focus()');
  await person.press('ArrowDown');
  await until('document.activeElement.dataset.releaseNote === "0.1.29"');
  // One note alone can be reached by Tab, and the arrows move between them, so the list is a
  // single stop.
  assert.equal(
    await person.read('document.querySelectorAll("[data-release-note][tabindex=\'0\']").length'),
    1,
  );
  // An empty list pushed by the home removes the notes that are on the page.
  window.push('amx:release-notes', { version: '0.1.30', name: 'stable 0.1.30', notes: [] });
  await until('!document.querySelector("[data-release-note]")');
});
