/*
 * Tests signing in at three levels. The first tests run whole logins through PiAccountBackend,
 * with OpenAI's token service replaced and the browser's return sent to a real loopback listener.
 * The next checks how buildAuthInteraction turns the library's prompts and events into the app's
 * questions and notices. The last two use RunningSignIn alone, for its time limit and for a second
 * person joining. SignInPerson plays the human throughout: it gives scripted answers and records
 * what it was asked and told.
 */
import assert from 'node:assert/strict';
import { mock, type TestContext, test } from 'node:test';
import { SignInPerson } from '../../../test/standins/signInPerson.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { buildAuthInteraction } from './authInteraction.ts';
import { PiAccountBackend } from './piAccountBackend.ts';
import { RunningSignIn, SIGN_IN_LIMIT_MS } from './runningSignIn.ts';

/** The port of a return is OpenAI's choice, so each test run listens on a loopback address of its own. */
const LISTENS_ON = `127.1.${(process.pid >> 8) % 256}.${(process.pid % 254) + 1}`;
process.env.PI_OAUTH_CALLBACK_HOST = LISTENS_ON;

const account = { providerId: 'openai-codex', accountId: 'a1' };

/** A sign-in token that names its subscription, as OpenAI's do. */
const token = (owner: string) =>
  ['h', { 'https://api.openai.com/auth': { chatgpt_account_id: owner } }, 's']
    .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.');

/** Stands in for OpenAI's sign-in service; all else goes where it is addressed. */
function standInForOpenAi(t: TestContext, answer: (body: URLSearchParams) => Response): void {
  // The real fetch is kept before the mock takes its place; calling the global one from inside the
  // mock would recurse without end.
  const { fetch } = globalThis;
  t.mock.method(globalThis, 'fetch', async (...[input, init]: Parameters<typeof fetch>) =>
    String(input).startsWith('https://auth.openai.com/')
      ? answer(new URLSearchParams(String(init?.body)))
      : fetch(input, init),
  );
}

function codex(t: TestContext, opensHere = true) {
  const dir = testFolder(t);
  const backend = new PiAccountBackend({
    modelsPath: `${dir}/models.json`,
    catalogBaseUrl: 'http://127.0.0.1:9',
    opensHere: () => opensHere,
  });
  t.after(() => backend.settled(account.accountId));
  // The same reference serves login, health and renewal, so all of them work on one account in one
  // folder.
  const ref = { ...account, dir };
  return { backend, ref, signIn: (bridge: SignInPerson) => backend.login({ ...ref, type: 'oauth', bridge }) };
}

test('a return from the browser counts only with the state that this sign-in sent', async (t) => {
  // The assertion also guards the exchange: had the guessed return been accepted, its code 'evil'
  // would arrive here and fail the login.
  standInForOpenAi(t, (body) => {
    assert.equal(body.get('code'), 'good');
    return Response.json({ access_token: token('ada'), refresh_token: 'r', expires_in: 3600 });
  });
  const { backend, ref, signIn } = codex(t);
  const person = new SignInPerson();
  person.onNotice = async (notice) => {
    assert(notice.kind === 'auth_url');
    const page = new URL(notice.url);
    const address = (page.searchParams.get('redirect_uri') ?? '').replace('localhost', LISTENS_ON);
    const back = (state: string, code: string) => fetch(`${address}?state=${state}&code=${code}`);
    // A wrong state is turned away without ending the sign-in, as the proper return right after it
    // still succeeds.
    assert.equal((await back('guessed', 'evil')).status, 400);
    assert.equal((await back(page.searchParams.get('state') ?? '', 'good')).status, 200);
  };
  await signIn(person);
  assert.equal(person.opened.length, 1);
  assert.deepEqual(
    person.questions.map(({ kind }) => kind),
    ['text'],
    'the way to sign in is not asked',
  );
  // The stamp is taken out first because its login value is matched by form, 16 hex digits, while
  // the rest is compared exactly.
  const { stamp, ...health } = await backend.health(ref);
  assert.deepEqual(health, { state: 'healthy', authType: 'oauth' });
  assert.match(stamp?.login ?? '', /^[0-9a-f]{16}$/);
});

test('a lapsed renewal needs a new sign-in, and any other failure says nothing', async (t) => {
  // Read anew at each renewal request, so changing it midway changes how the service refuses.
  let refusal = 'server_error';
  standInForOpenAi(t, (body) =>
    body.get('grant_type') === 'refresh_token'
      ? Response.json({ error: refusal }, { status: 400 })
      : Response.json({ access_token: token('ada'), refresh_token: 'r', expires_in: 60 }),
  );
  const { backend, ref, signIn } = codex(t);
  const pasting = new SignInPerson('the-code');
  await signIn(pasting);
  // The token lasts 60 seconds, which already counts as expiring right after the sign-in; the 3600
  // seconds in the test above count as healthy.
  assert.equal((await backend.health(ref)).state, 'expiring');
  // A server error rejects the renewal but proves nothing about the login, so the state must stay
  // as it was.
  await assert.rejects(backend.renew(ref, 'expires_soon'));
  assert.equal((await backend.health(ref)).state, 'expiring');
  // This refusal means that the refresh token itself is no longer good, and a new sign-in is the
  // way out.
  refusal = 'invalid_grant';
  await assert.rejects(backend.renew(ref, 'vendor_rejected'));
  assert.deepEqual(
    [(await backend.health(ref)).state, (await backend.health(ref)).reason],
    ['needs_reauth', 'refresh_token_lapsed'],
  );
  // Signing in again lifts needs_reauth; the state is expiring and not healthy because the new
  // token is just as short-lived.
  await signIn(new SignInPerson('another-code'));
  assert.equal((await backend.health(ref)).state, 'expiring');
});

