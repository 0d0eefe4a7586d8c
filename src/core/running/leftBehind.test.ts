/*
 * Declares stops and jobs for the tasks t1 and t2, closes those tasks and checks what `LeftBehind`
 * then runs, keeps, lists and lets go. The commands really run, in a temporary folder, while
 * surviving programs are mere entries in an array, so that no test needs a process that resists
 * its end. The usual path is `stop`, then `closed.add`, then the local `sweep`, which also calls
 * `swept`. Until a task is closed, its stops are not listed and can't be dropped or run again. The
 * last test also gives orders to `runKeptJobHere` directly.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { testFolder } from '../../../test/standins/testCore.ts';
import { keptLeftoversFile } from '../common/paths.ts';
import { AgentPrograms } from '../processes/agentPrograms.ts';
import type { EndedProcess } from '../processes/endProcesses.ts';
import { runKeptJobHere } from './keptJobHere.ts';
import { LeftBehind, type LeftBehindHost } from './leftBehind.ts';

/** A computer with the folders of t1 and t2, which keep nothing yet. */
function computer(t: TestContext) {
  const folder = testFolder(t);
  const [crewmatesDir, keptRoot] = [join(folder, 'crewmates'), join(folder, 'kept')];
  let agentPrograms = new AgentPrograms();
  t.after(() => agentPrograms.close());
  const closed = new Set<string>();
  const programs: EndedProcess[] = [];
  const host: LeftBehindHost = {
    ...{ paths: { crewmatesDir }, keptRoot, limitMs: 2_000 },
    isClosed: (taskId) => closed.has(taskId),
    loadRuns: () => [],
    agentPrograms: {
      // Read at the moment of asking, since `reopened` puts another `AgentPrograms` into the
      // variable. A copied value would leave the next `LeftBehind` looking at the closed one.
      get isClosing() {
        return agentPrograms.isClosing;
      },
      begin: (owner) => agentPrograms.begin(owner),
      endFor: async () => programs,
      runs: ({ pid }) => programs.some((one) => one.pid === pid && one.outcome === 'survived'),
      async endAgain({ pid }) {
        // Without a count, `splice` cuts from the found program to the end of the list: with pid 1
        // at index 0, nothing is left. `runs` then answers false, and the empty answer below makes
        // `end` fall back to 'ended'.
        programs.splice(programs.findIndex((one) => one.pid === pid));
        return [];
      },
    },
  };
  const left = new LeftBehind(host);
  const stop = (taskId: string, label: string, command: string) =>
    left.declaredBy(taskId).declareStop({ label, command, cwd: folder });
  /** The app quits in the middle of a sweep, and starts again. */
  const reopened = async (cut: Promise<unknown>) => {
    // The close comes first, so that the sweep under way sees `isClosing` before its next step and
    // resolves to undefined. The new `LeftBehind` remembers no sweep and knows just what the files
    // tell.
    await agentPrograms.close();
    assert.equal(await cut, undefined);
    agentPrograms = new AgentPrograms();
    return new LeftBehind(host);
  };
  const sweep = async (taskId: string, keepsJobs: boolean, carriedTo?: string) => {
    // Undefined would mean that the sweep was cut short, and then `swept` must not follow, as it
    // ends the list that the next start goes on with.
    const report = (await left.sweep(taskId, { keepsJobs, carriedTo })) ?? assert.fail();
    left.swept(taskId);
    return report;
  };
  return { left, stop, folder, crewmatesDir, keptRoot, closed, programs, agentPrograms, reopened, sweep };
}

