/*
 * Tries combining, the batch reads and the pushes on real repositories on disk. Each test calls
 * `project` for a host, the app's clone and another clone; `pushed` puts a branch on the host
 * through that other clone and answers the matching change, which `combined` then works on in the
 * app's clone. The state lives in those repositories, so order matters within a test: pushing a
 * name again makes the earlier change of that name stale, and a version that the app wrote must be
 * pushed and fetched before the other clone can build on it.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { commit, git, repositoriesFolder, repository, write } from '../../../../test/standins/gitRepos.ts';
import type { BatchChange } from '../../../shared/records/batch.ts';
import { batchVersionIn, clashesWithBatch, generatedOnTop } from './batchReads.ts';
import { type CombineRequest, combine } from './combine.ts';
import { branchesAtHost, keepVersions, pushBatch } from './remoteBranches.ts';

const folder = repositoriesFolder();
const LINES = 'one\ntwo\nthree\nfour\nfive\nsix\nseven\neight\n';
let projects = 0;

/** A project with a host, the app's clone of it, and somebody else's clone that pushes to it. */
function project() {
  // Raised before the paths are made, so each project gets a folder of its own in the shared one.
  projects += 1;
  const at = (name: string) => join(folder, `${projects}`, name);
  const other = repository(at('other'), { 'list.txt': LINES, 'README.md': 'Hello\n' });
  git(folder, 'clone', '-q', '--bare', other, at('host.git'));
  git(other, 'remote', 'add', 'origin', at('host.git'));
  // `pushed` begins at `origin/main` unless told otherwise, so that reference must exist before
  // its first call.
  git(other, 'fetch', '-q', 'origin');
  git(folder, 'clone', '-q', at('host.git'), at('clone'));
  let approved = 0;

  /** Pushes a branch with these files from where it is told to begin, and answers it as an approved change. */
  function pushed(
    name: string,
    files: Readonly<Record<string, string>>,
    from = 'origin/main',
    more: Partial<BatchChange> = {},
  ): BatchChange {
    approved += 1;
    // `-B` resets a branch that already exists, and the forced push then replaces it at the host,
    // so a test can push the same name twice from unrelated starting points.
    git(other, 'checkout', '-q', '-B', name, from);
    const head = commit(other, files, `work on ${name}`);
    git(other, 'push', '-q', '-f', 'origin', name);
    return {
      taskId: name,
      branch: name,
      head,
      title: `Title of ${name}`,
      body: 'Why.',
      at: approved,
      ...more,
    };
  }

  const clone = at('clone');
  const combined = (changes: readonly BatchChange[], more: Partial<CombineRequest> = {}) =>
    combine({
      dir: clone,
      defaultBranch: 'main',
      changes,
      at: 1_700_000_000_000,
      // With these defaults no task has merged and none was closed without a merge, so a change on
      // top of one that isn't carried waits.
      hasMerged: () => false,
      unmergedBase: () => undefined,
      ...more,
    });
  const fileAt = (version: string, path: string) => git(clone, 'show', `${version}:${path}`);
  return { clone, other, pushed, combined, fileAt };
}

const inLines = (line: string, other: string) => LINES.replace(line, other);

