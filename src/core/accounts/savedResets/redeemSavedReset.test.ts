import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { type CodexService, StandInCodex, signCodexInAs } from '../../../../test/standins/codex.ts';
import { SignInPerson } from '../../../../test/standins/signInPerson.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { checkCodexCli } from './codexCli.ts';
import { startCodex } from './codexConnection.ts';
import { redeemSavedReset, type SavedResetAttempt, type SavedResetReach } from './redeemSavedReset.ts';

const USE = 'account/rateLimitResetCredit/consume';
const LOGOUT = 'account/logout';
const LOGIN = 'account/login/start';

interface World {
  readonly service?: Partial<CodexService>;
  /** Whom Codex is signed in as before. */
  readonly signedInAs?: string;
}

function world(t: TestContext, { service, signedInAs }: World) {
  const folder = testFolder(t);
  const home = join(folder, 'account', 'codex');
  const codex = new StandInCodex(folder, service);
  if (signedInAs) signCodexInAs(home, signedInAs);
  let saved: SavedResetAttempt | undefined;
  const reach: SavedResetReach = {
    check: () => checkCodexCli({ PATH: codex.bin }),
    home,
    ownAccountId: async () => 'own',
    attempt: {
      // The account id is ignored here, since one world holds the attempt of a single account.
      read: () => saved,
      save: (_, attempt) => {
        saved = attempt;
      },
      clear: () => {
        saved = undefined;
      },
    },
    start: (executable) => startCodex({ executable, home, version: '1.0.0' }),
  };
  // Never rejects: a success becomes its outcome and a refusal its message, so both can be matched
  // as plain strings and two uses can be awaited together.
  const use = (bridge?: SignInPerson) =>
    redeemSavedReset(reach, { accountId: 'a', account: 'Work', bridge }).then(
      ({ outcome }) => outcome,
      (error: Error) => error.message,
    );
  /** What Codex was asked, but for its greeting and the keys. */
  const asked = () =>
    codex.service.asked.flatMap((line) => (line === 'initialize' ? [] : line.split(' ')[0]));
  // The attempt is handed out as a function because it changes during a use; a plain value would
  // stay undefined.
  return { codex, home, use, asked, attempt: () => saved };
}

test('a reset is used only in the account’s own name, and each refusal says what to do', async (t) => {
  const READ = 'account/rateLimits/read';
  // Each row gives a name, the starting state, the expected answer and the requests in order. In
  // 'sign-in anew' the sign-in is the right one but the allowance can't be read, so with a window
  // at hand Codex is signed out, signed in again and then asked to spend.
  const cases: readonly [
    string,
    World & { readonly isAtWindow?: true },
    answer: RegExp,
    asked: readonly string[],
  ][] = [
    ['ready', { signedInAs: 'own' }, /^used$/, [READ, USE]],
    [
      'old',
      { signedInAs: 'own', service: { version: '0.142.0' } },
      /^Codex 0\.142\.0 can't .* 0\.143\.0/,
      [],
    ],
    ['no version', { service: { version: 'unknown' } }, /not installed.*chatgpt\.com/, []],
    ['somebody else', { signedInAs: 'other' }, /another ChatGPT account than Work/, [LOGOUT]],
    ['nobody', {}, /has to sign in to Work first/, []],
    ['unread', { signedInAs: 'own', service: { isOffline: true } }, /couldn't read what Work/, [READ]],
    ['sign-in', { isAtWindow: true, service: { signsInAs: 'own' } }, /^used$/, [LOGIN, USE]],
    [
      'sign-in anew',
      { isAtWindow: true, signedInAs: 'own', service: { isOffline: true, signsInAs: 'own' } },
      /^used$/,
      [READ, LOGOUT, LOGIN, USE],
    ],
    [
      'sign-in as somebody else',
      { isAtWindow: true, service: { signsInAs: 'other' } },
      /another ChatGPT account than Work/,
      [LOGIN, LOGOUT],
    ],
    [
      'failed sign-in',
      { isAtWindow: true, service: { signsInAs: null } },
      /^Codex could not sign in\.$/,
      [LOGIN],
    ],
    ['none left', { signedInAs: 'own', service: { resets: 0 } }, /no saved reset left/, [READ, USE]],
    ['not spent', { signedInAs: 'own', service: { isFull: true } }, /nothing to reset now/, [READ, USE]],
  ];
  // The rows can run side by side because the lock in redeemSavedReset goes by Codex home, and
  // each world has its own.
  await Promise.all(
    cases.map(async ([name, { isAtWindow, ...given }, answer, expected]) => {
      const { codex, use, asked, attempt, home } = world(t, given);
      // Without a window this is undefined, so no bridge is passed and a needed sign-in is
      // refused.
      const person = isAtWindow && new SignInPerson();
      assert.match(await use(person), answer, name);
      assert.deepEqual(asked(), expected, name);
      // Refusals before the spending request save no attempt, and a clear answer to that request
      // removes it, so nothing may be left in any row.
      assert.equal(attempt(), undefined, name);
      // The row's own pattern is tried on the word 'used' to learn whether a reset should have
      // been spent.
      assert.equal(codex.service.spent.length, answer.test('used') ? 1 : 0, name);
      // A logout as the last request means that somebody else was signed in, and that sign-in must
      // not stay on disk.
      if (expected.at(-1) === LOGOUT) assert.ok(!existsSync(join(home, 'auth.json')), name);
      if (!person) return;
      assert.deepEqual(
        [person.notices.map(({ kind }) => kind), person.opened.length, person.questions.length],
        [['auth_url'], 1, 1],
        name,
      );
    }),
  );
});

test('a use that was cut short is finished under its own key, and two at once are one', async (t) => {
  const { codex, use, attempt } = world(t, { signedInAs: 'own', service: { breaksOff: 'dies' } });
  // The first call takes the home before its first await, so the second finds it taken and is
  // refused without starting Codex.
  const both = await Promise.all([use(), use()]);
  assert.match(both[0], /Codex stopped before it said whether a saved reset of Work was used/);
  assert.match(both[1], /being used already/);
  // The key outlives the failure because the attempt is cleared after an answer that could be
  // read, which never came here.
  const key = attempt()?.key;
  assert.ok(key);
  codex.set({ breaksOff: undefined });
  assert.equal(await use(), 'used');
  // The key was sent twice but is listed as spent once, and one reset remains.
  assert.deepEqual([codex.service.resets, codex.service.spent, attempt()], [1, [key], undefined]);
  // With the attempt cleared, this use draws a new key and so spends the remaining reset.
  assert.equal(await use(), 'used');
  assert.equal(codex.service.resets, 0);
});

test('a sign-in that the person stops uses nothing', async (t) => {
  const { use, asked } = world(t, {});
  const person = new SignInPerson();
  // Stops at the notice with the page's address, after the login was requested but before anyone
  // is signed in, so neither a logout nor a spending request follows.
  person.onNotice = () => person.stop();
  assert.equal(await use(person), 'Sign in cancelled');
  assert.deepEqual(asked(), [LOGIN]);
});