test('what a close can not stop is kept for the captain alone, until it is stopped, dropped or ended', async (t) => {
  const { left, stop, folder, crewmatesDir, closed, programs, sweep } = computer(t);
  // The ids count up within a task, so these become s1, s2 and s3. The first succeeds, the second
  // exits with 3 until a file named fixed is there, and the third outlasts the limit of 2,000 ms.
  stop('t1', 'disk', 'touch stopped');
  stop('t1', 'machine', '[ -e fixed ] || exit 3');
  stop('t1', 'hung', 'sleep 60');
  programs.push(
    { pid: 1, name: 'qemu', started: 'a', outcome: 'survived' },
    { pid: 2, name: 'node', started: 'b', outcome: 'ended' },
  );
  // `kept` comes from the index, which `declaredBy` fills, so it names t1 before the task is
  // closed.
  assert.deepEqual(left.list().kept, ['t1']);
  // Not awaited yet: the call runs up to its first await and has marked t1 as being swept by the
  // time the next line closes it.
  const swept = sweep('t1', true);
  closed.add('t1');
  assert.deepEqual([left.list().stops, left.drop('t1', 's2')], [[], { refused: 'refused' }], 'still at it');
  assert.deepEqual(
    (await swept).stops.map(({ label, outcome }) => `${label} ${outcome}`),
    ['disk ran', 'machine failed', 'hung timed-out'],
  );
  assert.ok(existsSync(join(folder, 'stopped')));
  assert.equal(statSync(keptLeftoversFile({ crewmatesDir }, 't1')).mode & 0o777, 0o600);
  const facts = left.list();
  // s1 ran and so left the file, the program that ended was filtered out before writing, and a
  // command shows up just where `list` is asked for it.
  assert.deepEqual(
    [facts.stops.map(({ id, exitCode, command }) => [id, exitCode, command]), facts.programs.length],
    [
      [
        ['s2', 3, undefined],
        ['s3', undefined, undefined],
      ],
      1,
    ],
  );
  assert.match(left.list({ commands: true }).stops[0]?.command ?? '', /fixed/);

  assert.deepEqual(await left.rerun('t1', 's2'), {
    id: 's2',
    label: 'machine',
    outcome: 'failed',
    exitCode: 3,
  });
  // Now the same command exits with 0, so the stop is taken out of the file and one more `rerun`
  // finds nothing to run.
  writeFileSync(join(folder, 'fixed'), '');
  assert.equal(((await left.rerun('t1', 's2')) as { outcome: string }).outcome, 'ran');
  assert.deepEqual(await left.rerun('t1', 's2'), { refused: 'refused' });
  assert.deepEqual(
    [left.drop('t1', 's3'), left.drop('t1', 's3')],
    [{ label: 'hung' }, { refused: 'refused' }],
  );
  assert.deepEqual(await left.end('t1', 1), { name: 'qemu', outcome: 'ended' });
  // The survivor was the last entry and nothing is declared any more, so `#keep` has removed both
  // the file and t1's name in the index.
  assert.deepEqual([await left.end('t1', 1), left.list().kept], [{ refused: 'refused' }, []]);
  assert.equal(existsSync(keptLeftoversFile({ crewmatesDir }, 't1')), false);
});

test('what an attempt declared goes over to the one that carries its work on', async (t) => {
  const { stop, folder, closed, sweep } = computer(t);
  // Both tasks call their first stop s1. The one that t2 takes over therefore comes out as s2,
  // behind its own.
  stop('t2', 'own', 'true');
  stop('t1', 'disk', 'touch stopped');
  closed.add('t1');
  assert.deepEqual((await sweep('t1', false, 't2')).stops, []);
  assert.equal(existsSync(join(folder, 'stopped')), false);
  // t2 was never put into `closed`: `sweep` doesn't check that itself and leaves it to its caller.
  const { stops } = await sweep('t2', false);
  assert.deepEqual(
    stops.map(({ id, label }) => `${id} ${label}`),
    ['s1 own', 's2 disk'],
  );
  assert.equal(existsSync(join(folder, 'stopped')), true);
});

test('no command that a crewmate left for later reaches a code host', async (t) => {
  const { stop, folder, sweep } = computer(t);
  const push = 'git init -q . && git commit -q --allow-empty -m a && git push';
  // Gives the commit an author, so that it doesn't depend on the git settings of the computer.
  const asGit = 'export GIT_AUTHOR_NAME=a GIT_AUTHOR_EMAIL=a GIT_COMMITTER_NAME=a GIT_COMMITTER_EMAIL=a';
  // The redirection covers the push alone. Where the push fails, `grep` decides the exit code, so
  // a mere refused connection would count as failed. A push that got through would exit with 0 as
  // well, which is why the text is matched once more at the end.
  stop(
    't1',
    'push',
    `${asGit}; ${push} https://127.0.0.1:9/a/b HEAD:main 2> said || grep -q 'not allowed' said`,
  );
  const { stops } = await sweep('t1', true);
  assert.deepEqual(
    stops.map(({ outcome }) => outcome),
    ['ran'],
  );
  assert.match(readFileSync(join(folder, 'said'), 'utf8'), /transport 'https' not allowed/);
});

test('a close that the end of the app cuts short is finished by the next start', async (t) => {
  const { left, stop, crewmatesDir, closed, sweep } = computer(t);
  stop('t1', 'disk', 'true');
  stop('t2', 'disk', 'true');
  closed.add('t1');
  assert.deepEqual(left.cutShort(), ['t1']);
  await sweep('t1', true);
  assert.deepEqual([left.cutShort(), left.list().kept], [[], ['t2']]);
  rmSync(join(crewmatesDir, 't2'), { recursive: true });
  assert.deepEqual(left.list().kept, [], 'its folder has gone');
});