test('approved changes become one commit each, and the person’s checkout stays as it is', async () => {
  const { clone, other, pushed, combined, fileAt } = project();
  const [a, b, c] = [
    pushed('a', { 'list.txt': inLines('two', 'TWO') }),
    pushed('b', { 'list.txt': inLines('two', '2') }),
    pushed('c', { 'list.txt': inLines('eight', 'EIGHT'), 'new.txt': 'new\n' }),
  ];
  // The default branch moves on only at the host, after the three branches were made. The clone
  // doesn't know of it until `combine` fetches.
  git(other, 'checkout', '-q', '-B', 'main', 'origin/main');
  commit(other, { 'README.md': 'Merged by somebody else\n' });
  git(other, 'push', '-q', 'origin', 'main');
  write(join(clone, 'README.md'), 'Not committed yet\n');
  // What lies in the checkout has no say in what combines.
  writeFileSync(join(clone, '.gitattributes'), '* merge=union\n');
  const before = git(clone, 'status', '--porcelain');

  const result = await combined([a, b, c]);
  assert.deepEqual(
    result.members.map(({ taskId }) => taskId),
    ['a', 'c'],
  );
  const [left] = result.leftOut;
  // `b` fits on the default branch but no longer on the commit of `a`, as both rewrite line two,
  // so `a` is named as the one ahead. Had the checkout's union rule counted, both lines would have
  // been kept and `b` would have gone in.
  assert.deepEqual([left?.kind, left?.ahead, left?.clash], ['ahead', 'a', true]);
  assert.match(left?.reason ?? '', /Title of a/);
  assert.equal(fileAt(result.head, 'list.txt'), inLines('two', 'TWO').replace('eight', 'EIGHT').trim());
  assert.equal(fileAt(result.head, 'README.md'), 'Merged by somebody else');
  // Git lists the newest first, so `c` stands before `a`. The bodies end in line breaks, which
  // leave the empty lines dropped below.
  const log = git(clone, 'log', '--format=%an|%s|%b', `${result.base}..${result.head}`).split('\n');
  assert.deepEqual(
    log.filter((line) => line !== ''),
    ['Ambrovex|Title of c|Why.', 'Ambrovex|Title of a|Why.'],
  );
  assert.equal(git(clone, 'status', '--porcelain'), before);
  // The base, files, messages and `at` are equal, and the commit dates come from `at`, so the
  // hashes are equal too.
  assert.equal((await combined([a, b, c])).head, result.head, 'the same combine writes the same version');
});

test('what can not go in is left out with its reason, and the rest goes on', async () => {
  const { other, pushed, combined } = project();
  const good = pushed('good', { 'good.txt': '1' });
  const moved = pushed('moved', { 'moved.txt': '1' });
  // The answer is dropped on purpose: `moved` keeps the first head while the host's branch now has
  // another.
  pushed('moved', { 'moved.txt': '2' });
  const nothing = pushed('nothing', {});
  const conflict = pushed('conflict', { 'list.txt': inLines('one', 'ONE') });
  git(other, 'checkout', '-q', '--orphan', 'unrelated');
  const head = commit(other, { 'former.txt': 'x' });
  // The head must be what the host has for this branch, or the change would be left out as moved
  // before its history is looked at.
  git(other, 'push', '-q', 'origin', 'unrelated');
  const unrelated = { ...good, taskId: 'unrelated', branch: 'unrelated', head };
  git(other, 'checkout', '-q', '-B', 'main', 'origin/main');
  commit(other, { 'list.txt': inLines('one', 'uno') });
  git(other, 'push', '-q', 'origin', 'main');

  // `good` comes last, so it goes in only if none of the four refusals stops the run.
  const result = await combined([moved, nothing, conflict, unrelated, good]);
  assert.deepEqual(
    result.leftOut.map(({ kind }) => kind),
    ['moved', 'nothing', 'conflict', 'unrelated'],
  );
  assert.deepEqual(
    result.members.map(({ taskId }) => taskId),
    ['good'],
  );
  const none = await combined([moved]);
  assert.equal(none.head, none.base);
});

