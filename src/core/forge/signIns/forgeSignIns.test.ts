/*
 * Drives ForgeSignIns from sign-in to sign-out against local servers, with a clock that moves only
 * when a test moves it. signInsOf builds a new set for each test that needs one, with probes for
 * the reported states, the renewals that reached the server and the lines of the log. Within a
 * test the order of steps matters, as later counts and states build on earlier ones. The last two
 * tests need no such set.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { GitHub } from '../../../../test/standins/github/github.ts';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { answerFor } from '../../../../test/standins/outsideFetch.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { git } from '../../git/gitProcess.ts';
import { configureGitSignIn } from '../../processes/gitSignIn.ts';
import { GITHUB_API_URL } from '../github/githubApiBase.ts';
import { type GitHubCli, githubCli } from '../github/githubCli.ts';
import { createGitHubSignIn, GITHUB_OAUTH_URL, githubOAuthBaseUrl } from '../github/githubSignIn.ts';
import { createGitHubServer } from '../github/githubUser.ts';
import { ForgeSignIns } from './forgeSignIns.ts';
import { HEALTH_LOG, HEALTH_LOG_MAX_BYTES, HealthLog } from './healthLog.ts';
import { ForgeSignInStore } from './signInStore.ts';

const folder = repositoriesFolder();
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const RENEWAL = /grant_type=refresh_token/;

/** Sign-ins on a folder of their own, before a GitHub on this computer. */
async function signInsOf(t: TestContext, cli: Partial<GitHubCli> = {}) {
  const github = await GitHub.start(t);
  const clock = { now: Date.parse('2026-09-24T19:16:00Z') };
  const store = new ForgeSignInStore(join(testFolder(t), 'forges'));
  const signIns = new ForgeSignIns({
    store,
    providers: [
      createGitHubSignIn({
        clientId: 'the-app',
        oauthBaseUrl: GITHUB_OAUTH_URL,
        apiBaseUrl: GITHUB_API_URL,
        sleep: async () => {},
      }),
    ],
    servers: { github: createGitHubServer({ github: GITHUB_API_URL }) },
    cli: { ...githubCli, find: () => undefined, ...cli },
    push: () => {},
    now: () => clock.now,
  });
  const states: string[] = [];
  signIns.onHealthChange(({ to }) => states.push(to));
  return {
    github,
    clock,
    store,
    signIns,
    states,
    renewals: () => github.requests.filter(({ body }) => RENEWAL.test(body)).length,
    log: () => readFileSync(join(store.root, HEALTH_LOG), 'utf8').trimEnd().split('\n'),
    /** The person types the code as soon as they see it. */
    signIn: (login: string, stopped = new AbortController().signal) => {
      github.account(login);
      const showCode = ({ userCode }: { readonly userCode: string }) =>
        github.signIns.typeCode(userCode, login);
      return signIns.signInWithCode('github.com', { stopped, showCode });
    },
  };
}

