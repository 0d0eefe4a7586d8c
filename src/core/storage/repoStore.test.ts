/*
 * Checks that RepoStore gives back a repository as it was added, that an update touches only the
 * fields it names, and how stored values it doesn't know are read. The second test writes such
 * values straight into the table, past the store's own methods.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RepoView } from '../../shared/records/repo.ts';
import { openInMemoryDatabase } from './database.ts';
import { RepoStore } from './repoStore.ts';

const WEB: RepoView = {
  id: 'web',
  name: 'Web Shop',
  path: '/code/Web Shop',
  projectId: 'proj-web',
  setupKind: 'clone',
  kind: 'project',
  origin: 'git@github.com:acme/web.git',
  host: { kind: 'github', name: 'github.com' },
  delivery: 'direct-pr',
  autonomy: true,
  rigor: 'reviewed',
  costLimit: { usd: 12.5 },
  runsOn: null,
  scope: 'The shop.\nNot the blog.',
  noChecks: { at: 7 },
  disclosure: '',
};

test('a repository is read as it was written, and a change of one choice leaves the others', () => {
  const db = openInMemoryDatabase();
  const repos = new RepoStore(db);
  assert.deepEqual(repos.add(WEB, 1), WEB);
  const { noChecks: _, ...checked } = WEB;
  // Null takes `noChecks` away altogether: the strict comparison would fail if the key were still
  // there holding undefined.
  assert.deepEqual(repos.update('web', { noChecks: null, autonomy: false }), { ...checked, autonomy: false });
  // For these three null is itself the stored choice, so the keys stay. The earlier `autonomy:
  // false` must survive too.
  assert.deepEqual(repos.update('web', { origin: null, host: null, scope: null }), {
    ...checked,
    autonomy: false,
    origin: null,
    host: null,
    scope: null,
  });
  repos.remove('web');
  assert.deepEqual(repos.list(), []);
});

test('words that this version does not know send nothing anywhere', () => {
  const db = openInMemoryDatabase();
  const repos = new RepoStore(db);
  repos.add(WEB, 1);
  db.exec("UPDATE repos SET delivery = 'live', rigor = 'odd', forge_kind = 'new', contribution_json = '{' ");
  const { delivery, rigor, host, contribution } = repos.get('web') ?? {};
  // Unknown words fall back one by one, and the broken JSON reads as undefined instead of
  // throwing.
  assert.deepEqual(
    { delivery, rigor, host, contribution },
    {
      delivery: 'local-only',
      rigor: 'standard',
      host: null,
      contribution: undefined,
    },
  );
});