test('a change on top of another one never takes that one along', async () => {
  const { pushed, combined, fileAt } = project();
  const base = pushed('base', { 'base.txt': '1\n' });
  const baseAgain = { ...base, head: base.head };
  const top = pushed('top', { 'top.txt': '1\n' }, base.head, {
    after: 'base',
    base: 'base',
    baseHead: base.head,
  });

  // The change below is neither carried, merged nor closed, so `top` is put in `waiting` and not
  // in `leftOut`, and the head stays at the base.
  const alone = await combined([top]);
  assert.deepEqual([alone.waiting.length, alone.leftOut, alone.head], [1, [], alone.base]);
  const both = await combined([baseAgain, top]);
  assert.equal(fileAt(both.head, 'top.txt'), '1');
  assert.deepEqual(both.members.length, 2);

  // Naming the version below lets just the difference from `base.head` to `top` go in, which adds
  // `top.txt` without `base.txt`.
  const abandoned = await combined([top], { unmergedBase: () => [base.head] });
  assert.equal(fileAt(abandoned.head, 'top.txt'), '1');
  assert.throws(() => fileAt(abandoned.head, 'base.txt'), 'nobody approved what lies below');

  // This push has to follow the checks above, since from here on the first version of `base` would
  // count as moved. `newer` is carried at another head than the `baseHead` of `top`, which puts
  // `top` behind.
  const newer = pushed('base', { 'base.txt': '2\n' }, base.head);
  const behind = await combined([newer, top]);
  assert.deepEqual(
    behind.leftOut.map(({ kind }) => kind),
    ['behindBase'],
  );
});

test('a change that was built on a batch goes in only behind the same changes', async () => {
  const { clone, other, pushed, combined } = project();
  const a = pushed('a', { 'list.txt': inLines('two', 'TWO') });
  const batch = await combined([a]);
  await pushBatch(clone, 'ambrovex-batch/1', batch.head, undefined);
  const onBatch = { head: batch.head, members: [{ taskId: 'a', head: a.head }] };
  git(other, 'fetch', '-q', 'origin');
  const b = pushed('b', { 'list.txt': inLines('two', 'TWO, and two') }, batch.head, { onBatch });

  // Without `a` in this run, and with no merge of it, the batch that `b` was built on can't be
  // matched.
  assert.deepEqual(
    (await combined([b])).leftOut.map(({ kind, clash }) => [kind, clash]),
    [['batchChanged', true]],
  );
  assert.equal((await combined([a, b])).members.length, 2);
  assert.equal(await batchVersionIn(clone, 'b', b.head, ['0'.repeat(40), batch.head]), batch.head);
  // Undefined means that the change was read and builds on no candidate; null, as below, that its
  // head can't be had at all.
  assert.equal(await batchVersionIn(clone, 'a', a.head, [batch.head]), undefined);
  assert.equal(await batchVersionIn(clone, 'gone', '1'.repeat(40), [batch.head]), null);

  const above = pushed('above', { 'list.txt': inLines('two', 'TWO and more') }, a.head);
  const clashesFrom = (below?: string) =>
    clashesWithBatch(clone, { branch: 'above', head: above.head, ...(below && { below }) }, batch.head);
  // The batch holds the files of `a` in a new commit, so git finds the default branch as the
  // shared version: line two went from "two" to "TWO" on one side and to "TWO and more" on the
  // other, a clash. Measured from `a`, the batch side changed nothing there, so it fits.
  assert.deepEqual([await clashesFrom(), await clashesFrom(a.head)], [true, false], 'it is built on a');
  const clashing = pushed('clashing', { 'list.txt': inLines('two', '2') });
  assert.equal(await clashesWithBatch(clone, { branch: 'clashing', head: clashing.head }, batch.head), true);
  assert.equal(await clashesWithBatch(clone, { branch: 'b', head: b.head }, batch.head), false);
  assert.equal(await clashesWithBatch(clone, { branch: 'b', head: b.head }, '1'.repeat(40)), undefined);
});

