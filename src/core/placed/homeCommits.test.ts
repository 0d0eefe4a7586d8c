/*
 * Checks that sends running at once from one repository don't mix up their bundles. A fake `ask`
 * gathers the pieces of each task, and git then reads which commit the joined file has as its
 * head.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { commit, git, repositoriesFolder, repository } from '../../../test/standins/gitRepos.ts';
import { appPathsFor } from '../common/paths.ts';
import { HomeCommits, type HomeCommitsHost } from './homeCommits.ts';

const root = repositoriesFolder();

test('tasks of one project that start together are each brought their own commits', async () => {
  const repoDir = repository(join(root, 'shop'), { 'a.txt': 'one\n' });
  const brought = new Map<string, Buffer[]>();
  // Pieces are joined in the order they come, with no look at their offsets. That holds because
  // `send` waits for one answer before it reads the next piece.
  const ask = async (_device: string, _channel: string, { task, data }: { task: string; data: string }) => {
    brought.set(task, [...(brought.get(task) ?? []), Buffer.from(data, 'base64')]);
    return { ok: true };
  };
  const commits = new HomeCommits({
    paths: appPathsFor(join(root, 'data')),
    computers: { ask },
  } as unknown as HomeCommitsHost);
  const heads = ['t1', 't2', 't3'].map((task) => [task, commit(repoDir, { [task]: task }, task)] as const);
  await Promise.all(heads.map(([task, head]) => commits.send('laptop', task, repoDir, head)));
  for (const [task, head] of heads) {
    const file = join(root, `${task}.bundle`);
    writeFileSync(file, Buffer.concat(brought.get(task) ?? []));
    // `list-heads` prints the commit, a space and the reference, so the pattern ends the hash at
    // the space.
    assert.match(git(repoDir, 'bundle', 'list-heads', file), new RegExp(`^${head} `), task);
  }
});