test('a sign-in that ends by itself is renewed once for all who ask, until the person takes it back', async (t) => {
  const { github, clock, store, signIns, states, renewals, log, signIn } = await signInsOf(t);
  // Set before the sign-in, as the life goes out with the token: signed in at 19:16, it ends at
  // 03:16 the next day.
  github.signIns.tokenLifeS = 8 * 3600;
  github.make('acme/web', { private: true, members: { ada: 'write' } });
  await signIn('ada');
  const first = store.read('github.com');
  assert.deepEqual(first?.scopes, ['repo', 'workflow']);
  configureGitSignIn({
    askpass: join(import.meta.dirname, '../../../../resources/git-askpass'),
    signInDir: store.root,
    hosts: signIns.gitHosts(),
  });

  // An hour past the token's end. The server drops the token too, so a caller that still sent the
  // old one would not be known there.
  clock.now += 9 * HOUR_MS;
  github.signIns.logins.delete(first.token);
  const clone = async () => {
    await signIns.token('github.com');
    await git(folder, ['clone', '-q', 'https://github.com/acme/web.git', 'web']);
  };
  // Four callers meet a renewal that is due, one of them with capitals in the host's name. They
  // have to share it: a second request would show in the count.
  const [one, other] = await Promise.all([
    signIns.token('github.com'),
    signIns.token('GitHub.com'),
    signIns.checkHealth(),
    clone(),
  ]);
  // A refusal of a request that had left with the token before.
  signIns.rejected('github.com');
  await signIns.checkNow('github.com');
  const second = store.read('github.com');
  assert.deepEqual([one, other, renewals(), states], [second?.token, second?.token, 1, ['ok']]);
  assert.notEqual(second?.token, first.token);
  assert.deepEqual([second?.login, second?.createdAt], ['ada', first.createdAt]);

  github.signIns.revoke('ada');
  clock.now += MINUTE_MS;
  signIns.rejected('github.com');
  // The second check finds no refresh token left and so asks for no renewal: the count of 2 is the
  // one granted and the one refused.
  await signIns.checkNow('github.com');
  await signIns.checkNow('github.com');
  // A refused renewal takes only the refresh token off the file; the login, the scopes and the
  // dead token stay.
  const { refreshToken, ...kept } = second ?? {};
  assert.ok(refreshToken);
  assert.deepEqual([store.read('github.com'), renewals(), states], [kept, 2, ['ok', 'needs_reauth']]);
  assert.deepEqual(log(), [
    '2026-09-24T19:16:00.000Z github.com sign-in none -> ok (signed in, answered 200, short-lived until 2026-09-25T03:16:00.000Z)',
    '2026-09-25T04:17:00.000Z github.com sign-in renewal refused (bad_refresh_token)',
    '2026-09-25T04:17:00.000Z github.com sign-in ok -> needs_reauth (answered 401, the renewal was refused (bad_refresh_token))',
  ]);

  await signIn('ada');
  const saved = readdirSync(store.root, { recursive: true, encoding: 'utf8' }).map((name) =>
    join(store.root, name),
  );
  const secrets = [store.read('github.com')?.token ?? '', store.read('github.com')?.refreshToken ?? ''];
  // Of the files below the store, only sign-in.json may hold a secret, and each one is open to its
  // owner alone.
  for (const path of saved.filter((one) => statSync(one).isFile())) {
    const holds = secrets.some((secret) => readFileSync(path, 'utf8').includes(secret));
    assert.deepEqual([holds, statSync(path).mode & 0o777], [path.endsWith('/sign-in.json'), 0o600], path);
  }
  assert.equal(statSync(store.dirFor('github.com')).mode & 0o777, 0o700);
});

test('a renewal comes in time, outlasts a host that is away, and brings back nothing that was signed out', async (t) => {
  const { github, clock, store, signIns, states, renewals, signIn } = await signInsOf(t);
  const renewed: string[] = [];
  signIns.onRenewed((host) => renewed.push(host));
  github.signIns.tokenLifeS = 8 * 3600;
  await signIn('ada');
  // 16 minutes before the end is too early for a renewal; 7 minutes later, with 9 left, it is due.
  clock.now += 8 * HOUR_MS - 16 * MINUTE_MS;
  await signIns.checkHealth();
  assert.equal(renewals(), 0);

  clock.now += 7 * MINUTE_MS;
  // A host out of reach must not cost the refresh token, or the next check would have nothing to
  // renew with.
  github.isDown = true;
  await signIns.checkHealth();
  assert.ok(store.read('github.com')?.refreshToken);
  github.isDown = false;
  await signIns.checkHealth();
  assert.deepEqual([states, renewals(), renewed], [['ok', 'unavailable', 'ok'], 1, ['github.com']]);

  clock.now += 9 * HOUR_MS;
  // The host grants this renewal, but it can't be saved. token passes the error on, freshen only
  // logs it, and once writing works the count is 2, one from before and one from here: the granted
  // answer was held and not asked for again.
  const write = t.mock.method(store, 'write', () => {
    throw new Error('the disk is full');
  });
  await assert.rejects(signIns.token('github.com'), /disk is full/);
  await signIns.freshen('github.com');
  write.mock.restore();
  const token = await signIns.token('github.com');
  assert.deepEqual([github.signIns.loginOf(token), renewals()], ['ada', 2]);
  renewed.length = 1;

  clock.now += 9 * HOUR_MS;
  // Signs out while the renewal is on its way and then lets the server grant it. The new token has
  // to be dropped, or it would bring the sign-in back.
  github.meet(/access_token/, (carryOut) => {
    signIns.signOut('github.com');
    return carryOut();
  });
  assert.equal(await signIns.token('github.com'), undefined);
  assert.deepEqual([store.hosts(), signIns.stateOf('github.com'), renewed.length], [[], 'none', 1]);
});

