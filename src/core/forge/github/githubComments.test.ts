/*
 * Checks how comments are read and tied to their authors, how a run is matched to a repository,
 * and which addresses an Enterprise Server is asked at. A table of answers stands behind a
 * replaced `fetch`, so the real client and forge do their own work on what the table holds.
 * Requests are recorded as full addresses, which the last test compares in order. A path that the
 * table lacks is refused with 403, and two tests lean on that refusal.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { repositoryMatch } from './githubChecks.ts';
import { GitHubClient } from './githubClient.ts';
import { readOwnComments, readPullComments } from './githubComments.ts';
import { GitHubForge } from './githubForge.ts';

const PROJECT = '/repos/acme/web';

/** A server of the person's own that answers each path from a table, and each list's second page with nothing. */
function server(answers: Readonly<Record<string, unknown>>) {
  const asked: string[] = [];
  const send: typeof fetch = async (address) => {
    const url = new URL(String(address));
    asked.push(url.href);
    // The prefix is cut off so that the table's keys are plain API paths; "/api/graphql" has none
    // and is looked up whole.
    const answer = url.searchParams.has('page') ? [] : answers[url.pathname.replace('/api/v3', '')];
    return Response.json(answer ?? { message: 'Must have push access' }, { status: answer ? 200 : 403 });
  };
  const host = 'code.acme.test';
  const apiBase = `https://${host}/api/v3`;
  const signIn = { token: async () => 'key', onSignInRejected() {}, fetch: send };
  return {
    asked,
    host,
    apiBase,
    signIn,
    client: new GitHubClient({ place: host, host, apiBase, ...signIn }),
  };
}

test('the person’s own comments are those that open with the marker, in order', async () => {
  const by = (id: number, login: string, body: string | null) => ({ id, body, user: { login } });
  const comments = [
    by(1, 'Ada', '<!-- mark --> one'),
    by(2, 'bob', '<!-- mark --> two'),
    by(3, 'ada', 'see <!-- mark -->'),
    by(4, 'ada', null),
    by(5, 'ada', '<!-- mark --> five'),
  ];
  const { client } = server({
    [`${PROJECT}/issues/1/comments`]: comments,
    [`${PROJECT}/pulls/1/comments`]: [{ ...by(6, 'bob', 'why?'), path: 'a.ts' }],
    [`${PROJECT}/pulls/1/reviews`]: [{ ...by(7, 'eve', ''), state: 'APPROVED' }],
    [`${PROJECT}/collaborators/bob/permission`]: { permission: 'write' },
  });
  // Comment 1 counts although its login is spelled "Ada", since logins are compared without case.
  // Comment 2 has another author, 3 holds the marker but doesn't open with it, and 4 has no body.
  const own = await readOwnComments(client, PROJECT, 1, 'ada', '<!-- mark -->');
  assert.deepEqual(
    own.map(({ id }) => id),
    [1, 5],
  );
  // The table has no permission entry for the reviewer, so the 403 turns into the standing
  // "unknown" and doesn't end the reading.
  const said = await readPullComments(client, PROJECT, 1);
  assert.deepEqual(
    said.slice(-2).map(({ kind, login, standing, path, state }) => [kind, login, standing, path ?? state]),
    [
      ['review-comment', 'bob', 'write', 'a.ts'],
      ['review', 'eve', 'unknown', 'APPROVED'],
    ],
  );
});

test('a run belongs to a repository by id, else by name', () => {
  // The first two cases show that ids outrank names: 1 against 2 is no match though the names
  // agree, and 1 against 1 is one though they differ.
  const run = { id: 1, full_name: 'Acme/Web' };
  const cases = [
    [{ id: 2, full_name: 'acme/web' }, false],
    [{ id: 1, full_name: 'other/web' }, true],
    [{ full_name: 'acme/web' }, true],
    [{ full_name: 'ada/web' }, false],
    [{}, undefined],
  ] as const;
  for (const [asked, belongs] of cases) assert.equal(repositoryMatch(run, asked), belongs);
});

test('an Enterprise Server is asked at its own address, for GraphQL too', async () => {
  const { asked, host, apiBase, signIn } = server({
    '/api/graphql': { data: { repository: { pullRequest: { isInMergeQueue: true } } } },
  });
  const location = { kind: 'github', host, owner: 'acme', name: 'web', dir: '' } as const;
  const forge = new GitHubForge(location, { ...signIn, apiBaseUrl: apiBase });
  assert.equal(await forge.inHostQueue(1), true);
  await assert.rejects(forge.defaultBranch(), {
    message: 'code.acme.test answered 403 to GET /repos/acme/web: Must have push access',
  });
  // The GraphQL address is the API base with its "/v3" cut off.
  assert.deepEqual(asked, ['https://code.acme.test/api/graphql', `${apiBase}/repos/acme/web`]);
  assert.deepEqual([forge.place, forge.attachments], ['code.acme.test', undefined]);
});
