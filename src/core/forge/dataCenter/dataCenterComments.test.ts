/*
 * Checks how the comments of one pull request are gathered from the server's list of activities,
 * with a scripted `fetch` in place of a server. One history feeds both readers: `readPullComments`
 * must flatten nested answers, drop repeats and add what each author may do, and `readOwnComments`
 * must pick one person's marked comments out of the same history.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DataCenterClient } from './dataCenterClient.ts';
import { readOwnComments, readPullComments } from './dataCenterComments.ts';

const PROJECT = { key: 'SHOP', slug: 'web' };

test('what was said on a pull request is told once, with what each author may do', async () => {
  const by = (id: number, name: string, text: string, comments: readonly object[] = []) => {
    return { id, text, author: { name }, comments };
  };
  // Used twice below, as an activity of its own and as an answer inside comment 2.
  const answer = by(3, 'ada', 'mark: soon');
  const added = (comment: object, more: object = {}) => {
    return { action: 'COMMENTED', commentAction: 'ADDED', comment, ...more };
  };
  // Comment 3 comes first without an anchor, then under comment 2 with one. The later entry wins,
  // so it counts as a review comment. The ids are out of order, so the result must be sorted.
  const answers: Readonly<Record<string, readonly object[]>> = {
    'repos/web/pull-requests/1/activities': [
      added(answer),
      { action: 'COMMENTED', commentAction: 'EDITED', comment: by(2, 'bob', 'why?') },
      added(by(2, 'bob', 'why?', [answer]), { commentAnchor: { path: 'a.ts' } }),
      { action: 'OPENED' },
      added(by(1, 'eve', 'mark: hello')),
      added(by(4, 'love', 'me too')),
    ],
  };
  /** Who may write, also through a group; a filter finds parts of names as well. */
  const writers = ['bob', 'ada', 'ada-lovelace'];
  const client = new DataCenterClient({
    ...{ place: 'bits.acme.test', host: 'bits.acme.test', apiBase: 'https://bits.acme.test' },
    token: async () => 'key',
    onSignInRejected: () => assert.fail('the sign-in serves'),
    fetch: async (address) => {
      const { pathname, searchParams } = new URL(String(address));
      if (pathname === '/rest/api/latest/projects/SHOP/repos/web') return Response.json({ id: 7 });
      if (pathname === '/rest/api/latest/users') {
        // The values come in query order, the filter first; the page limit follows the two that
        // are compared.
        const [filter = '', ...asked] = [...searchParams].map(([, value]) => value);
        assert.deepEqual(asked.slice(0, 2), ['REPO_WRITE', '7']);
        if (filter === 'eve') return Response.json({}, { status: 401 });
        // "love" finds "ada-lovelace", who is somebody else, so love must come out as a reader.
        const found = writers.filter((name) => name.includes(filter)).map((name) => ({ name }));
        return Response.json({ values: found, isLastPage: true });
      }
      const values = answers[pathname.replace('/rest/api/latest/projects/SHOP/', '')] ?? [];
      return Response.json({ values, isLastPage: true });
    },
  });
  const said = await readPullComments(client, PROJECT, 1);
  assert.deepEqual(
    said.map(({ id, kind, login, standing }) => [id, kind, login, standing]),
    [
      [1, 'comment', 'eve', 'unknown'],
      [2, 'review-comment', 'bob', 'write'],
      [3, 'review-comment', 'ada', 'write'],
      [4, 'comment', 'love', 'read'],
    ],
  );
  // The login matches in any case. Comment 1 has the marker too, but eve wrote it.
  assert.deepEqual(await readOwnComments(client, PROJECT, 1, 'Ada', 'mark:'), [
    { id: 3, body: 'mark: soon' },
  ]);
});
