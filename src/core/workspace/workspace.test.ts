/*
 * Runs the workspace service against real git repositories on disk and reads the outcome back with
 * git and the file system. Each test calls `home` for a project and a service of its own, so tests
 * share only the parent folder and the counter that names the homes. From there a test usually
 * asks for a task's copy, changes the copy or the project as a person or an agent would, and then
 * removes or lands it. Comparing `standing` before and after shows what was left in the project.
 * Deletions and parking run on in the background, so a test waits for them before it looks into
 * the trash or the pool.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { commit, git, repositoriesFolder, repository, write } from '../../../test/standins/gitRepos.ts';
import { appPathsFor } from '../common/paths.ts';
import { keptRefFor, type WorkspaceOptions } from './workspace.ts';
import { workspaceService } from './workspaceService.ts';

/**
 * These settings ask for a signature on every commit from a program that always fails, so a commit
 * made under them succeeds only where signing is switched off.
 */
const folder = repositoriesFolder('[commit]\n\tgpgSign = true\n[gpg]\n\tprogram = /bin/false\n');
let homes = 0;

/** A home of its own, with a project whose hooks all fail. */
function home(options: WorkspaceOptions = { pool: false }) {
  // Counting up before the name is built gives home-1, home-2 and so on, which keeps the
  // repositories and data of two homes in one test apart.
  homes += 1;
  const root = join(folder, `home-${homes}`);
  const paths = appPathsFor(join(root, 'data'));
  const workspace = workspaceService(paths, options);
  const repoDir = repository(join(root, 'projects/shop'), { 'README.md': 'Shop\n', 'src/page.ts': 'one\n' });
  // A failing pre-commit hook stops a commit and a failing reference-transaction hook stops a
  // change of references, so the service gets its work done here only if its git calls run without
  // the project's hooks.
  for (const hook of ['post-checkout', 'pre-commit', 'post-commit', 'reference-transaction', 'post-merge']) {
    write(join(repoDir, '.git/hooks', hook), '#!/bin/sh\nexit 1\n');
    // Git passes over a hook that isn't executable, and then the failing hooks would test nothing.
    chmodSync(join(repoDir, '.git/hooks', hook), 0o755);
  }
  return { root, paths, workspace, repoDir };
}

/** What must be the same before and after: branches, settings, what is checked out, and its state. */
function standing(repoDir: string): string {
  // Only branches are listed here, not other references, so the kept reference of a removed copy
  // makes no difference to the comparison. The local settings are part of it because a start with
  // an origin writes some for its branch.
  const settings = git(repoDir, 'config', '--local', '--list');
  return [settings, git(repoDir, 'status', '--porcelain=v2', '--branch'), git(repoDir, 'branch', '-vv')].join(
    '\n',
  );
}

test('the default repository is made once, also where a stopped launch began it', async () => {
  const { paths, workspace } = home();
  const dir = paths.defaultWorkspaceDir;
  // A person can keep their home folder under git.
  git(join(paths.userData, '../..'), 'init', '-q');
  // This is what a launch leaves that stopped between `git init` and the first commit: a
  // repository without any commit and a README that is only half written.
  mkdirSync(dir, { recursive: true });
  git(dir, 'init', '-q', '-b', 'main');
  write(join(dir, 'README.md'), 'half');
  const { branch, cwd } = await workspace.createTaskWorktree('first');
  assert.equal(branch, 'zw/task-first');
  assert.equal(readFileSync(join(cwd, 'README.md'), 'utf8'), '# Ambrovex workspace\n');
  // Two calls at the same time must both get the finished repository, without one tripping over
  // the other.
  assert.deepEqual(await Promise.all([workspace.ensureDefaultRepo(), workspace.ensureDefaultRepo()]), [
    dir,
    dir,
  ]);
  // The whole log of main is compared, so a second initial commit from any of the three calls
  // above would show up as another line.
  assert.equal(git(dir, 'log', '--format=%s %an', 'main'), 'initialize default workspace Ambrovex');
  const named = home({
    namingRule: () => ({ pattern: '^chore: ', message: '', compose: 'chore: {summary}' }),
  });
  await named.workspace.ensureDefaultRepo();
  assert.match(git(named.paths.defaultWorkspaceDir, 'log', '--format=%s'), /^chore: initialize/);
  const { repoDir } = named;
  const copy = await named.workspace.createTaskWorktree('named', { repoDir });
  commit(copy.cwd, { told: '1' });
  // The subject doesn't match the pattern of the rule, so it is put into the `compose` form:
  // 'chore: ' and then the summary.
  await named.workspace.landTaskWork(copy, { subject: 'Named before the rule' });
  assert.equal(git(repoDir, 'log', '-1', '--format=%s'), 'chore: Named before the rule');
});

