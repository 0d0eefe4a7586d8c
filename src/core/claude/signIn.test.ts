import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { browserFile, type Orders } from '../../../test/standins/claude/orders.ts';
import { StandInClaude } from '../../../test/standins/claude/standIn.ts';
import { SignInPerson } from '../../../test/standins/signInPerson.ts';
import type { SignInRequest } from '../accounts/accountBackend.ts';
import { statusFromHealth } from '../accounts/credentialHealth.ts';
import { ClaudeAuthBackend, type ClaudeAuthOptions } from './signIn.ts';
import { MADE_LOGIN_FILE } from './signInMade.ts';
import { parseStatus } from './signInStatus.ts';
import { acquireSessionLease, runExclusiveStoreTask } from './storeLease.ts';

/**
 * The expiry of 1 lies far in the past, so the login reads as expiring. The word 'old' is what the
 * renewal test replaces to get a different login.
 */
const LOGIN = JSON.stringify({ claudeAiOauth: { accessToken: 'old', refreshToken: 'r', expiresAt: 1 } });
const SIGNED_OUT = '{"loggedIn":false}';

/** A computer with a client of its own, and the sign-ins on it. */
function computer(t: TestContext, orders: Orders = {}, options: ClaudeAuthOptions = {}) {
  const client = new StandInClaude(undefined, orders);
  const before = { ...process.env };
  Object.assign(process.env, client.env);
  // The environment belongs to the whole process. Putting the copy back also drops variables that
  // a test sets later, such as the path of another client.
  t.after(() => {
    process.env = before;
    client.remove();
  });
  const loginFile = join(client.configDir, '.credentials.json');
  const dir = join(client.folder, 'account');
  mkdirSync(dir);
  const backend = new ClaudeAuthBackend({ configDir: client.configDir, ...options });
  const account = { providerId: 'anthropic-claude', accountId: 'a1', dir };
  // `more` is spread last, so a test can override the type or ask for another login with `again`.
  const signIn = (person: SignInPerson, more: Partial<SignInRequest> = {}) =>
    backend.login({ ...account, type: 'oauth', bridge: person, ...more });
  return {
    client,
    backend,
    account,
    signIn,
    loginFile,
    saveLogin: (text = LOGIN) => writeFileSync(loginFile, text),
    // Who the login belongs to is kept in another file than the login itself, so a test can change
    // the owner and leave the login untouched.
    nameLogin: (accountUuid: string) =>
      writeFileSync(
        join(client.home, '.claude.json'),
        JSON.stringify({ oauthAccount: { accountUuid, emailAddress: `${accountUuid}@example.com` } }),
      ),
    // Lists just the `auth` subcommands in order, such as 'status' and 'login'. Launches with
    // another first argument are left out.
    asked: () => client.launches.filter(({ args }) => args[0] === 'auth').map(({ args }) => args[1]),
  };
}

test('a login that is there is adopted, and only where there surely is none the client signs in', async (t) => {
  const adopted = 'Using the Claude login on this computer.';
  // A readable login is adopted without asking the client. Otherwise its status decides: connected
  // means adopt, even with a torn file or none. Signed out allows a sign-in only where no file
  // exists, since a torn one may still hide a login, and an answer that can't be parsed refuses as
  // well.
  const cases = [
    { login: LOGIN, asked: [], said: adopted },
    { login: '{torn', asked: ['status'], said: adopted },
    { status: '{"loggedIn":true}', asked: ['status'], said: adopted },
    { login: '{torn', status: SIGNED_OUT, asked: ['status'], refused: /could not be read/ },
    { status: 'command not found', asked: ['status'], refused: /could not be read/ },
    { status: undefined, asked: ['status', 'login'], said: 'Finish the sign-in to Claude in your browser.' },
  ];
  for (const { login, status, asked, said, refused } of cases) {
    const { saveLogin, signIn, ...here } = computer(t, status === undefined ? {} : { status });
    if (login !== undefined) saveLogin(login);
    const person = new SignInPerson();
    if (refused) await assert.rejects(signIn(person), refused);
    else await signIn(person);
    assert.deepEqual(here.asked(), asked);
    assert.deepEqual([person.opened, person.questions], [[], []]);
    assert.deepEqual(
      person.notices.map(({ message, accountId }) => [message, accountId]),
      said === undefined ? [] : [[said, 'a1']],
    );
  }
});

