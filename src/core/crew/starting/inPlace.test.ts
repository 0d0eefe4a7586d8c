/*
 * Checks, against real git repositories, how work goes on directly in a project's folder and how a
 * folder that can't be used leads to a repair task. A test makes a crew in a subfolder of its own,
 * may break the folder or its origin, and then reads the tasks, notices and briefs that result.
 * Repairs are counted among live tasks, so a closed one no longer shows.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, renameSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { StartingCrew } from '../../../../test/standins/startingCrew.ts';

const folder = repositoriesFolder();
const inFolder = {
  title: 'Bring it up to date',
  intent: { goal: 'Pull what is new', userWords: '' },
  repoId: 'r1',
  shape: { in_folder: true },
};

const repairs = ({ tasks }: StartingCrew) =>
  tasks.service.listLive().flatMap(({ shape }) => (shape?.in_place ? [shape.in_place] : []));

test("work in the project's own folder has no copy that a close could remove", async () => {
  const crew = new StartingCrew(join(folder, 'in-folder'));
  const { taskId, started } = await crew.members.intake.commission(inFolder);
  await started;
  const { status, repoDir, worktreeDir, branch, workspaceState } = crew.tasks.task(taskId);
  assert.deepEqual([status, repoDir, worktreeDir, branch], ['active', crew.projectDir, '', '']);
  assert.equal(workspaceState, 'none');
  assert.match(crew.brief(taskId), /this one works in the project's own folder/);
  assert.doesNotMatch(crew.brief(taskId), /pull request/);
});

test('a missing folder refuses work there and is brought back by one repair, which alone starts without it', async () => {
  const crew = new StartingCrew(join(folder, 'missing'));
  const { intake, inPlaceWork, starting } = crew.members;
  renameSync(crew.projectDir, `${crew.projectDir}-gone`);
  // The check at app start skips a path that doesn't exist, so a missing folder gets no repair
  // until some work needs it.
  await inPlaceWork.checkFoldersAtStart();
  assert.deepEqual(repairs(crew), []);
  const inCopy = await intake.commission({ ...inFolder, shape: {} });
  await inCopy.started;
  assert.match(
    JSON.stringify(crew.tasks.task(inCopy.taskId).startNotice),
    /is missing, so .* can't start\. /,
  );
  crew.tasks.service.close(inCopy.taskId, { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  // The refused start has already filed a repair. Left live, it would be handed out again below,
  // and its facts would name the first task instead of the one under test.
  for (const { id } of crew.tasks.service.listLive()) {
    crew.tasks.service.close(id, { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  }
  const { taskId, started } = await intake.commission(inFolder);
  await started;
  const { status, key, startNotice } = crew.tasks.task(taskId);
  assert.equal(status, 'open');
  assert.match(JSON.stringify(startNotice), /is missing, so .* can't start\. .* is to bring it back/);
  assert.deepEqual(repairs(crew), [{ cause: 'missing', noticed: 'start', after: key, after_id: taskId }]);
  // Landing finds the standing repair as well, but its sentence leaves out which task brings the
  // folder back.
  assert.equal(
    await inPlaceWork.folderMissing('r1', 'land'),
    `Your project's folder ${crew.projectDir} is missing, so nothing can be merged into it.`,
  );
  const [repair] = crew.tasks.service.graph.listQueued();
  await starting.dispatchQueuedTask(repair?.id ?? '');
  assert.deepEqual(crew.opened, [repair?.id]);
  assert.match(crew.brief(repair?.id ?? ''), new RegExp(`When ${key} was starting on this computer, `));
  assert.equal(existsSync(crew.projectDir), false, 'the app itself makes none');
});

test('an origin that is gone is one repair in the backlog at each start, and one that is out of reach none', async (t) => {
  const crew = new StartingCrew(join(folder, 'refused'));
  const check = () => crew.members.inPlaceWork.checkFoldersAtStart();
  const originAt = (address: string) => {
    crew.origin = address;
    execFileSync('git', ['-C', crew.projectDir, 'config', 'remote.origin.url', address]);
  };
  await check();
  // The status comes from the first digits in the requested path: a request under /502/b.git is
  // answered with 502.
  const host = createServer((request, answer) => {
    answer.writeHead(Number(/\d+/.exec(request.url ?? '')?.[0]), { 'retry-after': '0' }).end('Try later');
  });
  await once(host.listen(0, '127.0.0.1'), 'listening');
  t.after(() => host.close());
  const { port } = host.address() as AddressInfo;
  // An address that nobody answers, a 502 and a 429 don't say that the repository is gone, so none
  // of them may file a repair.
  for (const address of ['127.0.0.1:9/a', `127.0.0.1:${port}/502`, `127.0.0.1:${port}/429`]) {
    originAt(`http://${address}/b.git`);
    await check();
  }
  assert.deepEqual(repairs(crew), []);
  originAt(join(folder, 'nowhere'));
  await check();
  // The second check finds the first one's repair still live and files no other.
  await check();
  assert.deepEqual(repairs(crew), [{ cause: 'fetch-failed', noticed: 'app-start' }]);
  const [task] = crew.tasks.service.listLive();
  assert.equal(task?.startPolicy, 'on-request');
  crew.tasks.service.close(task?.id ?? '', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  // The closed repair no longer counts as standing, so this check files a fresh one, and that is
  // the one counted.
  await check();
  assert.equal(repairs(crew).length, 1);
});

test('whoever finds a folder missing at the same time is told of one repair', async () => {
  const crew = new StartingCrew(join(folder, 'at-once'));
  const { inPlaceWork } = crew.members;
  // Both calls pass through one queue, so the second looks for a standing repair only after the
  // first has filed it. Without the queue both could find none and file two.
  await Promise.all([inPlaceWork.folderMissing('r1', 'land'), inPlaceWork.folderMissing('r1', 'start')]);
  assert.equal(repairs(crew).length, 1);
});