test('each task has a copy and a branch of its own, and asked again it stands as it was', async () => {
  const { paths, workspace, repoDir } = home();
  const before = standing(repoDir);
  // Both copies are asked for at once, since starts in one repository have to get along with each
  // other.
  const [one, two] = await Promise.all(
    ['one', 'two'].map((id) => workspace.createTaskWorktree(id, { repoDir })),
  );
  assert(one && two);
  const head = git(repoDir, 'rev-parse', 'main');
  assert.deepEqual(one, {
    taskId: 'one',
    cwd: join(paths.worktreesDir, 'one'),
    branch: 'zw/task-one',
    repoDir,
    acquired: { source: 'new', base: { sha: head, fetch: 'no-origin' } },
  });
  write(join(one.cwd, 'new'), 'edit');
  // Only the call that makes a copy tells how it was acquired. The second call finds the copy
  // standing, so the rest of the record is what it should answer.
  const { acquired, ...copy } = one;
  assert.deepEqual(await workspace.createTaskWorktree('one', { repoDir }), copy);
  assert.equal(readFileSync(join(one.cwd, 'new'), 'utf8'), 'edit');
  assert.deepEqual(taskBranches(repoDir), ['zw/task-one', 'zw/task-two']);
  assert.deepEqual(await workspace.findTaskWorktree('two'), {
    ...copy,
    taskId: 'two',
    cwd: two.cwd,
    branch: two.branch,
  });
  assert.equal(await workspace.branchHead(repoDir, 'zw/task-two'), head);
  assert.equal(await workspace.branchHead(repoDir, 'zw/task-none'), null);
  // Joined to the folder of the copies, such a name would lead out of it, so it has to be refused
  // before any path is made from it.
  await assert.rejects(workspace.createTaskWorktree('../out', { repoDir }), /No task is named/);
  for (const made of [one, two]) await workspace.removeTaskWorktree(made);
  // Neither copy had commits of its own, but 'one' held an untracked file. That is saved under a
  // kept reference, which `standing` doesn't list, so the project looks untouched.
  assert.equal(standing(repoDir), before);
});

test('a branch that an earlier copy left is checked out again, and one that is held elsewhere is refused', async () => {
  const { paths, workspace, repoDir } = home();
  const first = await workspace.createTaskWorktree('left', { repoDir });
  const head = commit(first.cwd, { done: '1' });
  // Only the folder goes. The branch and git's own record of the working copy stay in the
  // repository, and the next start has to cope with both.
  rmSync(first.cwd, { recursive: true });
  const again = await workspace.createTaskWorktree('left', { repoDir });
  // The base is the head of the branch that was left, one commit ahead of main, so the earlier
  // work is carried on instead of started over.
  assert.equal(again.acquired?.base.sha, head);
  assert.equal(git(again.cwd, 'branch', '--show-current'), 'zw/task-left');
  // Git lets a branch be checked out in one working copy at a time, so a task whose branch stands
  // in a person's folder can't have it.
  git(repoDir, 'worktree', 'add', '-q', '-b', 'zw/task-held', join(folder, 'held-by-person')).trim();
  await assert.rejects(workspace.createTaskWorktree('held', { repoDir }), /'zw\/task-held' is already/);
  // The refused start must leave no folder behind; only the copy of 'left' is there.
  assert.deepEqual(readdirSync(paths.worktreesDir), ['left']);
});

test('a start whose files could not be checked out leaves no branch, and the next one has its remote', async () => {
  const { workspace, repoDir } = home();
  // The file is committed before the filter is set up, so it goes in as it is. Later the filter
  // counts as required, and its failing smudge command makes the checkout of a.bin fail.
  commit(repoDir, { '.gitattributes': '*.bin filter=large', 'a.bin': '1' });
  git(repoDir, 'config', 'filter.large.required', 'true');
  git(repoDir, 'config', 'filter.large.clean', 'cat');
  git(repoDir, 'config', 'filter.large.smudge', 'exit 1');
  const request = { repoDir, branch: 'fix/page', origin: { url: 'https://host.example/shop.git' } };
  const before = standing(repoDir);
  await assert.rejects(workspace.createTaskWorktree('large', request), /filter/);
  // The failed start had a branch and an origin to set up. Equal standing means that neither the
  // branch nor any setting for it stayed.
  assert.equal(standing(repoDir), before);
  git(repoDir, 'config', 'filter.large.smudge', 'cat');
  // Main moves on between the two attempts. A branch left over from the first would hold the
  // second at the older commit.
  const newest = commit(repoDir, { newer: '1' });
  const copy = await workspace.createTaskWorktree('large', request);
  assert.equal(git(copy.cwd, 'rev-parse', 'HEAD'), newest);
  assert.match(git(copy.cwd, 'config', 'branch.fix/page.remote'), /^ambrovex-/);
});