test('from another window the person brings a code back, and the client says why it is refused', async (t) => {
  const { client, signIn, loginFile, backend } = computer(
    t,
    { loginCode: 'c0de' },
    { opensHere: () => false },
  );
  const wrong = new SignInPerson('wrong');
  await assert.rejects(signIn(wrong), { message: 'Login failed: Invalid authorization code' });
  assert.equal(existsSync(loginFile), false);
  // The spaces around the code are trimmed before it is entered, or the client would refuse it as
  // it did the wrong one.
  const person = new SignInPerson(' c0de ');
  await signIn(person);
  assert.deepEqual(person.opened, ['https://claude.example/oauth?state=s']);
  // `true` is a program that does nothing and exits, so the client has a browser to start but no
  // page appears.
  assert.equal(client.launches.at(-1)?.env.BROWSER, 'true', 'no browser opens where nobody looks');
  assert.equal((await backend.health()).state, 'healthy');
  const words = [...person.notices, ...person.questions].map(({ message }) => message).join(' ');
  assert.doesNotMatch(words, /harness|agent-sdk|claude-code|config_dir|cli/i);
  client.order({ refusesLogin: 'Your organization does not allow this.' });
  // A login exists by now. Without `again` it would be adopted, and the client would never get to
  // refuse.
  await assert.rejects(signIn(new SignInPerson(), { again: true }), {
    message: 'Your organization does not allow this.',
  });
  await assert.rejects(signIn(new SignInPerson(), { type: 'api_key' }), /signs in through Claude/);
});

test('a stopped sign-in ends the client and leaves no login', async (t) => {
  const { signIn, loginFile, client } = computer(t, { loginCode: 'c' }, { opensHere: () => false });
  const person = new SignInPerson();
  // The first notice here is the one with the link, so by then the client is running and the stop
  // hits a sign-in that waits for its code.
  const asked = new Promise<void>((resolve) => {
    person.onNotice = () => resolve();
  });
  const signingIn = signIn(person);
  await asked;
  person.stop();
  await assert.rejects(signingIn, { message: 'Sign in cancelled' });
  // `login` rejects as soon as the person stops, while the task that holds the store is still
  // ending the client. An empty task queued behind it settles once that work is done.
  await runExclusiveStoreTask(client.configDir, async () => {});
  assert.equal(existsSync(loginFile), false);
  // Signal 0 only tests whether a process exists, and ESRCH says that it doesn't. With no launch
  // the fallback 0 means the test's own process group, which doesn't throw, so the check would
  // fail.
  assert.throws(() => process.kill(client.launches.at(-1)?.pid ?? 0, 0), { code: 'ESRCH' });
  // Here the person ends the question itself, without a stop. The client hasn't ended, so the
  // error of the prompt is passed on and the client is ended after it.
  await assert.rejects(signIn(new SignInPerson(new Error('Sign in cancelled'))), {
    message: 'Sign in cancelled',
  });
  assert.equal(existsSync(loginFile), false);
});

test("the browser that a client opened is the person's: nothing waits for its end, and no stop ends it", async (t) => {
  const { signIn, client, loginFile } = computer(t, { opensBrowser: true });
  const browser = () => Number(readFileSync(browserFile(client.folder), 'utf8'));
  await signIn(new SignInPerson());
  // `process.kill` throws if the process is gone. It thus proves that the browser outlived the
  // sign-in, and ends it in the same step.
  assert(existsSync(loginFile) && process.kill(browser()));

  rmSync(loginFile);
  // An expected code keeps the client waiting after it has opened the browser, so the sign-in is
  // still pending when the stop comes.
  client.order({ opensBrowser: true, loginCode: 'from the page' });
  const person = new SignInPerson();
  const stopped = signIn(person);
  // Nothing has been launched yet at this point, so the file still holds the process id of the
  // first browser. The loop waits until the second one has replaced it.
  const before = browser();
  while (browser() === before) await wait(10);
  person.stop();
  await assert.rejects(stopped, { message: 'Sign in cancelled' });
  await runExclusiveStoreTask(client.configDir, async () => {});
  assert(process.kill(browser()));
});