test('a code that is refused or given up leaves no sign-in, and a 403 proves nothing against one', async (t) => {
  const { github, signIns, store, signIn } = await signInsOf(t);
  const refuse = ({ userCode }: { readonly userCode: string }) =>
    github.signIns.typeCode(userCode, 'refused');
  // One signal serves three attempts and is aborted only in the last, so the first two fail for
  // reasons of their own.
  const stop = new AbortController();
  await assert.rejects(
    signIns.signInWithCode('github.com', { stopped: stop.signal, showCode: refuse }),
    /GitHub refused the sign-in/,
  );
  github.meet(/device\/code/, () => ({
    ...{ status: 200, body: { device_code: 'd', user_code: 'u', expires_in: 3, interval: 0 } },
  }));
  // An interval of 0 is raised to one second, so a life of 3 seconds has room for three questions,
  // after 1, 2 and 3 seconds. Each needs its pending answer here.
  for (let time = 0; time < 3; time += 1) {
    github.meet(/access_token/, () => ({ status: 200, body: { error: 'authorization_pending' } }));
  }
  const ignore = () => {};
  await assert.rejects(
    signIns.signInWithCode('github.com', { stopped: stop.signal, showCode: ignore }),
    /expired/,
  );
  const giveUp = () => stop.abort(new Error('given up'));
  await assert.rejects(
    signIns.signInWithCode('github.com', { stopped: stop.signal, showCode: giveUp }),
    /given up/,
  );
  assert.deepEqual(store.hosts(), []);

  await signIn('ada');
  github.meet(/GET \/user/, () => ({ status: 403, body: {} }));
  await signIns.checkNow('github.com');
  assert.equal(signIns.stateOf('github.com'), 'unavailable');
  github.meet(/GET \/user/, () => ({ status: 200, body: 'hello' }));
  await signIns.checkNow('github.com');
  // A file that can't be parsed yields no token and the state unknown, and it is left as it was,
  // neither overwritten nor deleted.
  writeFileSync(join(store.dirFor('github.com'), 'sign-in.json'), '{');
  assert.deepEqual(
    [await signIns.token('github.com'), signIns.stateOf('github.com')],
    [undefined, 'unknown'],
  );
  assert.equal(readFileSync(join(store.dirFor('github.com'), 'sign-in.json'), 'utf8'), '{');
});

test('a key takes the place of a sign-in only once the host takes the key', async (t) => {
  const { github, signIns, store } = await signInsOf(t);
  const ada = github.account('ada');
  const sign = (key: string, address = 'github.com') =>
    signIns.signInWithKey({ kind: 'github', address, key });
  assert.deepEqual(await sign(` ${ada}\n`, 'https://github.com/acme'), { ok: true, host: 'github.com' });
  const asked = github.requests.length;
  const badKey = { ok: false, host: 'github.com', problem: 'key' };
  assert.deepEqual(await sign('two words'), badKey);
  assert.equal(github.requests.length, asked);
  assert.deepEqual(await sign('ghp_unknown'), badKey);
  // An unknown host must first answer as a server of the kind, and this one doesn't. The port is
  // not part of the host's name in the result.
  assert.deepEqual(await sign('key', 'git.acme.test:8443'), {
    ...{ ok: false, host: 'git.acme.test', problem: 'not-server' },
  });
  assert.deepEqual([store.hosts(), store.read('github.com')?.token], [['github.com'], ada]);
  // The host's name becomes a folder's name in the store, so one that is empty, holds a slash of
  // either sort or has two dots in a row is refused.
  for (const host of ['', '..', '../x', 'a/b', 'a\\b', '/etc', 'a..b']) {
    assert.throws(() => store.dirFor(host), /not the name of a host/, host);
    await assert.rejects(signIns.token(host), /not the name of a host/, host);
  }
});