test('a start stands at the commit that it names, or replaces nothing', async () => {
  const { workspace, repoDir } = home();
  const first = git(repoDir, 'rev-parse', 'main');
  // `commit-tree` writes commits without moving a branch. The three form a chain, first, second,
  // third, with the same files, and main stays at the first.
  const second = git(repoDir, 'commit-tree', 'main^{tree}', '-p', 'main', '-m', 'second');
  const third = git(repoDir, 'commit-tree', 'main^{tree}', '-p', second, '-m', 'third');
  const stand = (headSha: string, previousHead?: string) =>
    workspace.createTaskWorktree('review', {
      repoDir,
      base: { headSha, ...(previousHead && { previousHead }) },
    });
  const { cwd, acquired } = await stand(second);
  assert.equal(acquired?.base.sha, second);
  // The copy stands at second, which is the head the caller names as the previous one, so it may
  // move on to third. It existed already, hence no `acquired`.
  assert.equal((await stand(third, second)).acquired, undefined);
  // Given two names, `rev-parse` prints a line for each: HEAD and the branch must have moved
  // together.
  assert.equal(git(cwd, 'rev-parse', 'HEAD', 'zw/task-review'), `${third}\n${third}`);
  await assert.rejects(stand(first), {
    message: 'The working copy has other commits; nothing was replaced.',
  });
  // A previous head is named here, but it is second while the copy stands at third, so the claim
  // is out of date and the copy stays.
  await assert.rejects(stand(first, second), {
    message: 'The working copy has other commits; nothing was replaced.',
  });
  write(join(cwd, 'untracked'), '1');
  // Third is where the copy stands already, yet one untracked file is enough for a refusal.
  await assert.rejects(stand(third), { message: 'The working copy has edits; nothing was replaced.' });
  assert.equal(git(cwd, 'rev-parse', 'HEAD'), third);
});

test("work starts from the origin's newest commit, unless the person's own branch has more", async () => {
  const { root, workspace, repoDir } = home();
  const origin = join(root, 'origin.git');
  git(root, 'clone', '-q', '--bare', repoDir, origin);
  git(repoDir, 'remote', 'add', 'origin', origin);
  const other = join(root, 'other');
  git(root, 'clone', '-q', origin, other);
  // This commit reaches the origin through another clone, so the project can learn of it only by a
  // fetch.
  const newest = commit(other, { theirs: '1' });
  git(other, 'push', '-q');
  // Git applies this rewriting to pushes only. The address for fetching is still the folder, and
  // the fetch below has to work in spite of the rule.
  git(repoDir, 'config', 'url.ssh://push.example/.pushInsteadOf', root);
  const { acquired } = await workspace.createTaskWorktree('fetched', { repoDir, origin: { url: origin } });
  assert.deepEqual(acquired?.base, { sha: newest, fetch: 'fetched' });
  git(repoDir, 'commit', '-q', '--allow-empty', '-m', 'mine');
  const mine = git(repoDir, 'rev-parse', 'main');
  // Main now has a commit that the origin lacks, so it becomes the base although the fetch
  // succeeded.
  assert.deepEqual(await workspace.dispatchBase(repoDir), { sha: mine, fetch: 'fetched' });
  rmSync(origin, { recursive: true });
  // Without the origin the base is still found from what the project has, and the failure is
  // reported beside it with git's own message instead of being thrown.
  const offline = await workspace.dispatchBase(repoDir);
  assert(offline.sha === mine && offline.fetch === 'failed' && offline.reason.message.includes('fatal'));
});