test('a sign-in waits for the store, decides on what it finds then, and says whom it waits for', async (t) => {
  const { signIn, saveLogin, client, asked, loginFile } = computer(t);
  // Keeps the store busy while the sign-in queues up. When it was asked for, there was no login
  // and the client would have signed in; the torn file written meanwhile must make it refuse, so
  // only 'status' is asked.
  const held = Promise.withResolvers<void>();
  const before = runExclusiveStoreTask(client.configDir, () => held.promise);
  client.order({ status: SIGNED_OUT });
  const late = assert.rejects(signIn(new SignInPerson()), /could not be read/);
  saveLogin('{torn');
  held.resolve();
  await Promise.all([before, late]);
  assert.deepEqual(asked(), ['status']);

  rmSync(loginFile);
  client.order({});
  const lease = acquireSessionLease(client.configDir, {
    owner: 'T-1',
    // The sign-in asks the holder of the lease to let go and goes on once it has. `lease` is used
    // inside its own initializer, which works because the callback runs later.
    letGo: () => void lease.then((end) => end()),
  });
  await lease;
  const person = new SignInPerson();
  await signIn(person);
  assert.match(person.notices[0]?.message ?? '', /^Waiting for 1 conversation/);
});

test('a login that was saved counts, however the client ended', async (t) => {
  const here = computer(
    t,
    { status: SIGNED_OUT },
    {
      // Stands for a client that saves the login and then fails. There was no login before, so the
      // new one counts and the error is dropped.
      startSignIn: async () => {
        here.saveLogin();
        throw new Error('It never answered.');
      },
    },
  );
  await here.signIn(new SignInPerson());
  assert.equal(existsSync(here.loginFile), true);
  // The same text is saved again, so the login is the same as before. Nothing new speaks for
  // success, and the failure is passed on.
  await assert.rejects(here.signIn(new SignInPerson(), { again: true }), { message: 'It never answered.' });
});

test('a reading tells a login behind a missing or old client from one that is gone', async (t) => {
  const { backend, saveLogin, nameLogin, loginFile, client, account } = computer(t, { version: '2.1.311' });
  assert.deepEqual(await backend.health(), { state: 'unsigned' });
  saveLogin();
  nameLogin('ada');
  // The stamp is taken out because it holds values that differ from run to run; just its keys are
  // compared.
  const { stamp, ...health } = await backend.health();
  assert.deepEqual(health, { state: 'expiring', authType: 'oauth', identity: { label: 'ada@example.com' } });
  assert.deepEqual(Object.keys(stamp ?? {}), ['login', 'written', 'client']);
  assert.deepEqual(
    [backend.authTypes(), backend.unavailable(), backend.binding()],
    [['oauth'], undefined, { via: 'default-login' }],
  );

  const older = new StandInClaude(undefined, { version: '2.0.9' });
  t.after(() => older.remove());
  // Only the client changes. The login is still read from the first computer's folder, which is
  // why the identity stays known below.
  process.env.AMBROVEX_CLAUDE_CLI = older.executable;
  const outdated = await backend.health();
  assert.deepEqual([outdated.state, outdated.reason], ['degraded', 'client_outdated']);
  assert.match(outdated.detail ?? '', /2\.0\.9.*2\.1\.200/);
  process.env.AMBROVEX_CLAUDE_CLI = join(client.folder, 'nowhere');
  const missing = await backend.health();
  assert.deepEqual([missing.reason, missing.identity?.label], ['client_missing', 'ada@example.com']);
  assert.equal(statusFromHealth(missing).connected, true);
  assert.deepEqual(backend.authTypes(), []);
  assert.match(backend.unavailable()?.detail ?? '', /not installed/);
  await assert.rejects(
    backend.login({ ...account, type: 'oauth', bridge: new SignInPerson() }),
    /not installed/,
  );
  writeFileSync(loginFile, '{torn');
  // The client is still missing here, but the store is read first, and an unreadable login gives
  // 'unknown' before the client is checked.
  assert.deepEqual(await backend.health(), { state: 'degraded', reason: 'unknown' });
  rmSync(loginFile);
  assert.deepEqual(await backend.health(), { state: 'unsigned' });
});

