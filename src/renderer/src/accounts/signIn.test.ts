import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { type HomeAnswers, standInHome } from '../../../../test/standins/standInHome.ts';
import type { AccountView } from '../../../shared/records/account.ts';
import { SignIn, type SignInView } from './signIn.ts';

const ACCOUNT: AccountView = {
  id: 'a',
  providerId: 'xai',
  kind: 'api_key',
  label: 'Personal',
  enabled: true,
  createdAt: 0,
  connected: true,
  pinned: false,
};
const KEY = { providerId: 'xai', type: 'api_key' } as const;

/** A window whose sign-ins end when the test says. */
function signInOf(answers: HomeAnswers = {}) {
  // In the order the sign-ins were begun: the first entry ends "window-1".
  const ends: PromiseWithResolvers<AccountView>[] = [];
  const held = () => {
    const end = Promise.withResolvers<AccountView>();
    ends.push(end);
    return end.promise;
  };
  // Answers given by a test come last and so replace these.
  const home = standInHome({
    'amx:accounts:add': held,
    'amx:accounts:sign-in': held,
    'amx:auth:prompt-reply': () => ({ ok: true }),
    'amx:auth:stop': () => ({ ok: true }),
    ...answers,
  });
  // Keeps all views, not just the last, so that a test can look for something that was shown in
  // passing.
  const shown: (SignInView | null)[] = [];
  let ids = 0;
  const signIn = new SignIn({
    api: home.api,
    show: (view) => shown.push(view),
    newId: () => {
      ids += 1;
      return `window-${ids}`;
    },
    now: () => 1_000,
  });
  const ask = (signInId: string, promptId = 'p') =>
    home.push('amx:auth:prompt', { kind: 'secret', promptId, signInId, providerId: 'xai', message: 'Key?' });
  return { home, signIn, ends, ask, last: () => shown.at(-1), shown };
}

test("a window shows its own sign-in alone, and keeps nothing of what it's told", async () => {
  const { home, signIn, ends, ask, last, shown } = signInOf();
  const signedIn = signIn.begin(KEY);
  // Carries another id, so the view must not take up its question.
  ask('another window');
  assert.equal(last()?.question, null);
  ask('window-1');
  assert.equal(last()?.question?.message, 'Key?');
  await signIn.answer('the secret');
  assert.deepEqual(home.asked, [
    ['amx:accounts:add', 'xai', 'api_key', { signInId: 'window-1' }],
    ['amx:auth:prompt-reply', 'p', 'the secret'],
  ]);
  assert.equal(last()?.question, null);
  ends[0]?.resolve(ACCOUNT);
  await signedIn;
  assert.equal(last(), null);
  // The answer went to the home, but must not have passed through any view.
  assert(!JSON.stringify(shown).includes('the secret'));
  ask('window-1');
  assert.equal(last(), null, 'nothing is heard after its end');
});

test('a sign-in that was given up is stopped at the home, and its end changes nothing any more', async () => {
  const { home, signIn, ends, last } = signInOf();
  const first = signIn.begin(KEY);
  const second = signIn.begin({ ...KEY, accountId: 'a' });
  // The first call, the add, is cut off. Beginning anew stops the old sign-in before it asks for
  // the new one.
  assert.deepEqual(home.asked.slice(1), [
    ['amx:auth:stop', 'window-1'],
    ['amx:accounts:sign-in', 'a', { signInId: 'window-2' }],
  ]);
  // This end belongs to "window-1", while "window-2" is current, so the view must stay running.
  ends[0]?.reject(new Error('Sign in cancelled'));
  await first;
  assert.equal(last()?.state, 'running');
  signIn.cancel();
  // Even a success that comes after the cancel must not bring a view back.
  ends[1]?.resolve(ACCOUNT);
  await second;
  assert.deepEqual([last(), home.asked.at(-1)], [null, ['amx:auth:stop', 'window-2']]);
});

test('a refusal stands until the person goes on, and then the same is tried again', async () => {
  const { home, signIn, ends, last } = signInOf();
  const first = signIn.begin(KEY);
  ends[0]?.reject(new Error('No key was entered. Paste your Grok key, then try again.'));
  await first;
  assert.deepEqual([last()?.state, last()?.failure?.slice(0, 19)], ['failed', 'No key was entered.']);
  // The failed sign-in needs no stop at the home, so the next call is the same add under a new id.
  void signIn.again();
  assert.equal(last()?.state, 'running');
  assert.deepEqual(home.asked.at(-1), ['amx:accounts:add', 'xai', 'api_key', { signInId: 'window-2' }]);
});

test('a code that ran out is stopped and says so', async (t: TestContext) => {
  // Switched on before the sign-in starts, so that its expiry timer is a mocked one.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { home, signIn, ends, last } = signInOf();
  const first = signIn.begin({ providerId: 'github-copilot', type: 'oauth' });
  const code = { signInId: 'window-1', providerId: 'github-copilot', message: 'Type it there.' };
  home.push('amx:auth:notice', { kind: 'device_code', ...code, userCode: 'AB', url: 'u', expiresAt: 61_000 });
  // The code ends at 61000 and the clock says 1000, so the timer is set for 60000 ms: one short of
  // that it still runs, and the next tick ends it.
  t.mock.timers.tick(59_999);
  assert.equal(last()?.state, 'running');
  t.mock.timers.tick(1);
  assert.deepEqual([last()?.state, home.asked.at(-1)], ['expired', ['amx:auth:stop', 'window-1']]);
  // The stop makes the home's call fail later. That must not turn "expired" into "failed".
  ends[0]?.reject(new Error('Sign in cancelled'));
  await first;
  assert.equal(last()?.state, 'expired');
});
