import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { BitbucketCloud } from '../../../../test/standins/bitbucket/bitbucketCloud.ts';
import { DataCenter } from '../../../../test/standins/bitbucket/dataCenter.ts';
import { GitLab } from '../../../../test/standins/gitlab/gitlab.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { ForgeSignIns } from '../signIns/forgeSignIns.ts';
import { ForgeSignInStore } from '../signIns/signInStore.ts';
import { createBitbucketServer } from './bitbucketServer.ts';
import { rowOf, unreadable } from './changeRows.ts';

test('Bitbucket takes a key on its own address, and any other is first asked what it is', async (t) => {
  const cloud = await BitbucketCloud.start(t);
  const server = await DataCenter.start(t);
  const stranger = await GitLab.start(t, 'git.acme.test');
  const store = new ForgeSignInStore(join(testFolder(t), 'forges'));
  const bitbucket = createBitbucketServer({
    apiBaseFor: () => 'https://api.bitbucket.org/2.0',
    dataCenterBaseFor: (host) => `https://${host}`,
  });
  // With no providers and no program found, a key is the one way in; the test fails if anything
  // asks the program for a token.
  const signIns = new ForgeSignIns({
    store,
    providers: [],
    servers: { bitbucket },
    cli: { find: () => undefined, token: async () => assert.fail('no program') },
    push: () => {},
  });
  const sign = (address: string, key: string) =>
    signIns.signInWithKey({ kind: 'bitbucket', address, key, email: 'ada@acme.test' });
  const [sent, serverKey] = [cloud.account('ada'), server.account('grace')];
  const cloudKey = 'key-of-ada';

  assert.deepEqual(await sign('bitbucket.org', 'two words'), {
    ok: false,
    host: 'bitbucket.org',
    problem: 'key',
  });
  // A key with a space in it is turned down before any request is made.
  assert.deepEqual(cloud.requests, []);
  assert.deepEqual(await sign('git.acme.test', 'key'), {
    ok: false,
    host: 'git.acme.test',
    problem: 'not-server',
  });
  // The stranger saw one question, and it carried no key: a server has to say that it is Bitbucket
  // before the key is sent to it.
  assert.deepEqual(
    stranger.requests.map(({ asked, headers }) => [asked, headers.authorization]),
    [['GET /rest/api/latest/application-properties', undefined]],
  );
  assert.equal((await sign('bits.acme.test', 'wrong')).ok, false);
  assert.equal((await sign('bitbucket.org', cloudKey)).ok, true);
  // The address of a project page will do, as the sign-in is stored under its host alone.
  assert.equal((await sign('https://bits.acme.test/projects/SHOP', serverKey)).ok, true);
  const { login, kind, gitUser } = store.read('bits.acme.test') ?? {};
  // A Data Center sign-in names no git user, so none is stored.
  assert.deepEqual([login, kind, gitUser], ['grace', 'bitbucket', undefined]);
  // Git is let in with a token only under this name.
  assert.equal(store.read('bitbucket.org')?.gitUser, 'x-bitbucket-api-token-auth');

  assert.equal(await signIns.token('bitbucket.org'), sent);
  await signIns.checkHealth();
  assert.deepEqual([signIns.stateOf('bitbucket.org'), signIns.stateOf('bits.acme.test')], ['ok', 'ok']);
  const own = { address: 'bitbucket.org', key: cloudKey };
  assert.equal((await signIns.signInWithKey(own)).ok, false, 'an API token alone');
  // An email of `-` stands for none, which a repository's access token needs: the git user stored
  // next is the one for tokens without an email.
  const ofRepository = { address: 'bitbucket.org', key: cloud.accessToken('web'), email: '-' };
  assert.equal((await signIns.signInWithKey(ofRepository)).ok, true);
  assert.equal(store.read('bitbucket.org')?.gitUser, 'x-token-auth');

  const { whoAmI } = bitbucket.signIn('bitbucket.org');
  // Neither a 403 nor a 200 that names nobody counts as a rejected key; both leave the sign-in's
  // state open as `unavailable`.
  cloud.meet(/user$/, () => ({ status: 403, body: {} }));
  assert.deepEqual(await whoAmI(sent), { state: 'unavailable', status: 403 });
  cloud.meet(/user$/, () => ({ status: 200, body: {} }));
  const { state, status } = await whoAmI(sent);
  assert.deepEqual([state, status], ['unavailable', 200]);
});

test('a row of an open pull request sums up its builds', () => {
  // Empty `links` and the absent draft and time make `rowOf` use its fallbacks, which the last
  // assertions read.
  const pull = { id: 7, title: 'Say hello', links: {} };
  const checks = (...states: ('SUCCESSFUL' | 'STOPPED' | 'INPROGRESS')[]) =>
    rowOf(
      'bitbucket.org',
      'acme/web',
      pull,
      states.map((state) => ({ state })),
    ).checks;
  // One stopped build outweighs a successful one, and a running build holds back `passed`.
  assert.deepEqual(
    [
      checks(),
      checks('SUCCESSFUL', 'STOPPED'),
      checks('SUCCESSFUL', 'INPROGRESS'),
      checks('SUCCESSFUL', 'SUCCESSFUL'),
    ],
    ['none', 'failed', 'pending', 'passed'],
  );
  const { label, url, draft, updatedAt } = rowOf('bitbucket.org', 'acme/web', pull, []);
  const page = 'https://bitbucket.org/acme/web/pull-requests/7';
  assert.deepEqual([label, url, draft, updatedAt], ['#7', page, false, null]);
  assert.match(unreadable('Bitbucket').message, /^Bitbucket's answer about your pull requests/);
});
