import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { GitLab } from '../../../../test/standins/gitlab/gitlab.ts';
import { answerFor } from '../../../../test/standins/outsideFetch.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { ForgeSignIns } from '../signIns/forgeSignIns.ts';
import { ForgeSignInStore } from '../signIns/signInStore.ts';
import { gitlabApiBaseFor } from './gitlabApiBase.ts';
import { createGitLabSignIn } from './gitlabSignIn.ts';
import { createGitLabServer } from './gitlabUser.ts';

test('a server of the person’s own takes a key once it answered as GitLab, and no other address sees it', async (t) => {
  const gitlab = await GitLab.start(t, 'git.acme.test');
  const store = new ForgeSignInStore(join(testFolder(t), 'forges'));
  const endpoints = { gitlab: 'https://gitlab.com/api/v4' };
  const signIns = new ForgeSignIns({
    store,
    providers: [],
    servers: { gitlab: createGitLabServer({ apiBaseFor: (host) => gitlabApiBaseFor(host, endpoints) }) },
    cli: { find: () => undefined, token: async () => assert.fail('no program') },
    push: () => {},
  });
  const seen: unknown[] = [];
  // Gives a username to whoever asks, with or without a key. `isThere` wants a 401 with GitLab's
  // own message from a request without a key, so this 200 must not pass for a GitLab.
  const stranger = createServer((request, response) => {
    seen.push(request.headers.authorization);
    response.writeHead(200).end(JSON.stringify({ username: 'ada' }));
  }).listen(0, '127.0.0.1');
  // The system picks the port, and `address()` has none to tell before the server listens.
  await new Promise((resolve) => stranger.once('listening', resolve));
  t.after(() => stranger.close());
  t.after(answerFor('pages.acme.test', `http://127.0.0.1:${(stranger.address() as AddressInfo).port}`));

  const key = gitlab.account('ada');
  const sign = (address: string, typed = key) =>
    signIns.signInWithKey({ kind: 'gitlab', address, key: typed });
  assert.deepEqual(await sign('pages.acme.test'), {
    ok: false,
    host: 'pages.acme.test',
    problem: 'not-server',
  });
  // One request came, the one without a key. A second entry, or a header in this one, would mean
  // that the key had been offered to the stranger.
  assert.deepEqual(seen, [undefined]);
  // This server did answer as GitLab, so the blame falls on the key and not on the address.
  assert.deepEqual(await sign('git.acme.test', 'wrong'), {
    ok: false,
    host: 'git.acme.test',
    problem: 'key',
  });
  // The address of a page within the server is cut down to its host, under which the sign-in is
  // then saved.
  assert.deepEqual(await sign('https://git.acme.test/acme/web'), { ok: true, host: 'git.acme.test' });
  // The time of saving differs from run to run, so it is left out of the comparison. If nothing
  // was saved, the empty object makes that comparison fail.
  const { createdAt: _, ...saved } = store.read('git.acme.test') ?? {};
  // Git isn't always let in under the login.
  assert.deepEqual(saved, { token: key, scopes: [], login: 'ada', kind: 'gitlab', gitUser: 'oauth2' });
  assert.deepEqual(signIns.knownHosts(), [{ host: 'git.acme.test', kind: 'gitlab' }]);

  // A 403 doesn't tell that the key has ended, so the sign-in only counts as unavailable.
  gitlab.meet(/user$/, () => ({ status: 403, body: {} }));
  await signIns.checkNow('git.acme.test');
  assert.equal(signIns.stateOf('git.acme.test'), 'unavailable');
  // Now the server knows no login for the key, and only a new sign-in helps.
  gitlab.logins.clear();
  await signIns.checkNow('git.acme.test');
  assert.equal(signIns.stateOf('git.acme.test'), 'needs_reauth');
});

test('an application of the person’s own signs in to their server by a code, and is renewed through it', async (t) => {
  const gitlab = await GitLab.start(t, 'git.acme.test');
  gitlab.signIns.applications.add('app-1');
  const store = new ForgeSignInStore(join(testFolder(t), 'forges'));
  const endpoints = { gitlab: 'https://gitlab.com/api/v4' };
  const server = createGitLabServer({ apiBaseFor: (host) => gitlabApiBaseFor(host, endpoints) });
  // The test's own clock, in milliseconds, lets a token grow old without waiting.
  let now = 1_000_000;
  const signIns = new ForgeSignIns({
    store,
    providers: [],
    servers: { gitlab: server },
    applications: { gitlab: createGitLabSignIn({ server, sleep: async () => {} }) },
    cli: { find: () => undefined, token: async () => assert.fail('no program') },
    push: () => {},
    now: () => now,
  });
  assert.deepEqual(signIns.waysOf('git.acme.test', 'gitlab'), ['key', 'browser']);
  // The application sign-in is set up here too, yet the public GitLab isn't offered the browser.
  assert.deepEqual(signIns.waysOf('gitlab.com'), ['key']);
  const sign = (applicationId: string) =>
    signIns.signInWithBrowser(
      { kind: 'gitlab', address: 'https://git.acme.test/acme', applicationId },
      {
        stopped: new AbortController().signal,
        showCode({ userCode, verificationUri }) {
          assert.equal(verificationUri, 'https://git.acme.test/oauth/device');
          // The person's consent is given as soon as the code is shown, so the polling that
          // follows can find it. With a `sleep` that returns at once, no time passes between
          // polls.
          gitlab.signIns.allow(userCode, 'ada');
        },
      },
    );
  // The server knows only app-1. The refusal reaches the person as a server out of reach, and
  // nothing may be saved from the attempt.
  await assert.rejects(sign('another'), /git\.acme\.test could not be reached/);
  assert.equal(store.read('git.acme.test'), undefined);
  // Spaces around a pasted id are dropped: the record below holds app-1 without them.
  await sign(' app-1 ');
  const saved = store.read('git.acme.test');
  const token = saved?.token;
  assert.deepEqual(
    [saved?.login, saved?.applicationId, saved?.kind, saved?.gitUser],
    ['ada', 'app-1', 'gitlab', 'oauth2'],
  );
  // The clock hasn't moved, so the saved token is handed out as it is.
  assert.equal(await signIns.token('git.acme.test'), token);
  // Two hours on, from 1,000,000 to 8,200,000, the saved token is too old, and asking for it
  // brings a new one that the server ties to the same login.
  now += 7_200_000;
  const renewed = await signIns.token('git.acme.test');
  assert.notEqual(renewed, token);
  assert.equal(gitlab.logins.get(renewed ?? ''), 'ada');
});
