/*
 * Runs one crewmate task for each kind of awkward file-system entry and checks that the model
 * server still receives the task's goal. Each round puts the same entry at four paths of one
 * adopted repository, commissions a task there and waits until it is idle. It then looks only at
 * the requests made since the round began, ends the task and removes the entries, so that the next
 * round can place its own.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { harbourHome } from './standins/harbourHome.ts';

const KEY = 'a key of the captain';
const projects = repositoriesFolder();

const PLACED: Readonly<Record<string, (path: string) => void>> = {
  'a link out': (path) => symlinkSync(join(projects, 'sign-in.json'), path),
  'a device': (path) => symlinkSync('/dev/zero', path),
  'a pipe': (path) => void execFileSync('mkfifo', [path]),
  'a circle': (path) => symlinkSync(path, path),
  '3 GB': (path) => {
    writeFileSync(path, '');
    // Lengthening an empty file writes no bytes, so on a file system with sparse files this case
    // takes next to no disk.
    truncateSync(path, 3 * 1024 ** 3);
  },
};

test("a crewmate works in a stranger's project whatever lies where the app reads", async (t) => {
  const { home, server } = await harbourHome(t);
  const { tasks, repoRegistry, supervisor } = home.core.services;
  writeFileSync(join(projects, 'sign-in.json'), KEY);
  const path = repository(join(projects, 'harbour'), { a: 'a' });
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  const skills = join(path, '.claude/skills');
  for (const [what, place] of Object.entries(PLACED)) {
    mkdirSync(join(skills, 'lamp'), { recursive: true });
    const named = ['AGENTS.md', 'CLAUDE.md', '.claude/skills/.gitignore', '.claude/skills/lamp/SKILL.md'];
    for (const name of named) place(join(path, name));
    const asked = server.requests.length;
    const { taskId } = await supervisor.members.intake.commission({
      title: `Work beside ${what}`,
      intent: { goal: 'Look around', userWords: '' },
      repoId: repo.id,
      shape: { in_folder: true },
    });
    await home.until(() => tasks.get(taskId)?.activity === 'idle');
    const said = JSON.stringify(server.requests.slice(asked));
    assert.match(said, /Look around/, what);
    // The key would show that the link out was followed; the length would show that a device or
    // the huge file was read in.
    assert.ok(!said.includes(KEY) && said.length < 1_000_000, what);
    await supervisor.members.ending.end(taskId, { status: 'dropped', reason: 'cancelled', actor: 'captain' });
    // Removing a link takes away the link alone, not its target.
    for (const name of named) rmSync(join(path, name));
  }
});
