/*
 * Follows two secrets through the window by keyboard: typed on a card, used by a command, then
 * forgotten in Settings. The steps build on each other, since the card makes the entries, the
 * command leaves a rule, and Settings removes first the rule and then the entries. Much of it
 * checks where the focus lands, because the next key goes there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openWindow } from './standins/homeWindow.ts';
import { filesWithWords, press, startHome } from './standins/secretsHome.ts';

const VALUE = 'tr0ub4dor';
const FOCUS = 'document.activeElement';

test('a secret is typed on a card, used, and forgotten in Settings, all by keyboard', async (t) => {
  const home = await startHome(t);
  const { services, dispatch } = home.core;
  const { window, person, until } = await openWindow(t, home, {
    // Nobody has to connect an account for this.
    'amx:app:first-run': () => {
      throw new Error('Not here.');
    },
  });
  const command = services.secretsFor('T1');
  const secrets = [{ name: 'Deploy token', place: 'Staging' }, { name: 'Account' }];
  await command.askToKeep({ id: 'keys', reason: 'To publish the site.', secrets });
  await until('document.querySelector("[data-secret-ask-field]")');
  await until('document.querySelector("[data-stage-entry=shown] [data-drawn=true]")');
  const write = async (words: string) => {
    for (const letter of words) await person.press(letter);
    await person.press('Enter');
  };
  await person.read('document.querySelector("[data-secret-ask-field=s1]").focus()');
  await write(VALUE);
  // write has already pressed Enter, which moves on to the second field. This Enter finds that
  // field empty, so an alert shows and the focus stays there until the value is typed.
  await person.press('Enter');
  await until('document.querySelector("[data-stage-entry=shown] [role=alert]")');
  await until(`${FOCUS}.dataset.secretAskField === "s2"`);
  await write(VALUE);
  await until('!document.querySelector("[data-secret-ask-field]")');

  window.push('amx:keyboard:command', { command: 'settings.secrets' });
  await until('document.querySelectorAll("[data-secret-row]").length === 2');
  const env = { TOKEN: 'deploy-token' };
  await command.inject({ id: 'a', reason: 'To deploy.', env, argv: ['/bin/echo', 'a'], cwd: home.folder });
  // Always leaves a rule behind, which is the one counted below. Refresh then brings it into the
  // open page.
  await press(home, 'card-secrets-use-', /Always/);
  const open = async (ref: string) => {
    await person.read(`document.querySelector('[data-secret-asks="${ref}"]').focus()`);
    await person.press('Enter');
  };
  /** Presses the button of these words by its key. */
  const choose = async (words: string) => {
    const button = `[...document.querySelectorAll(".settings-panel button")].find((each) => each.textContent === "${words}")`;
    await until(button);
    await person.read(`${button}.focus()`);
    await person.press('Enter');
  };
  const rulesLeft = async () => (await dispatch('amx:secrets:view', [])).rules.length;
  assert.equal(await rulesLeft(), 1);
  await choose('Refresh');
  await until('document.querySelector("[data-secret-asks=deploy-token]")?.textContent.includes("once")');
  await open('deploy-token');
  await choose('Remove');
  await until('!document.querySelector("[data-secret-row]").textContent.includes("Always give")');
  assert.equal(await rulesLeft(), 0);

  // After each entry is forgotten, the focus must go to something that still exists: from
  // deploy-token to the account row, and from account, the last one, to the button that adds.
  // deploy-token is still open from the steps above, so only account is opened here.
  for (const [ref, next] of [
    ['deploy-token', 'dataset.secretAsks === "account"'],
    ['account', 'hasAttribute("data-secret-add")'],
  ]) {
    if (ref === 'account') await open(ref);
    await choose('Forget');
    await until(`${FOCUS}.closest("[data-secret-question]")`);
    await person.press('Tab');
    await person.press('Enter');
    await until(`${FOCUS}.${next}`);
  }
  assert.deepEqual((await dispatch('amx:secrets:view', [])).entries, []);
  // Both secrets had this same value, so one search of the home's folder covers the two.
  assert.deepEqual(filesWithWords(home.folder, VALUE), []);

  await dispatch('amx:settings:show', ['secrets', 'history']);
  await until('document.querySelector("[data-secrets-area=history]").ariaExpanded === "true"');

  window.push('amx:keyboard:command', { command: 'secrets.move-in' });
  await until(`${FOCUS}.tagName === "TEXTAREA" && ${FOCUS}.value.endsWith("from ")`);
});
