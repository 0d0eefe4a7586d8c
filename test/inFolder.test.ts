/*
 * A crewmate is put to work directly in an adopted project's folder, which is then moved away to
 * see what happens when its conversation can't open there. Steering it leads to a separate repair
 * task, whose model moves the folder back. The scripted model runs whatever the shared command
 * variable holds at that moment, so the test sets it before each stage.
 */
import assert from 'node:assert/strict';
import { existsSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { harbourHome } from './standins/harbourHome.ts';

const projects = repositoriesFolder();

test("a crewmate works in the project's own folder, which its close leaves as it is, and another brings it back", async (t) => {
  const { home, server } = await harbourHome(t);
  const { tasks, repoRegistry, supervisor } = home.core.services;
  const path = repository(join(projects, 'harbour'), { a: 'a' });
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  let command = 'git switch --quiet -c tidied';
  // The command is called only when the last turn is the user's. Once its tool result is the last
  // turn, the answer is "Done." and the crewmate becomes idle.
  server.otherwise = ({ tools, turns }) =>
    tools.includes('bash') && turns.at(-1)?.role === 'user'
      ? { calls: [{ name: 'bash', args: { command } }] }
      : 'Done.';
  const work = {
    title: 'Tidy the folder',
    intent: { goal: 'Switch to a branch "tidied"', userWords: '' },
    repoId: repo.id,
    shape: { in_folder: true },
  };
  const isIdle = (taskId: string) => tasks.get(taskId)?.activity === 'idle';
  const { taskId } = await supervisor.members.intake.commission(work);
  await home.until(() => isIdle(taskId));
  assert.equal(git(path, 'branch', '--show-current'), 'tidied');

  // Its next conversation opens in that folder or not at all.
  renameSync(path, `${path}-moved`);
  command = `mv '${path}-moved' '${path}'`;
  const { sessions, steer, starting, ending } = supervisor.members;
  // With the old conversation released, the next steer has to open a new one, in a folder that is
  // no longer at its path.
  await sessions.releaseConversation(taskId);
  await steer.steerCrewmate(taskId, 'Delete what is old.', 'captain');
  // The captain's words must not reach the model while the folder is absent, or the crewmate would
  // act on them somewhere else.
  assert.doesNotMatch(JSON.stringify(server.requests), /Delete what is old/);
  const repair = () => tasks.listLive().find(({ shape }) => shape?.in_place);
  await home.until(() => repair() !== undefined);
  await starting.startQueuedNow(repair()?.id ?? '');
  await home.until(() => isIdle(repair()?.id ?? ''));
  assert.equal(existsSync(join(path, 'a')), true);
  await ending.end(taskId, { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  // Dropping the task must not remove the files, because the folder belongs to the project and not
  // to the crewmate.
  assert.equal(existsSync(join(path, 'a')), true);
});