test('a browser that cannot open ends the sign-in at once, and a refusal quotes no token', async (t) => {
  // The answer lacks a refresh token and a lifetime, so a login that gets this far fails while
  // holding a token that its message could leak.
  standInForOpenAi(t, () => Response.json({ access_token: token('ada') }));
  const { signIn } = codex(t);
  const person = new SignInPerson();
  // This person has no answer scripted, so the login can end here only through the browser's
  // failure.
  person.noBrowser = new Error('Could not open the sign-in page.');
  await assert.rejects(signIn(person), { message: 'Could not open the sign-in page.' });
  await assert.rejects(signIn(new SignInPerson('the-code')), (error: Error) => {
    assert(!error.message.includes(token('ada')));
    return true;
  });
  t.mock.method(globalThis, 'fetch', async () => {
    throw new TypeError('fetch failed');
  });
  await assert.rejects(signIn(new SignInPerson('the-code')), /^Error: Codex could not be reached\./);
});

test('questions and notices reach the person in the words of the app', async () => {
  const person = new SignInPerson('browser', 'github.example', 'pasted');
  const { prompt, notify } = buildAuthInteraction({
    ...account,
    bridge: person,
    onFatal: assert.fail,
    // A fixed clock makes the expiry exact: 1,000 ms plus 60 seconds gives 61,000.
    now: () => 1_000,
  });
  const options = [{ id: 'browser', label: 'Browser' }];
  assert.equal(await prompt({ type: 'select', message: 'How?', options }), 'browser');
  assert.equal(await prompt({ type: 'text', message: 'Which server?' }), 'github.example');
  // A request for a pasted code reaches the person as an ordinary text question, and its wording
  // is replaced, since the original names a port and a library that mean nothing to them.
  assert.equal(await prompt({ type: 'manual_code', message: 'pi waits on port 1455' }), 'pasted');
  assert.deepEqual(
    person.questions.map(({ kind, accountId }) => [kind, accountId]),
    [
      ['select', 'a1'],
      ['text', 'a1'],
      ['text', 'a1'],
    ],
  );
  assert.doesNotMatch(person.questions[2]?.message ?? '', /\bpi\b|1455/);
  // This message is dropped: the device code below must be the sole notice that arrives.
  notify({ type: 'info', message: 'Listening on port 1455' });
  notify({
    type: 'device_code',
    userCode: 'AB-12',
    verificationUri: 'https://x.example',
    expiresInSeconds: 60,
  });
  const [notice, ...others] = person.notices;
  assert(notice?.kind === 'device_code' && others.length === 0);
  assert.deepEqual([notice.userCode, notice.expiresAt], ['AB-12', 61_000]);
});

test('a sign-in ends at its limit, unless its code says how long it lasts', async (t) => {
  // Comes before the sign-ins are made, so that their limit runs on the mocked timer. Dates stay
  // real.
  mock.timers.enable({ apis: ['setTimeout'] });
  t.after(() => mock.timers.reset());
  const code = {
    kind: 'device_code',
    ...account,
    signInId: '',
    message: '',
    userCode: 'A',
    url: 'u',
  } as const;
  const [plain, open, lasting] = [1, 2, 3].map(() => new RunningSignIn(new SignInPerson()));
  open?.notify(code);
  // Having an expiry is enough to lift the limit: 1 is long past on the real clock, yet this
  // sign-in goes on.
  lasting?.notify({ ...code, expiresAt: 1 });
  mock.timers.tick(SIGN_IN_LIMIT_MS);
  assert.deepEqual(
    [plain, open, lasting].map((signIn) => signIn?.stopped.aborted),
    [true, true, false],
  );
  assert.match(String(plain?.stopped.reason), /not finished in time/);
});

test('whoever joins a sign-in hears what was told and can answer what is open', async () => {
  const [first, second] = [new SignInPerson(), new SignInPerson('typed later')];
  const signIn = new RunningSignIn(first);
  signIn.notify({ kind: 'progress', ...account, signInId: '', message: 'Waits.' });
  const answer = signIn.prompt({
    kind: 'text',
    ...account,
    promptId: 'p',
    signInId: '',
    message: 'The code?',
  });
  // The first person has no answer ready, so the question is still open when the second joins,
  // gets the earlier notice and answers for both.
  signIn.join(second);
  assert.equal(await answer, 'typed later');
  assert.deepEqual(
    second.notices.map(({ message }) => message),
    ['Waits.'],
  );
  // Each person is asked under a prompt id of their own, though it is one question.
  assert.notEqual(first.questions[0]?.promptId, second.questions[0]?.promptId);
  // Someone who joined can stop the sign-in for everybody, not just leave it.
  second.stop();
  assert.equal(signIn.stopped.aborted, true);
  // A question put after the stop is rejected straight away, and the count below shows that the
  // first person never saw it.
  const late = { kind: 'text', ...account, promptId: 'q', signInId: '', message: 'Too late?' } as const;
  await assert.rejects(signIn.prompt(late), { message: 'Sign in cancelled' });
  assert.equal(first.questions.length, 1, 'nobody is asked once it was stopped');
  signIn.end();
});
