import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hasChangeRequests, keepsCommits, mergeWayFor } from './forgeKinds.ts';
import {
  bitbucketServerProjectPage,
  branchComparePage,
  type ForgePlace,
  forgeOf,
  forgePlace,
} from './forgeOf.ts';

const KNOWN = [{ host: 'git.acme.test', kind: 'gitlab' }] as const;

test('a git address tells the host, the owner and the project, whichever form it has', () => {
  const cases: readonly (readonly [string | null, ForgePlace, string | null])[] = [
    [
      'git@github.com:acme/web.git',
      { kind: 'github', host: 'github.com', owner: 'acme', name: 'web' },
      'GitHub',
    ],
    [
      'https://gitlab.com/group/sub/app.git',
      { kind: 'gitlab', host: 'gitlab.com', owner: 'group/sub', name: 'app' },
      'GitLab',
    ],
    [
      'https://me:key@bitbucket.org/team/app',
      { kind: 'bitbucket', host: 'bitbucket.org', owner: 'team', name: 'app' },
      'Bitbucket',
    ],
    [
      'ssh://git@Git.Acme.test:2222/web/shop.git',
      { kind: 'gitlab', host: 'git.acme.test', owner: 'web', name: 'shop' },
      'git.acme.test',
    ],
    [
      'ssh://git@other.test:2222/a/b',
      { kind: 'git', host: 'other.test', owner: 'a', name: 'b' },
      'other.test',
    ],
    ['/home/me/web', { kind: 'none' }, null],
    ['file:///home/me/web', { kind: 'none' }, null],
    ['C:\\work\\web', { kind: 'none' }, null],
    [null, { kind: 'none' }, null],
  ];
  for (const [address, place, words] of cases) {
    assert.deepEqual(forgeOf(address, KNOWN), place, String(address));
    assert.equal(forgePlace(place), words, String(address));
  }
});

test('the page of a branch is where each host has them', () => {
  const github = forgeOf('git@github.com:acme/web.git');
  assert.equal(
    branchComparePage(github, 'main', 'zw/task-1'),
    'https://github.com/acme/web/compare/main...zw/task-1',
  );
  assert.equal(bitbucketServerProjectPage('~Ada', 'Notes'), 'users/ada/repos/notes');
  assert.equal(bitbucketServerProjectPage('/SCM/web/', 'Site Map'), 'projects/WEB/repos/site%20map');
});

test('only the three kinds have change requests, and a squash keeps no commits', () => {
  const kinds = ['github', 'gitlab', 'bitbucket', 'git', 'none', undefined];
  assert.deepEqual(kinds.map(hasChangeRequests), [true, true, true, false, false, false]);
  const squash = { squash: true, rebase: false, merge: false };
  assert.equal(keepsCommits(squash), false);
  assert.equal(mergeWayFor(squash), undefined);
  assert.equal(mergeWayFor({ ...squash, rebase: true, merge: true }), 'rebase');
});
