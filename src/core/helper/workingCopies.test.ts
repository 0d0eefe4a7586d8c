import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { commit, git, repositoriesFolder, repository, write } from '../../../test/standins/gitRepos.ts';
import { BUNDLED_REF } from '../../shared/link/workOrders.ts';
import { workspaceService } from '../workspace/workspaceService.ts';
import { removeHomesWork } from './leaveHome.ts';
import { requireOwnHost } from './pushAddress.ts';
import { workFolder } from './workFolder.ts';
import { WorkingCopies } from './workingCopies.ts';

const root = repositoriesFolder();
let count = 0;

/** A computer that runs work, and a project that its home has as well. */
function computer() {
  count += 1;
  const origin = repository(join(root, `origin-${count}`), { 'a.txt': 'one\n' });
  const home = join(root, `home-${count}`);
  git(root, 'clone', '-q', origin, home);
  const folder = workFolder(join(root, `work-${count}`));
  const copies = new WorkingCopies({
    folder,
    workspace: workspaceService(folder, { pool: false }),
    closing: new AbortController().signal,
  });
  const place = (task: string) => copies.prepare(task, { project: { origin }, branch: `zw/task-${task}` });
  return { origin, home, folder, copies, place };
}

/** Brings a task's commits into the home's repository, piece by piece. */
async function bringHome(
  copies: WorkingCopies,
  home: string,
  task: string,
  of: 'branch' | 'kept' = 'branch',
) {
  const pieces: Buffer[] = [];
  let got = await copies.read(task, { of, offset: 0 });
  const { head, size } = got;
  if (head === null || size === 0) return { head, size };
  for (let length = 0; length < size; ) {
    const piece = Buffer.from(got.data, 'base64');
    assert(piece.length > 0);
    pieces.push(piece);
    length += piece.length;
    if (length < size) got = await copies.read(task, { of, offset: length, head });
  }
  const file = join(root, `${task}-${of}.bundle`);
  writeFileSync(file, Buffer.concat(pieces));
  git(home, 'fetch', '-q', file, `+${BUNDLED_REF}:refs/heads/from-there`);
  return { head, size };
}

test("a task's commits come home as a small bundle, and its copy goes only once all of it has", async () => {
  const { origin, home, copies, place } = computer();
  for (let line = 0; line < 5; line += 1)
    commit(origin, { 'a.txt': `${'x'.repeat(40_000)}${line}` }, `${line}`);
  git(home, 'fetch', '-q');
  const { cwd } = await place('t1');
  assert.deepEqual(await bringHome(copies, home, 't1'), { head: git(origin, 'rev-parse', 'HEAD'), size: 0 });
  assert.equal(await copies.keep('t1'), null);

  const first = commit(cwd, { 'b.txt': 'b\n' }, 'Add b');
  git(cwd, 'branch', '-m', 'better-name');
  write(join(cwd, 'loose.txt'), 'not committed');
  const brought = await bringHome(copies, home, 't1');
  assert.equal(brought.head, first);
  assert(brought.size < 2_000, `${brought.size} bytes`);
  assert.equal(git(home, 'rev-parse', 'from-there'), first);
  const { checkedOut } = await copies.status('t1');
  assert.deepEqual(checkedOut, {
    ...{ branch: 'better-name', head: first, dirty: true, unlandedCommits: 1 },
    renamedFrom: ['zw/task-t1'],
  });

  const holds = /holds work that its home doesn't have yet/;
  await assert.rejects(copies.retire('t1', null), holds);
  const kept = await copies.keep('t1');
  await bringHome(copies, home, 't1', 'kept');
  assert.equal(git(home, 'show', 'from-there:loose.txt'), 'not committed');
  write(join(cwd, 'loose.txt'), 'changed since');
  await assert.rejects(copies.retire('t1', kept), holds);
  await copies.retire('t1', await copies.keep('t1'));
  assert(!copies.has('t1'));
});

test('a project has one clone for each origin, which starts at the newest commit; one that fails leaves nothing', async () => {
  const { origin, folder, copies, place } = computer();
  await place('t1');
  const newest = commit(origin, { 'a.txt': 'two\n' }, 'Two');
  const { acquired } = await place('t2');
  assert.equal(acquired?.base.sha, newest);
  assert.equal(readdirSync(folder.repos).length, 1);
  const moved = `${origin}-moved`;
  renameSync(origin, moved);
  const elsewhere = { project: { origin: moved }, branch: 'zw/task-t3' };
  assert.equal((await copies.prepare('t3', elsewhere)).acquired?.base.sha, newest);
  assert.equal(readdirSync(folder.repos).length, 2);

  await assert.rejects(
    copies.prepare('t4', { project: { origin: join(root, 'none') }, branch: 'zw/task-t4' }),
  );
  assert.equal(readdirSync(folder.repos).length, 2);
  assert(!copies.has('t4'));
  await assert.rejects(copies.prepare('../t5', elsewhere), { message: 'No task is named ../t5.' });
});