test('what a review names and what a close asks about is read from git', async () => {
  const { workspace, repoDir } = home();
  const copy = await workspace.createTaskWorktree('read', { repoDir });
  assert.deepEqual(await workspace.taskWorkStatus(copy), { dirty: false, unlandedCommits: 0 });
  // Commits that only main has must not count: the number is of commits that the copy has and main
  // lacks, which makes it 1 below and not 2.
  git(repoDir, 'commit', '-q', '--allow-empty', '-m', 'main moved on');
  // Git quotes names like the last one unless told otherwise, and a line break within a name
  // defeats reading the list line by line.
  const head = commit(copy.cwd, { ' led by a space': '1', 'a space inside': '2', 'ümlaut\n': '3' });
  write(join(copy.cwd, 'uncommitted'), '');
  assert.deepEqual(await workspace.taskWorkStatus(copy), { dirty: true, unlandedCommits: 1 });
  const changed = await workspace.reviewChangedFiles(repoDir, head);
  assert.deepEqual(changed?.toSorted(), [' led by a space', 'a space inside', 'ümlaut\n']);
  // A well-formed hash that no commit in the repository has is answered with null, not with an
  // error.
  assert.equal(await workspace.reviewChangedFiles(repoDir, 'a'.repeat(40)), null);
  assert.equal(await workspace.taskWorkStatus({ ...copy, cwd: folder }), null);
  assert.equal(await workspace.taskBranchName({ id: 'next', repoDir }), 'zw/task-next');
  const other = repository(join(folder, 'has-zw'));
  // Git can't hold a branch 'zw' together with branches below 'zw/', as the one name would have to
  // be both a file and a folder. The task's name therefore takes a hyphen.
  git(other, 'branch', 'zw');
  assert.equal(await workspace.taskBranchName({ id: 'next', repoDir: other }), 'zw-task-next');
});

test('all that a removed copy held beyond main lies under its kept reference, and nothing else is left', async () => {
  const { paths, workspace, repoDir } = home();
  write(join(repoDir, '.git/info/exclude'), 'ignored\n');
  const before = standing(repoDir);
  const copy = await workspace.createTaskWorktree('full', {
    repoDir,
    origin: { url: 'https://code.example/shop' },
  });
  const committed = commit(copy.cwd, { 'src/page.ts': 'two\n' });
  // The branch no longer has the name that the task gave it, but it has to be cleaned up with the
  // copy all the same.
  git(copy.cwd, 'branch', '-m', 'fix/page');
  write(join(copy.cwd, 'README.md'), 'edited\n');
  write(join(copy.cwd, 'a new\nfile'), 'new');
  write(join(copy.cwd, 'ignored/cache'), 'x');
  symlinkSync('/etc/hostname', join(copy.cwd, 'link'));
  // Of neither would a commit hold more than an empty link.
  repository(join(copy.cwd, 'tools/inner'), { 'inner.ts': 'inner' });
  git(join(copy.cwd, 'tools/inner'), 'init', '-q', 'deeper');
  write(join(copy.cwd, 'tools/inner/deeper/file'), 'deep');
  write(join(copy.cwd, 'tools/inner/edit'), 'edit');
  const { kept } = await workspace.removeTaskWorktree(copy);
  assert.equal(kept, git(repoDir, 'rev-parse', keptRefFor('full')));
  assert.equal(await workspace.keptHead(repoDir, 'full'), kept);
  // HEAD and the renamed branch both stand at `committed`, so `saveWork` is left with a single
  // tip. The folder's tree differs from that commit's, so one new commit is put on top, with
  // `committed` as its parent.
  assert.equal(git(repoDir, 'rev-parse', `${kept}^`), committed);
  // The list is read with -z because one of the names holds a line break. ignored/cache is absent,
  // while the files of both inner repositories are there as plain files.
  assert.deepEqual(git(repoDir, 'ls-tree', '-rz', '--name-only', `${kept}`).split('\0').filter(Boolean), [
    'README.md',
    'a new\nfile',
    'link',
    'src/page.ts',
    'tools/inner/deeper/file',
    'tools/inner/edit',
    'tools/inner/inner.ts',
  ]);
  assert.equal(git(repoDir, 'show', `${kept}:README.md`), 'edited');
  assert.equal(standing(repoDir), before);
  assert.deepEqual(taskBranches(repoDir), []);
  // `throwAway` answers once the folder is moved into the trash, so the trash is certain to be
  // empty only after the deletions have settled.
  await workspace.deletionsSettled();
  assert.deepEqual([readdirSync(paths.worktreesDir), readdirSync(paths.worktreeTrashDir)], [[], []]);
  // A later attempt of the task adds to what is kept.
  const later = await workspace.createTaskWorktree('full', { repoDir });
  write(join(later.cwd, 'later'), '1');
  const more = (await workspace.removeTaskWorktree(later)).kept;
  // A merge base equal to the earlier commit means that the earlier one lies beneath the new one.
  // `saveWork` adds what was kept before to the heads, so a second removal doesn't drop the first
  // one's work.
  assert.equal(git(repoDir, 'merge-base', `${more}`, `${kept}`), kept);
  const clean = await workspace.createTaskWorktree('clean', { repoDir });
  assert.deepEqual(await workspace.removeTaskWorktree(clean), { kept: null });
});