test('only a login that was written anew counts as renewed', async (t) => {
  const here = computer(
    t,
    {},
    {
      run: async (args) => {
        // `renews` is declared further down, which works because this runs only on `renew`. The
        // exit code is 0 both times, so only the changed token can make the outcome 'renewed'.
        if (renews) here.saveLogin(LOGIN.replace('old', 'new'));
        return { code: 0, stdout: args.join(' '), stderr: '' };
      },
    },
  );
  let renews = false;
  here.saveLogin();
  assert.deepEqual(await here.backend.renew(), { outcome: 'unchanged' });
  renews = true;
  assert.deepEqual(await here.backend.renew(), { outcome: 'renewed' });
});

test('on a computer that runs work only the login that the app made there is signed out', async (t) => {
  const { backend, account, client, signIn, saveLogin, nameLogin, loginFile, asked } = computer(
    t,
    { loginCode: 'c0de' },
    { pasteCode: true },
  );
  assert.deepEqual(await backend.logout(account), { login: 'signed-out' }, 'there is none');
  const person = new SignInPerson('c0de');
  // The name has to be there before the sign-in, since the record made at its end is later
  // compared with the login's owner.
  nameLogin('ada');
  await signIn(person);
  // With `pasteCode` the page isn't opened on this computer; the person just gets the link.
  assert.deepEqual(person.opened, []);
  assert.deepEqual(
    person.notices.map(({ kind }) => kind),
    ['auth_url'],
  );
  const record = join(account.dir, MADE_LOGIN_FILE);
  // The mask drops the file type bits and leaves the permissions: only the owner may read or write
  // the record.
  assert.equal((statSync(record).mode & 0o777).toString(8), '600');
  assert(!readFileSync(record, 'utf8').includes('ada'));

  nameLogin('grace');
  assert.deepEqual(await backend.logout(account), { login: 'kept' }, 'another login took its place');
  rmSync(join(client.home, '.claude.json'));
  assert.deepEqual(await backend.logout(account), { login: 'not-signed-out' }, 'nobody knows whose it is');
  nameLogin('ada');
  // Neither the foreign login nor the one without a known owner led to a launch of `logout`.
  assert(!asked().includes('logout'));
  // The record alone is enough for the sign-out: it works from another path, with the account's
  // folder gone.
  const moved = join(client.folder, 'moved.json');
  writeFileSync(moved, readFileSync(record));
  rmSync(account.dir, { recursive: true });
  assert.equal(await backend.signOutMadeLogin(moved), 'signed-out');
  assert.equal(existsSync(loginFile), false);
  saveLogin();
  // There is no record here either, as in the first sign-out of this test, but now a login exists,
  // so the answer is 'kept' and not 'signed-out'.
  assert.deepEqual(await backend.logout(account), { login: 'kept' }, 'it was there before');

  rmSync(loginFile);
  client.order({ status: 'nothing that can be read' });
  await assert.rejects(signIn(new SignInPerson()), /^Error: That computer's Claude login could not be read/);
});

test("the home's sign-out leaves the computer signed in", async (t) => {
  const { backend, account, saveLogin, loginFile, asked } = computer(t);
  saveLogin();
  // Without `pasteCode` the sign-out returns at once: no client is launched and the file stays.
  assert.equal(await backend.logout(account), undefined);
  assert.deepEqual([existsSync(loginFile), asked()], [true, []]);
});

test('the words of the client tell a login only when they surely do', () => {
  const max = { loggedIn: true, authMethod: 'claude.ai', email: 'ada@example.com', subscriptionType: 'max' };
  assert.deepEqual(parseStatus(JSON.stringify(max)), {
    connected: true,
    authType: 'oauth',
    identity: { label: 'ada@example.com', plan: 'Max' },
  });
  // A plan that isn't known is passed on as the client wrote it, whereas 'max' becomes 'Max'.
  assert.equal(parseStatus(JSON.stringify({ ...max, subscriptionType: 'solo' }))?.identity?.plan, 'solo');
  assert.deepEqual(parseStatus(SIGNED_OUT), { connected: false });
  // The result is undefined and not `connected: false`, even for valid JSON that lacks `loggedIn`.
  // The sign-in relies on the difference: false lets it go ahead where no login is stored,
  // undefined makes it refuse.
  for (const words of ['command not found', '', 'null', '{}']) assert.equal(parseStatus(words), undefined);
});