test("work without a project begins at the home's own commits, and goes on from them", async () => {
  const { home, copies } = computer();
  const start = git(home, 'rev-parse', 'HEAD');
  const file = join(root, 'start.bundle');
  git(home, 'update-ref', BUNDLED_REF, 'HEAD');
  git(home, 'bundle', 'create', '-q', file, BUNDLED_REF);
  const wanted = { project: null, branch: 'zw/task-t1', base: { headSha: start } };
  await assert.rejects(copies.prepare('t1', wanted), /doesn't have the commit/);
  const bytes = readFileSync(file);
  await copies.bring('t1', { offset: 0, data: bytes.subarray(0, 100).toString('base64') });
  await copies.bring('t1', { offset: 100, data: bytes.subarray(100).toString('base64') });
  const { cwd } = await copies.prepare('t1', wanted);
  assert.equal(git(cwd, 'rev-parse', 'HEAD'), start);
  const own = commit(cwd, { 'c.txt': 'c' }, 'Add c');
  // Opened again, the copy stays where its work has led it.
  await copies.prepare('t1', wanted);
  assert.equal((await copies.status('t1')).checkedOut?.unlandedCommits, 1);
  assert.equal((await bringHome(copies, home, 't1')).head, own);
  git(home, 'merge', '-q', '--ff-only', 'from-there');
  assert(existsSync(join(home, 'c.txt')));
});

test('a revision tells what its own commits changed, or what they did since the version they build on', async () => {
  const { copies, place } = computer();
  const { cwd } = await place('t1');
  const base = git(cwd, 'rev-parse', 'HEAD');
  const first = commit(cwd, { 'a.txt': 'one\nmore\n' }, 'A');
  const second = commit(cwd, { 'a.txt': 'other\n', 'ü.txt': 'x\n' }, 'B');
  assert.deepEqual(await copies.revision('t1', { head: first }), {
    ...{ headSha: first, changedFiles: ['a.txt'], changeLines: { base, added: 1, deleted: 0 } },
  });
  assert.deepEqual(await copies.revision('t1', { builtOn: first }), {
    ...{ headSha: second, changedFiles: ['a.txt', 'ü.txt'], builtOn: first },
    changeLines: { base: first, added: 2, deleted: 2 },
  });
  const unrelated = await copies.revision('t1', { head: first, builtOn: second });
  assert.deepEqual([unrelated.builtOn, unrelated.changeLines.base], [undefined, base]);
  await assert.rejects(copies.revision('t1', { head: 'f'.repeat(40) }), /doesn't hold/);
});

test('work that no longer stands where the copy does is held as well, until the home has it', async () => {
  const { home, copies, place } = computer();
  const left = await place('t1');
  const own = commit(left.cwd, { 'b.txt': 'b' }, 'Add b');
  git(left.cwd, 'checkout', '-q', '--detach', 'origin/HEAD');
  const merged = await place('t2');
  const landed = commit(merged.cwd, { 'c.txt': 'c' }, 'Add c');
  // The home has nothing of this computer's own branches.
  git(merged.cwd, 'update-ref', 'refs/heads/main', 'HEAD');
  for (const [task, commit] of [
    ['t1', own],
    ['t2', landed],
  ] as const) {
    await assert.rejects(copies.retire(task, null), /holds work that its home doesn't have yet/, task);
    const kept = await copies.keep(task);
    await bringHome(copies, home, task, 'kept');
    assert.equal(git(home, 'rev-parse', 'from-there'), kept);
    assert.equal(git(home, 'merge-base', 'from-there', commit), commit);
    await copies.retire(task, kept);
    assert(!copies.has(task));
  }
});

test('what a crewmate left on a branch of its own, or set aside, outlives the home that it worked for', async () => {
  const { folder, place, copies } = computer();
  const [left, clean] = [await place('t1'), await place('t2')];
  git(left.cwd, 'checkout', '-q', '-b', 'idea');
  const idea = commit(left.cwd, { 'idea.txt': 'x' }, 'An idea');
  git(left.cwd, 'checkout', '-q', 'zw/task-t1');
  for (const task of ['t1', 't2']) await copies.retire(task, await copies.keep(task));
  await copies.poolSettled();
  assert.deepEqual(await removeHomesWork(dirname(folder.repos)), [left.repoDir]);
  assert.equal(git(left.repoDir, 'rev-parse', 'idea'), idea);
  git(left.repoDir, 'branch', '-q', '-D', 'idea');
  assert.deepEqual(await removeHomesWork(dirname(folder.repos)), []);
  assert(!existsSync(clean.repoDir));
});

test('a folder in the place of a copy that can be read as none is left alone', async () => {
  const { folder, copies, place } = computer();
  write(join(folder.worktreesDir, 't1', 'mine.txt'), 'x');
  const { cwd } = await place('t2');
  renameSync(join(cwd, '.git'), join(cwd, 'link'));
  for (const task of ['t1', 't2']) {
    const asks = [() => copies.status(task), () => copies.keep(task), () => copies.retire(task, null)];
    for (const ask of asks) await assert.rejects(ask, /cannot read the work history/);
  }
  assert(existsSync(join(folder.worktreesDir, 't1', 'mine.txt')));
  renameSync(join(cwd, 'link'), join(cwd, '.git'));
  await copies.retire('t2', await copies.keep('t2'));
  assert(!copies.has('t2'));
});

test("a fork's push address stays on the project's own host, and carries no sign-in", () => {
  const of = 'https://code.test/a/b.git';
  const fine = ['https://code.test/me/b.git', 'git@code.test:me/b.git', 'ssh://git@code.test/me/b.git'];
  const refused = [
    ...['https://other.test/me/b.git', 'https://code.test:444/me/b.git', 'https://me@code.test/me/b.git'],
    ...[
      'ssh://git:pass@code.test/me/b.git',
      'http://code.test/me/b.git',
      '/tmp/b.git',
      'git@other.test:me/b',
    ],
  ];
  for (const address of fine) assert.doesNotThrow(() => requireOwnHost(of, address), address);
  for (const address of refused) assert.throws(() => requireOwnHost(of, address), /own host/, address);
});