test('a stop that the end of the app cut short is kept, and never runs again by itself', async (t) => {
  const { left, stop, folder, closed, reopened } = computer(t);
  stop('t1', 'machine', 'echo once >> ran; sleep 60');
  stop('t1', 'disk', 'echo disk >> ran');
  closed.add('t1');
  const cut = left.sweep('t1', { keepsJobs: true });
  // Once this file exists the first command has begun, and by then it is already written down as
  // timed-out and taken off the declared list.
  while (!existsSync(join(folder, 'ran'))) await wait(10);
  t.mock.method(console, 'error', () => {});
  const next = await reopened(cut);
  assert.deepEqual(next.cutShort(), ['t1']);
  const report = await next.sweep('t1', { keepsJobs: true });
  assert.deepEqual(next.cutShort(), ['t1'], 'until what came of it is told');
  next.swept('t1');
  assert.deepEqual(
    report?.stops.map(({ label, outcome }) => `${label} ${outcome}`),
    ['disk ran'],
  );
  // One line of each: machine had begun before the close and isn't repeated, while disk had not
  // and is left to the next start.
  assert.equal(readFileSync(join(folder, 'ran'), 'utf8'), 'once\ndisk\n');
  assert.deepEqual(
    next.list().stops.map(({ label, outcome }) => `${label} ${outcome}`),
    ['machine timed-out'],
  );
});

test('a spoiled list of what is to be stopped is told, and lies there for whoever can read it', async (t) => {
  const { left, stop, crewmatesDir, closed, sweep } = computer(t);
  stop('t1', 'disk', 'true');
  const list = join(crewmatesDir, 't1', 'declared-running.json');
  // The JSON breaks off in the middle, so reading it throws, and the report names the file that
  // was set aside.
  writeFileSync(list, '{"count": 1, "stops": [{"id": "s1", "label": "disk"');
  closed.add('t1');
  t.mock.method(console, 'error', () => {});
  const { unread = '' } = await sweep('t1', true);
  assert.match(readFileSync(unread, 'utf8'), /"disk"/);
  assert.deepEqual([left.cutShort(), existsSync(list)], [[], false]);
});

test('a job stays with wanted work and goes with any other, and no order reaches past its folder', async (t) => {
  const { left, keptRoot, closed, agentPrograms, folder, sweep } = computer(t);
  // Runs inside the job's folder, so the file it makes lands in `keptRoot`, beside that folder.
  const declare = (taskId: string) =>
    left.declaredBy(taskId).declareJob({ label: 'backup', check: 'true', remove: 'touch ../removed' });
  const [kept, dropped] = [declare('t1'), declare('t2')];
  assert.equal(kept.folder, join(keptRoot, 't1-s1'));
  closed.add('t1').add('t2');
  assert.deepEqual((await sweep('t1', true)).jobs, [kept]);
  assert.deepEqual((await sweep('t2', false)).stops, [{ id: 's1', label: 'backup', outcome: 'ran' }]);
  assert.deepEqual(
    [kept, dropped].map((job) => existsSync(job.folder)),
    [true, false],
  );
  const host = { keptRoot, agentPrograms };
  mkdirSync(join(kept.folder, 'deep'));
  // The paths with two dots differ from what `resolve` makes of them, and `deep` has the job's
  // folder as its parent instead of the root. The refusal comes before the command starts, so even
  // a harmless `true` never runs.
  for (const other of [
    folder,
    keptRoot,
    `${kept.folder}/..`,
    `${keptRoot}/../crewmates`,
    join(kept.folder, 'deep'),
  ]) {
    const order = { action: 'remove', command: 'true', folder: other, taskId: 't1' } as const;
    await assert.rejects(runKeptJobHere(host, order), /not a kept job's folder/);
  }
  rmSync(kept.folder, { recursive: true });
  // The path in the command is relative, so the place of the file tells where the command ran. A
  // check, unlike a removal, leaves the folder there afterwards.
  const check = { action: 'check', command: 'pwd > where', folder: kept.folder, taskId: 't1' } as const;
  assert.deepEqual(await runKeptJobHere(host, check), { outcome: 'ran' });
  assert.ok(existsSync(join(kept.folder, 'where')), 'in its own folder, made again');
});