test('a fix is measured from the held version, and not taken where it touches what was sent back', async () => {
  const { clone, other, pushed, combined, fileAt } = project();
  const [a, gone] = [pushed('a', { 'a.txt': 'a\n' }), pushed('gone', { 'gone.txt': 'gone\n' })];
  const failed = await combined([a, gone]);
  await pushBatch(clone, 'ambrovex-batch/1', failed.head, undefined);
  git(other, 'fetch', '-q', 'origin');
  const held = [{ head: failed.head, members: failed.members }];
  const fix = pushed('fix', { 'a.txt': 'mended\n' }, failed.head, { fix: true });
  const clash = pushed('clash', { 'gone.txt': 'mended\n' }, failed.head, { fix: true });

  // `gone` was in the held version but is neither carried nor merged here, so it counts as sent
  // back. `fix` touches only `a.txt` and goes in; `clash` touches `gone.txt`, which `gone` wrote.
  const mended = await combined([a, fix, clash], { held });
  assert.equal(fileAt(mended.head, 'a.txt'), 'mended');
  assert.throws(() => fileAt(mended.head, 'gone.txt'));
  assert.equal(mended.members.at(-1)?.heldBase, failed.head);
  const onBatch = { head: failed.head, members: [...failed.members] };
  // `onBatch` names `gone`, which would refuse an ordinary change as `batchChanged`. A fix with a
  // held version skips that check.
  const declaredLate = await combined([a, { ...fix, onBatch }], { held });
  assert.equal(declaredLate.head, mended.head, 'it waited in line before it was declared the fix');
  const [left] = mended.leftOut;
  assert.deepEqual([left?.kind, left?.change.heldBase], ['fixClash', failed.head]);
});

test('the batch’s branch moves only from where this home left it, and takes generated files alone', async () => {
  const { clone, other, pushed, combined } = project();
  const branch = 'ambrovex-batch/2';
  const marked = pushed('marked', { '.gitattributes': 'out/** linguist-generated\n', 'a.txt': '1\n' });
  const { head } = await combined([marked]);
  await pushBatch(clone, branch, head, undefined);
  await pushBatch(clone, branch, head, undefined);
  git(other, 'fetch', '-q', 'origin');
  const push = (files: Readonly<Record<string, string>>, from = `origin/${branch}`) => {
    git(other, 'checkout', '-q', '-B', 'work', from);
    const made = commit(other, files, 'Generate');
    git(other, 'push', '-q', '-f', 'origin', `work:${branch}`);
    return made;
  };
  const generated = push({ 'out/list.js': 'made\n' });
  // The push expects `head` at the host, which has `generated` by now, so it must fail and leave
  // the branch alone.
  await assert.rejects(pushBatch(clone, branch, marked.head, head), 'somebody else moved it');
  assert.equal((await branchesAtHost(clone, [branch])).get(branch), generated);

  const taken = await generatedOnTop(clone, branch, head, generated, 1_700_000_000_000);
  // The pushed message is kept, but the commit is the app's own and has the batch as its single
  // parent.
  assert.equal(git(clone, 'log', '-1', '--format=%an|%s|%P', taken ?? ''), `Ambrovex|Generate|${head}`);
  const refused: readonly [string, Readonly<Record<string, string>>][] = [
    ['a file that is not marked', { 'out/list.js': 'made\n', 'a.txt': 'changed\n' }],
    ['a mark of its own', { '.gitattributes': '* linguist-generated\n', 'b.txt': 'b\n' }],
  ];
  for (const [name, files] of refused) {
    assert.equal(await generatedOnTop(clone, branch, head, push(files, head), 0), undefined, name);
  }
  // The pushes in the loop replaced `generated` at the host, so the same commit that was taken
  // above is refused now.
  assert.equal(await generatedOnTop(clone, branch, head, generated, 0), undefined, 'the branch moved on');

  await keepVersions(clone, [head, '1'.repeat(40)]);
  // The second call replaces what the first one kept, so a single reference is left. The unknown
  // version in the first call doesn't make it fail.
  await keepVersions(clone, [taken ?? '']);
  assert.equal(git(clone, 'for-each-ref', '--format=%(objectname)', 'refs/ambrovex/batches'), taken);

  // Set up last, because this hook makes the host refuse every later push. Git runs it only if it
  // is executable, hence the mode.
  const rule = join(clone, '..', 'host.git', 'hooks', 'pre-receive');
  writeFileSync(rule, '#!/bin/sh\necho "No batches here" >&2\nexit 1\n', { mode: 0o755 });
  await assert.rejects(pushBatch(clone, 'ambrovex-batch/3', head, undefined), {
    name: 'PushRefused',
    message: 'No batches here pre-receive hook declined',
  });
});
