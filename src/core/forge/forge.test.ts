/*
 * Checks small rules of the code-host layer with fixed input, then drives `HomeForges` through
 * several hosts. The `fetch` handed to it only logs each request and answers 404, so the last test
 * compares where requests go and in what order, not what comes back. The steps of that test share
 * one log and one token, and must run in the order written.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ForgeSignInState } from '../../shared/records/forges.ts';
import { describeCheckState } from './checkStates.ts';
import { isFullCommitId } from './commitId.ts';
import { ForgeError } from './failures.ts';
import { githubApiBaseFor, githubApiBaseUrl } from './github/githubApiBase.ts';
import { gitlabApiBaseFor, gitlabApiBaseUrl } from './gitlab/gitlabApiBase.ts';
import { forgeHealthNote } from './healthNote.ts';
import { HomeForges } from './homeForges.ts';

test('only a whole commit id is one', () => {
  const id = 'abcdef0123'.repeat(4);
  // By length these are 40, 64, 39, 41, 40 in capitals, and 12: only the lower-case ids of exactly
  // 40 or 64 digits pass.
  const texts = [id, `${id}${id.slice(0, 24)}`, id.slice(1), `${id}a`, id.toUpperCase(), id.slice(0, 12)];
  assert.deepEqual(texts.map(isFullCommitId), [true, true, false, false, false, false]);
});

test('a check is described by what holds a change', () => {
  // `manual` is told ahead of `failureAllowed`, so the first case says nothing of being allowed to
  // fail. The second and third differ only in `status`, whose word follows "completed /" when it
  // is there.
  const cases = [
    [{ state: 'pending', manual: true, failureAllowed: true }, 'manual / waiting for a person to start it'],
    [
      { state: 'failure', failureAllowed: true, status: 'failed' },
      'completed / failed, allowed to fail, so it holds nothing',
    ],
    [{ state: 'failure', failureAllowed: true }, 'completed / allowed to fail, so it holds nothing'],
    [{ state: 'pending' }, 'in_progress / -'],
    [{ state: 'success' }, 'completed / success'],
  ] as const;
  for (const [check, words] of cases) assert.equal(describeCheckState(check), words);
});

test('a host that goes out of reach is told once, where a project lives there', () => {
  const note = (from: ForgeSignInState, to: ForgeSignInState, projects: number) =>
    forgeHealthNote({ from, to, name: 'GitHub' }, projects);
  assert.equal(note('ok', 'unavailable', 1), 'Could not reach GitHub - trying again.');
  // There is no note without a project on the host, and none when the state stays as it was.
  assert.deepEqual(
    [note('ok', 'unavailable', 0), note('unavailable', 'unavailable', 1)],
    [undefined, undefined],
  );
});

test('only a run from source asks another address in a public host’s place', () => {
  const [newer, older] = ['http://127.0.0.1:1/', 'http://127.0.0.1:2'];
  const both = { AMBROVEX_GITHUB_API_URL: newer, ZW3000_GITHUB_API_URL: older };
  // With both variables set the first one wins, and its closing slash is dropped, since request
  // paths bring their own.
  assert.equal(githubApiBaseUrl(false, both), 'http://127.0.0.1:1');
  assert.equal(githubApiBaseUrl(false, { ZW3000_GITHUB_API_URL: older }), older);
  assert.equal(githubApiBaseUrl(true, both), 'https://api.github.com');
  const endpoints = { github: githubApiBaseUrl(false, {}) };
  // The public host is matched whatever its case; another host gets an address built from its own
  // name, whatever `endpoints` holds.
  assert.equal(githubApiBaseFor('GitHub.com', endpoints), 'https://api.github.com');
  assert.equal(githubApiBaseFor('code.acme.test', endpoints), 'https://code.acme.test/api/v3');

  const lab = { AMBROVEX_GITLAB_API_URL: newer, ZW3000_GITLAB_API_URL: older };
  assert.equal(gitlabApiBaseUrl(false, lab), 'http://127.0.0.1:1');
  assert.equal(gitlabApiBaseUrl(true, lab), 'https://gitlab.com/api/v4');
  assert.equal(gitlabApiBaseFor('GitLab.com', { gitlab: older }), older);
  assert.equal(
    gitlabApiBaseFor('code.acme.test:8443', { gitlab: older }),
    'https://code.acme.test:8443/api/v4',
  );
});

test('an opening waits for what must come first, a read does not', async () => {
  const asked: string[] = [];
  let token: string | undefined;
  const knownHosts = () =>
    [
      { host: 'code.acme.test', kind: 'gitlab' },
      { host: 'git.acme.test', kind: 'github' },
      { host: 'bits.acme.test', kind: 'bitbucket' },
    ] as const;
  const addressOf = (host: string) => (host === 'git.acme.test' ? `${host}:8443` : host);
  const forges = new HomeForges({
    signIns: { token: async () => token, rejected() {}, knownHosts, addressOf },
    endpoints: {
      github: 'https://api.github.com',
      gitlab: 'https://gitlab.com/api/v4',
      bitbucket: 'https://api.bitbucket.org/2.0',
    },
    namingRule: () => null,
    beforeAct: async () => void asked.push('before'),
    fetch: async (address, init) => {
      const { host, pathname } = new URL(String(address));
      asked.push(`${init?.method} ${host === 'api.github.com' ? '' : host}${pathname}`);
      return new Response('{}', { status: 404 });
    },
  });
  await assert.rejects(forges.accountForge().findProject('acme/web'), {
    message: 'Not signed in to GitHub (github.com)',
  });
  // The token is asked for anew at a request, so the same `forges` is signed in from here on.
  token = 'key';
  const forge = forges.forgeAt({ kind: 'github', owner: 'acme', name: 'web', dir: '' });
  await assert.rejects(forge.pull(1), { failure: 'not-found' });
  await assert.rejects(forge.openChange({ branch: 'a', title: 'A', body: '', base: 'main' }), ForgeError);
  // The signed-out attempt above left no entry, and "before" stands ahead of the POST alone.
  assert.deepEqual(asked, ['GET /repos/acme/web/pulls/1', 'before', 'POST /repos/acme/web/pulls']);
  // To `findProject` a 404 means null, where for `pull` it was a failure.
  assert.equal(await forges.accountForge('git.acme.test').findProject('acme/web'), null);
  assert.equal(asked.at(-1), 'GET git.acme.test:8443/api/v3/repos/acme/web');
  assert.equal(await forges.accountForge('code.acme.test').findProject('acme/sub/web'), null);
  // GitLab takes the whole project path as one segment, so its slashes are sent as %2F.
  assert.equal(asked.at(-1), 'GET code.acme.test/api/v4/projects/acme%2Fsub%2Fweb');
  assert.equal(await forges.accountForge('bitbucket.org').findProject('acme/web'), null);
  assert.equal(asked.at(-1), 'GET api.bitbucket.org/2.0/repositories/acme/web');
  assert.equal(await forges.accountForge('bits.acme.test').findProject('acme/web'), null);
  // A Bitbucket host other than bitbucket.org is asked under another path, with the owner `acme`
  // written as `ACME`.
  assert.equal(asked.at(-1), 'GET bits.acme.test/rest/api/latest/projects/ACME/repos/web');
});