test('the edits of a submodule are saved as plain files, and one without any stays a link', async () => {
  const { workspace, repoDir } = home();
  const library = repository(join(folder, 'library'), { 'lib.ts': 'one' });
  // Git refuses by default to clone a submodule from a local path, so the permission is given for
  // each command.
  const add = (path: string) =>
    git(repoDir, '-c', 'protocol.file.allow=always', 'submodule', 'add', library, path);
  add('edited');
  add('as it was');
  git(repoDir, 'commit', '-q', '-m', 'add the library');
  const copy = await workspace.createTaskWorktree('submodule', { repoDir });
  // A new working copy has empty folders for its submodules, and without this step there would be
  // no lib.ts to edit.
  git(copy.cwd, '-c', 'protocol.file.allow=always', 'submodule', 'update', '--init');
  write(join(copy.cwd, 'edited/lib.ts'), 'two');
  const { kept } = await workspace.removeTaskWorktree(copy);
  assert.equal(git(repoDir, 'show', `${kept}:edited/lib.ts`), 'two');
  // Mode 160000 marks a link to a commit of another repository, so the submodule without edits
  // wasn't turned into files.
  assert.match(git(repoDir, 'ls-tree', `${kept}`, 'as it was'), /^160000 commit/);
});

test('edits are saved also of files that git was told to pass over', async () => {
  const { workspace, repoDir } = home();
  commit(repoDir, { 'local.env': 'theirs', 'notes.txt': 'theirs', 'far/away.txt': 'theirs' });
  const copy = await workspace.createTaskWorktree('passed-over', { repoDir });
  // Both marks make git take the file in the folder as unchanged, so an ordinary `git add` or `git
  // status` would miss the edits below.
  git(copy.cwd, 'update-index', '--skip-worktree', 'local.env');
  git(copy.cwd, 'update-index', '--assume-unchanged', 'notes.txt');
  for (const file of ['local.env', 'notes.txt']) write(join(copy.cwd, file), 'mine');
  const marked = await workspace.removeTaskWorktree(copy);
  const read = (kept: string | null, file: string) => git(repoDir, 'show', `${kept}:${file}`);
  assert.deepEqual([read(marked.kept, 'local.env'), read(marked.kept, 'notes.txt')], ['mine', 'mine']);

  const sparse = await workspace.createTaskWorktree('sparse', { repoDir });
  // This takes far/away.txt out of the folder. Its absence must not be saved as a deletion, while
  // the new file put beside its place must be saved.
  git(sparse.cwd, 'sparse-checkout', 'set', 'src');
  write(join(sparse.cwd, 'far/new.txt'), 'mine');
  const { kept } = await workspace.removeTaskWorktree(sparse);
  assert.deepEqual([read(kept, 'far/new.txt'), read(kept, 'far/away.txt')], ['mine', 'theirs']);
});

test('a rebase that was cut short loses neither of its sides', async () => {
  const { workspace, repoDir } = home();
  const copy = await workspace.createTaskWorktree('rebase', { repoDir });
  const head = commit(copy.cwd, { 'src/page.ts': 'task\n' });
  commit(repoDir, { 'src/page.ts': 'main\n' });
  // The conflict stops the rebase midway: HEAD stands at main's commit with no branch, while the
  // task's branch still points to `head`.
  assert.throws(() => git(copy.cwd, 'rebase', 'main'));
  write(join(copy.cwd, 'src/page.ts'), 'half solved\n');
  const { kept } = await workspace.removeTaskWorktree(copy);
  assert.equal(git(repoDir, 'show', `${kept}:src/page.ts`), 'half solved');
  // Main's commit and `head` don't contain each other, so both are tips and become parents of the
  // kept commit. Saving only what HEAD stands at would lose the task's commit.
  assert.equal(git(repoDir, 'merge-base', `${kept}`, head), head);
});