test("a sign-in of GitHub's program is asked of the program, for a server of the person's own too", async (t) => {
  const place = testFolder(t);
  const program = join(place, 'gh');
  mkdirSync(place, { recursive: true });
  writeFileSync(program, `#!/bin/sh\necho "$*" >> ${place}/asked\necho gho_server\n`);
  chmodSync(program, 0o755);
  const asked = () => readFileSync(join(place, 'asked'), 'utf8').trimEnd().split('\n');
  const server = createServer((request, response) => {
    const knows = request.url === '/api/v3/user' && request.headers.authorization === 'Bearer gho_server';
    // After the sign-out at the end the host is unknown again, and this answer is all that shows
    // it to be a GitHub server when the key is tried.
    const nobody = { message: 'Must authenticate to access this API.', documentation_url: 'https://docs' };
    response.writeHead(knows ? 200 : 401).end(JSON.stringify(knows ? { login: 'ada' } : nobody));
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  t.after(() => server.close());
  t.after(answerFor('git.acme.test', `http://127.0.0.1:${(server.address() as AddressInfo).port}`));
  const { clock, signIns, store } = await signInsOf(t, { find: () => program });

  const address = 'git@git.acme.test:web/shop.git';
  assert.deepEqual(await signIns.signInWithCli(address), { ok: true, host: 'git.acme.test' });
  const { createdAt: _, ...saved } = store.read('git.acme.test') ?? {};
  // The token on file is empty: the program holds the real one and is asked for it at need.
  assert.deepEqual(saved, {
    ...{ token: '', scopes: [], login: 'ada', kind: 'github', way: 'cli', program },
    gitUser: 'x-access-token',
  });
  assert.deepEqual(signIns.knownHosts(), [{ host: 'git.acme.test', kind: 'github' }]);
  const before = asked().length;
  const tokens = await Promise.all([signIns.token('git.acme.test'), signIns.token('git.acme.test')]);
  assert.deepEqual(
    [tokens, asked().slice(before)],
    [['gho_server', 'gho_server'], ['auth token --hostname git.acme.test']],
  );
  // A token is kept while the time is below its end, so at exactly 60 seconds the program runs
  // again. The refusal then drops the kept token early: 1 shared run, 1 by age and 1 after the
  // refusal make 3.
  clock.now += MINUTE_MS;
  await signIns.token('git.acme.test');
  signIns.rejected('git.acme.test');
  await signIns.token('git.acme.test');
  assert.equal(asked().length, before + 3);
  await signIns.checkNow('git.acme.test');

  // Without the right to execute, the program can't be asked. That gives no token and the state
  // unknown, not an error.
  chmodSync(program, 0o644);
  clock.now += MINUTE_MS;
  assert.deepEqual(
    [await signIns.token('git.acme.test'), signIns.stateOf('git.acme.test')],
    [undefined, 'unknown'],
  );
  signIns.signOut('git.acme.test');
  const byKey = { kind: 'github', address: 'git.acme.test', key: 'gho_server' } as const;
  assert.deepEqual(await signIns.signInWithKey(byKey), { ok: true, host: 'git.acme.test' });
});

test('a long log keeps its newest lines whole', (t) => {
  const root = testFolder(t);
  const path = join(root, HEALTH_LOG);
  // The lines take 63 to 66 bytes each, 78,090 in all, which has to be over the limit for a cut to
  // happen.
  const old = Array.from({ length: 1200 }, (_, line) => `${line} ${'-'.repeat(60)}`);
  writeFileSync(path, `${old.join('\n')}\n`, { mode: 0o600 });
  new HealthLog(root, () => 1000).add('github.com sign-in unknown -> needs_reauth (answered 401)');
  const lines = readFileSync(path, 'utf8').trimEnd().split('\n');
  assert.ok(statSync(path).size <= HEALTH_LOG_MAX_BYTES / 2);
  assert.equal(
    lines.pop(),
    '1970-01-01T00:00:01.000Z github.com sign-in unknown -> needs_reauth (answered 401)',
  );
  // A log cut to a handful of lines would pass the comparison below too, which looks only at the
  // tail.
  assert.ok(lines.length > 100);
  assert.deepEqual(lines, old.slice(-lines.length));
});

test('only a run from source signs in elsewhere', () => {
  // The slash at the end is dropped from the address. With true as the first argument the setting
  // is ignored, and without a setting the public address serves.
  const elsewhere = { AMBROVEX_GITHUB_OAUTH_URL: 'http://127.0.0.1:9/' };
  assert.equal(githubOAuthBaseUrl(false, elsewhere), 'http://127.0.0.1:9');
  assert.equal(githubOAuthBaseUrl(true, elsewhere), GITHUB_OAUTH_URL);
  assert.equal(githubOAuthBaseUrl(false, {}), GITHUB_OAUTH_URL);
});
