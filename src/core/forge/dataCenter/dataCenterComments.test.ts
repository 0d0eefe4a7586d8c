import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DataCenterClient } from './dataCenterClient.ts';
import { readOwnComments, readPullComments } from './dataCenterComments.ts';

const PROJECT = { key: 'SHOP', slug: 'web' };

test('what was said on a pull request is told once, with what each author may do', async () => {
  const by = (id: number, name: string, text: string, comments: readonly object[] = []) => {
    return { id, text, author: { name }, comments };
  };
  const answer = by(3, 'ada', 'mark: soon');
  const added = (comment: object, more: object = {}) => {
    return { action: 'COMMENTED', commentAction: 'ADDED', comment, ...more };
  };
  const answers: Readonly<Record<string, readonly object[]>> = {
    'repos/web/pull-requests/1/activities': [
      added(answer),
      { action: 'COMMENTED', commentAction: 'EDITED', comment: by(2, 'bob', 'why?') },
      added(by(2, 'bob', 'why?', [answer]), { commentAnchor: { path: 'a.ts' } }),
      { action: 'OPENED' },
      added(by(1, 'eve', 'mark: hello')),
    ],
    'repos/web/permissions/users': [{ user: { name: 'bob' }, permission: 'REPO_WRITE' }],
    'permissions/users': [{ user: { name: 'ada' }, permission: 'PROJECT_ADMIN' }],
  };
  const client = new DataCenterClient({
    ...{ place: 'bits.acme.test', host: 'bits.acme.test', apiBase: 'https://bits.acme.test' },
    token: async () => 'key',
    onSignInRejected: () => assert.fail('the sign-in serves'),
    fetch: async (address) => {
      const { pathname, searchParams } = new URL(String(address));
      // Only who administers a project is told who may do what there.
      if (searchParams.get('filter') === 'eve') return Response.json({}, { status: 401 });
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
      [3, 'review-comment', 'ada', 'admin'],
    ],
  );
  assert.deepEqual(await readOwnComments(client, PROJECT, 1, 'Ada', 'mark:'), [
    { id: 3, body: 'mark: soon' },
  ]);
});