test('work that can not be saved just now stays where it is', async () => {
  const { root, paths, workspace, repoDir } = home();
  const copy = await workspace.createTaskWorktree('stuck', { repoDir });
  write(join(copy.cwd, 'unique'), 'unique');
  // Git chooses the name of this folder itself, so it is read instead of built from the task.
  // There is just one copy at this point.
  const index = join(
    repoDir,
    '.git/worktrees',
    readdirSync(join(repoDir, '.git/worktrees'))[0] ?? '',
    'index',
  );
  const whole = readFileSync(index);
  write(index, 'broken');
  // Saving comes before the copy is parked or thrown away, and an error from it ends the removal
  // there, so the folder is still whole.
  await assert.rejects(workspace.removeTaskWorktree(copy), { name: 'UnsavedCopyError' });
  assert.equal(readFileSync(join(copy.cwd, 'unique'), 'utf8'), 'unique');
  writeFileSync(index, whole);
  const projects = join(root, 'projects');
  const away = join(root, 'unplugged');
  // The folder around the project is gone as well, as with a disk that was unplugged.
  // `repositoryGone` then throws instead of answering true, because a true answer could end in the
  // copy being thrown away unsaved.
  renameSync(projects, away);
  await assert.rejects(workspace.removeTaskWorktree(copy), /can't be reached/);
  renameSync(away, projects);
  // An agent that is lost deletes this file, and `git worktree prune` then what the repository kept for it.
  const other = await workspace.createTaskWorktree('unlinked', { repoDir });
  for (const { cwd } of [copy, other]) rmSync(join(cwd, '.git'));
  write(join(other.cwd, 'unique'), 'other');
  await workspace.removeTaskWorktree(other);
  assert.equal(git(repoDir, 'show', `${keptRefFor('unlinked')}:unique`), 'other');
  // Now the repository has forgotten the copy too. Neither side links to the other any more, and
  // the removal has only the recorded `repoDir` and the task to go by.
  git(repoDir, 'worktree', 'prune');
  const { kept } = await workspace.removeTaskWorktree(copy);
  assert.equal(git(repoDir, 'show', `${kept}:unique`), 'unique');
  assert.deepEqual(readdirSync(paths.worktreesDir), []);
});

test('a project whose folder was renamed keeps its copies and their work', async () => {
  const { root, workspace, repoDir } = home();
  const [ends, goesOn] = [
    await workspace.createTaskWorktree('ends', { repoDir }),
    await workspace.createTaskWorktree('goes-on', { repoDir }),
  ];
  for (const { cwd } of [ends, goesOn]) write(join(cwd, 'unique'), 'mine');
  // The search for the renamed project goes through everything beside its former place, and a
  // plain file there must not stop it.
  write(join(root, 'projects/a file'), '');
  const renamed = join(root, 'projects/web shop');
  renameSync(repoDir, renamed);
  // The record still names the old folder. The removal finds the new one by looking for the
  // neighbour that has this copy registered.
  const { kept } = await workspace.removeTaskWorktree(ends);
  assert.equal(git(renamed, 'show', `${kept}:unique`), 'mine');
  assert.equal((await workspace.createTaskWorktree('goes-on', { repoDir: renamed })).acquired, undefined);
  // Git works in the kept copy again, so its link leads to the renamed folder, and the edit is
  // still there.
  assert.equal(git(goesOn.cwd, 'status', '--porcelain'), '?? unique');
  await workspace.removeTaskWorktree(goesOn);
  assert.equal(git(renamed, 'branch'), '* main');
});

test('a copy whose project is gone goes too, and nothing is made anew', async () => {
  const { paths, workspace, repoDir } = home();
  const origin = { url: 'https://code.example/shop' };
  const copies = [
    await workspace.createTaskWorktree('bound', { repoDir, origin }),
    await workspace.createTaskWorktree('plain', { repoDir }),
  ];
  // The folder around the project stays, which tells a deleted project from a disk that isn't
  // there. With no neighbour that has the copies registered either, they are thrown away unsaved.
  rmSync(repoDir, { recursive: true });
  for (const copy of copies) await workspace.removeTaskWorktree(copy);
  assert.deepEqual(readdirSync(paths.worktreesDir), []);
  assert(!existsSync(repoDir) && !existsSync(paths.defaultWorkspaceDir));
});

test('the copy of a start that was taken back is found by its task, and makes way for another project', async () => {
  const { paths, workspace, repoDir } = home();
  await workspace.createTaskWorktree('moved', { repoDir });
  write(join(paths.worktreesDir, 'moved/early'), '1');
  const other = repository(join(folder, 'other-project'), { other: '1' });
  // The same task now asks for another project. Its folder can hold only one copy, so the old one
  // is removed first, and its edit is kept in the repository that it came from.
  const { cwd } = await workspace.createTaskWorktree('moved', { repoDir: other });
  assert.equal(git(cwd, 'ls-files'), 'other');
  assert.equal(git(repoDir, 'show', `${keptRefFor('moved')}:early`), '1');
  const found = await workspace.findTaskWorktree('moved');
  assert(found);
  await workspace.removeTaskWorktree(found);
  assert.equal(await workspace.findTaskWorktree('moved'), undefined);
});

test('a branch of the person that a crewmate checked out stays', async () => {
  const { workspace, repoDir } = home();
  git(repoDir, 'branch', 'develop');
  const copy = await workspace.createTaskWorktree('guest', { repoDir });
  git(copy.cwd, 'switch', '-q', 'develop');
  const head = commit(copy.cwd, { extra: '1' });
  const found = await workspace.findTaskWorktree('guest');
  assert.equal(found?.branch, 'zw/task-guest');
  // Even a record that names 'develop' doesn't endanger it: the branches to delete are looked up
  // by the task, not taken from the record.
  await workspace.removeTaskWorktree({ ...copy, branch: 'develop' });
  assert.equal(git(repoDir, 'rev-parse', 'develop'), head);
  assert.equal(await workspace.branchHead(repoDir, 'zw/task-guest'), null);
  const before = standing(repoDir);
  const given = await workspace.createTaskWorktree('given', {
    repoDir,
    branch: 'develop',
    origin: { url: 'https://code.example/shop' },
  });
  assert.equal(git(given.cwd, 'branch', '--show-current'), 'develop');
  await workspace.removeTaskWorktree(given);
  // The origin was set up for a branch that existed before, so the settings have to go again while
  // the branch stays.
  assert.equal(standing(repoDir), before);
  const kept = await workspace.createTaskWorktree('remote', { repoDir });
  await workspace.removeTaskWorktree(kept, { keepBranch: true });
  assert.notEqual(await workspace.branchHead(repoDir, 'zw/task-remote'), null);
});

test('finished work lands in the folder of the project, or says why it can not', async () => {
  const { workspace, repoDir } = home();
  const copy = await workspace.createTaskWorktree('land', { repoDir });
  const head = commit(copy.cwd, { 'src/page.ts': 'two\n' });
  write(join(repoDir, 'notes'), 'untracked ones stay');
  assert.deepEqual(await workspace.landTaskWork(copy), { mode: 'fast-forward', into: 'main' });
  assert.equal(git(repoDir, 'rev-parse', 'main'), head);
  // Landing has to bring the files in the project's folder along. Moving main alone would make the
  // folder look as if the work had been undone there.
  assert.equal(readFileSync(join(repoDir, 'src/page.ts'), 'utf8'), 'two\n');
  commit(copy.cwd, { more: '1' });
  git(repoDir, 'commit', '-q', '--allow-empty', '-m', 'main moved on');
  assert.deepEqual(await workspace.landTaskWork(copy), { mode: 'merge', into: 'main' });
  assert.equal(git(repoDir, 'log', '-1', '--format=%an: %s'), 'Ambrovex: merge zw/task-land');
  const landed = standing(repoDir);
  await workspace.landTaskWork(copy);
  assert.equal(standing(repoDir), landed, 'a landing that was cut behind the merge adds nothing');
  commit(copy.cwd, { told: '1' });
  // With main merged into the copy, a plain fast-forward would be possible. The subject is still
  // expected on the newest commit of main.
  git(copy.cwd, 'merge', '-q', 'main');
  await workspace.landTaskWork(copy, { subject: 'Tell the story' });
  assert.equal(git(repoDir, 'log', '-1', '--format=%s'), 'Tell the story');
  assert.equal(git(repoDir, 'status', '--porcelain'), '?? notes');
  commit(copy.cwd, { 'src/page.ts': 'task\n' });
  write(join(repoDir, 'src/page.ts'), 'edit\n');
  await assert.rejects(workspace.landTaskWork(copy), /uncommitted changes/);
  // Committing the edit clears the first obstacle, and the same line now differs on both sides, so
  // the next attempt runs into a conflict.
  git(repoDir, 'commit', '-q', '-am', 'mine');
  const before = standing(repoDir);
  await assert.rejects(
    workspace.landTaskWork(copy),
    /\nCONFLICT \(content\): Merge conflict in src\/page.ts$/,
  );
  git(repoDir, 'switch', '-q', '-c', 'elsewhere');
  await assert.rejects(workspace.landTaskWork(copy), /another branch than main/);
  git(repoDir, 'switch', '-q', 'main');
  git(repoDir, 'branch', '-D', 'elsewhere');
  // Neither the conflict nor the refusal on another branch may leave a half-done merge or a moved
  // main. The extra branch is deleted first, as it would show up in the comparison.
  assert.equal(standing(repoDir), before);
});

test('a parked copy serves the next task as good as new', async () => {
  const { paths, workspace, repoDir } = home({});
  write(join(repoDir, '.git/info/exclude'), '.env\nbuild\n');
  const first = await workspace.createTaskWorktree('first', { repoDir });
  // Ignored files don't count as work, so the copy is parked and not thrown away. They still must
  // not reach the next task, and neither must the repository inside build.
  write(join(first.cwd, '.env'), 'KEY=secret');
  repository(join(first.cwd, 'build/inner'));
  await workspace.removeTaskWorktree(first);
  assert(!existsSync(first.cwd));
  await workspace.poolSettled();
  assert.equal(readdirSync(paths.worktreePoolDir).length, 1);
  // The copy was parked at the older commit, so the next task must find it brought up to this one.
  const newer = commit(repoDir, { newer: '1' });
  const second = await workspace.createTaskWorktree('second', { repoDir });
  assert.deepEqual(second.acquired, { source: 'pool', base: { sha: newer, fetch: 'no-origin' } });
  assert.deepEqual(readdirSync(second.cwd).toSorted(), ['.git', 'README.md', 'newer', 'src']);
  assert.equal(git(second.cwd, 'status', '--porcelain', '--ignored', '--branch'), '## zw/task-second');
  // A single entry in the log of HEAD means that the moves of the earlier task can't be seen from
  // the second one.
  assert.equal(git(second.cwd, 'log', '-g', '--format=%gs', 'HEAD').split('\n').length, 1);
  // Git passes over edits of such a file, so nobody could tell that the copy is clean.
  git(second.cwd, 'update-index', '--assume-unchanged', 'README.md');
  write(join(second.cwd, 'README.md'), 'hidden');
  await workspace.removeTaskWorktree(second);
  await workspace.poolSettled();
  // The hidden edit counts as work, so the removal takes the way of `throwAway` and parks nothing.
  assert.deepEqual(readdirSync(paths.worktreePoolDir), []);
});

test('a copy into which somebody mounted other files stays, and so do those', async (t) => {
  // A removal without work ends in the pool or in the trash, depending on this option, and a mount
  // has to stop it before either.
  for (const pool of [true, false]) {
    const { root, workspace, repoDir } = home({ pool });
    // Since the folder is ignored, it doesn't count as work, and with a pool the copy would
    // otherwise be one to park.
    write(join(repoDir, '.git/info/exclude'), 'the server\n');
    const copy = await workspace.createTaskWorktree('mounted', { repoDir });
    const server = join(root, 'server');
    write(join(server, 'letters'), 'theirs');
    const place = join(copy.cwd, 'the server');
    mkdirSync(place);
    // Mounting needs rights that a test run often lacks. The return leaves the whole test, not
    // just this round.
    if (spawnSync('mount', ['--bind', server, place]).status !== 0)
      return t.skip('Nothing may be mounted here');
    try {
      await assert.rejects(workspace.removeTaskWorktree(copy), /are mounted at .*the server/);
    } finally {
      // Anything still running in the background must finish while the mount is in place.
      // Unmounting earlier would hide a deletion that reaches into the server's files.
      await workspace.poolSettled();
      await workspace.deletionsSettled();
      spawnSync('umount', [place]);
    }
    assert.equal(readFileSync(join(server, 'letters'), 'utf8'), 'theirs');
    // Once the mount is gone, the same call succeeds, so the refusal left the copy in a state that
    // can still be removed.
    await workspace.removeTaskWorktree(copy);
    assert.equal(existsSync(copy.cwd), false);
  }
});

function taskBranches(repoDir: string): readonly string[] {
  // The pattern matches 'zw' itself and all that lies below 'zw/', and `lstrip=2` cuts off
  // 'refs/heads/'.
  const names = git(repoDir, 'for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads/zw');
  // Splitting an empty text gives a list with one empty name, so no branches needs a case of its
  // own.
  return names === '' ? [] : names.split('\n');
}
