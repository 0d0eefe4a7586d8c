/*
 * Tests `JobManager` with real shell commands: how a command answers, when it turns into a
 * background job, and what is left after an interrupt, a quit or a full disk. The `jobs` helper
 * builds a manager over an in-memory store and turns its exits into events that a test can await.
 * Commands signal their progress by making files in a shared temporary folder, so the tests wait
 * for those rather than for a guessed time.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { fencedSpans, withoutFenced } from '../../shared/outsideWords.ts';
import { openInMemoryDatabase } from '../storage/database.ts';
import { JobStore } from '../storage/jobStore.ts';
import { FileJobRows } from './fileJobRows.ts';
import { type JobExit, JobManager, type JobManagerOptions } from './jobManager.ts';

/**
 * Shared by all tests here, so the files that commands make as signals need names of their own: a
 * leftover would end `untilThere` too early.
 */
const folder = mkdtempSync(join(tmpdir(), 'jobs-'));
after(() => rmSync(folder, { recursive: true, force: true }));

const OWNER = { ownerId: 't1', cwd: folder };
/** No command of a test takes so long, also on a busy computer. */
const CAP_MS = 60_000;

/** A manager whose exits can be awaited one by one. */
function jobs(options: Partial<JobManagerOptions> = {}) {
  const rows = new JobStore(openInMemoryDatabase());
  const exits = new EventTarget();
  const manager = new JobManager({
    rows,
    now: () => 0,
    capMs: CAP_MS,
    overflowPath: (jobId) => join(folder, `${jobId}.txt`),
    appendOverflow: appendFileSync,
    onExit: (exit) => exits.dispatchEvent(new CustomEvent('exit', { detail: exit })),
    ...options,
  });
  // Events are not kept for late listeners. Call this before the step that ends the job, and await
  // the promise afterwards.
  const nextExit = async (): Promise<JobExit> => {
    const [event] = await once(exits, 'exit');
    return event.detail;
  };
  return { manager, rows, nextExit };
}

/** Waits for a file that a command makes, and for what it has printed before. */
async function untilThere(name: string): Promise<void> {
  // Yields to the event loop between looks, so the manager can go on reading. It uses no
  // `setTimeout`, and so works while a test mocks that.
  while (!existsSync(join(folder, name))) await nextTurn();
  await nextTurn();
}

test('a command within the cap answers with its output and leaves no row', async () => {
  const { manager, rows } = jobs();
  const run = (command: string) => manager.run({ ...OWNER, command });
  assert.deepEqual(await run('echo out; echo err >&2; exit 3'), {
    kind: 'done',
    exitCode: 3,
    output: 'out\nerr',
  });
  // A shell's way to tell a death by signal: 128 plus the signal's number, here 9.
  assert.deepEqual(await run('kill -9 $$'), { kind: 'done', exitCode: 137, output: '' });
  // The two bytes are one character in UTF-8. They arrive apart, so decoding each piece on its own
  // would spoil it.
  const halves = await run("printf '\\303'; sleep 0.05; printf '\\251'");
  assert.deepEqual(halves, { kind: 'done', exitCode: 0, output: 'é' });
  // The `sleep` inherits the output pipe and holds it open for 30 seconds. The call has to answer
  // when the shell ends, not when the pipe closes; the printed process id then lets the test end
  // the leftover.
  const leftBehind = await run('sleep 30 & echo started $!');
  assert(leftBehind.kind === 'done');
  process.kill(Number(/\d+$/.exec(leftBehind.output)?.[0]));
  assert.deepEqual(rows.takeInterrupted(new Set()), []);
  await assert.rejects(manager.run({ ...OWNER, cwd: join(folder, 'gone'), command: 'true' }), /gone/);
});

test('what a command printed is answered also when its end is heard before its words, in a core that is held up', async () => {
  const { manager } = jobs();
  const hold = (ms: number) => {
    // Blocks the whole thread on purpose. Pipes and exits go unheard meanwhile and pile up, which
    // a timer would not bring about.
    for (const end = performance.now() + ms; performance.now() < end; );
  };
  const outcome = manager.run({ ...OWNER, command: 'touch held; sleep 1; echo second' });
  await untilThere('held');
  const other = spawn('echo', ['first'], { stdio: ['ignore', 'pipe', 'ignore'] });
  // The other's end is told after its words, and tells of every program that has ended by then.
  other.stdout.once('data', () => hold(1_500));
  other.once('exit', () => hold(500));
  // With the 1,500 ms hold that follows the first words, this outlasts the command's one-second
  // sleep, so its words and its end are both waiting by then.
  hold(500);
  assert.deepEqual(await outcome, { kind: 'done', exitCode: 0, output: 'second' });
});

test("a command sees the session's shell, its cap and when it started on the wall clock", async () => {
  // The manager's own clock stands at 5, so a start time between two readings of `Date.now()`
  // cannot have come from it.
  const { manager, nextExit } = jobs({ now: () => 5 });
  const shell = { env: { AMBROVEX_AXI_KEY: '/keys/t1' }, path: ['/app/axi-bin'] };
  const command = 'echo "$AMBROVEX_SHELL_CAP_MS|$AMBROVEX_AXI_KEY|$PATH|$AMBROVEX_SHELL_STARTED_MS"';
  const before = Date.now();
  const outcome = await manager.run({ ...OWNER, command, shell });
  assert(outcome.kind === 'done');
  const [cap, key, searchPath, started] = outcome.output.split('|');
  assert.deepEqual([cap, key, searchPath?.split(':')[0]], [String(CAP_MS), '/keys/t1', '/app/axi-bin']);
  assert(Number(started) >= before && Number(started) <= Date.now());
  const exit = nextExit();
  await manager.run({ ...OWNER, command: 'echo "cap:$AMBROVEX_SHELL_CAP_MS"', background: true });
  assert.equal((await exit).tail, 'cap:', 'a command started in the background has no cap to keep');
});

test('a command past the cap is a job: told, found, and its exit reported once', async (t) => {
  let now = 1_000_000;
  const { manager, rows, nextExit } = jobs({ now: () => now });
  const command = 'echo begun; touch begun; read < gate; echo done; exit 4';
  // Reading from a named pipe blocks until someone opens it for writing, so the command stays
  // alive exactly until the test writes to `gate`.
  await manager.run({ ...OWNER, command: 'mkfifo gate' });
  // Must come before the call whose cap is tested, so that its timer is the mocked one. The tick
  // then passes 60 seconds at once, and the reset gives later commands real timers again.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const running = manager.run({ ...OWNER, command });
  await untilThere('begun');
  t.mock.timers.tick(CAP_MS);
  const outcome = await running;
  t.mock.timers.reset();
  assert(outcome.kind === 'job');
  assert.equal(outcome.outputSoFar, 'begun');
  const { jobId } = outcome;
  assert.deepEqual(manager.runningJobs('t1'), [{ jobId, command, startedAt: 1_000_000 }]);
  assert.deepEqual(manager.runningJobs('t2'), []);
  now += 90_000;
  const exit = nextExit();
  await manager.run({ ...OWNER, command: 'echo > gate' });
  assert.deepEqual(await exit, {
    ownerId: 't1',
    jobId,
    command,
    exitCode: 4,
    durationMs: 90_000,
    tail: 'begun\ndone',
  });
  assert.deepEqual(manager.runningJobs('t1'), []);
  assert.deepEqual(rows.takeInterrupted(new Set()), []);
});

test('output of any size is bounded in memory and whole in its file', async () => {
  const { manager, nextExit } = jobs();
  // These lines make 88,893 characters, well over the 38,000 held in memory.
  const lines = 'for i in $(seq 1 5000); do echo "line $i of many"; done';
  const whole = Array.from({ length: 5_000 }, (_, index) => `line ${index + 1} of many\n`).join('');
  const outcome = await manager.run({ ...OWNER, command: lines });
  assert(outcome.kind === 'done');
  assert(outcome.output.length < 40_000);
  const [marker, path] = /^\[earlier output truncated; full output: (.*)\]\n/.exec(outcome.output) ?? [];
  assert(marker && path && outcome.output.endsWith('\nline 5000 of many'));
  assert.equal(readFileSync(path, 'utf8'), whole);
  const exit = nextExit();
  // The first 1,000 lines are 16,893 characters: they fit in memory, but not in the shorter tail
  // of an exit. The file must be written for this case too, or the tail would name nothing.
  await manager.run({ ...OWNER, command: `${lines} | head -n 1000`, background: true });
  const { tail } = await exit;
  assert(tail.endsWith('\nline 1000 of many') && tail.length < 10_000);
  const file = /full output: (.*)\]/.exec(tail)?.[1] ?? '';
  assert(
    readFileSync(file, 'utf8').startsWith('line 1 of many'),
    'an exit that shows the end names all of it',
  );
});

test('words from outside keep their mark when their beginning is cut off', async () => {
  const { manager, nextExit } = jobs();
  const mark = '[[mcp-data fence=0123456789abcdef read=2026-06-01T00:00:00.000Z]]';
  const closing = '[[/mcp-data fence=0123456789abcdef]]';
  // Both marks lie around more output than is held, so the opening one is cut off and has to be
  // put back before the rest.
  const told = `echo "${mark}"; for i in $(seq 1 5000); do echo "line $i of many"; done; echo "${closing}"`;
  const outcome = await manager.run({ ...OWNER, command: told });
  assert(outcome.kind === 'done');
  const [span, ...others] = fencedSpans(outcome.output);
  assert.deepEqual([span?.closed, span?.words.endsWith('\nline 5000 of many'), others], [true, true, []]);
  const exit = nextExit();
  await manager.run({ ...OWNER, command: `${told}; echo over`, background: true });
  const { tail } = await exit;
  assert.equal(withoutFenced(tail).split('\n').at(-1), 'over');
  assert.equal(fencedSpans(tail)[0]?.closed, true);
});

test('an interrupted call ends its command, and an ended owner all of them with what they started', async () => {
  const { manager, rows, nextExit } = jobs();
  const call = new AbortController();
  // The command ignores the polite signal, so only a kill ends it: 137 is 128 + 9.
  const command = 'trap "" TERM; touch deaf; sleep 30';
  const interrupted = manager.run({ ...OWNER, command, signal: call.signal });
  await untilThere('deaf');
  call.abort();
  assert.deepEqual(await interrupted, { kind: 'done', exitCode: 137, output: '' });
  // The inner shell leaves a file when it gets the signal itself. That file shows that the whole
  // group was told, not just the outer shell, whose 143 is 128 + 15.
  const child = '(trap "touch ended; exit" TERM; touch ready; while sleep 0.02; do :; done)';
  await manager.run({ ...OWNER, command: `${child} & wait`, background: true });
  await untilThere('ready');
  const exit = nextExit();
  manager.killForOwner('t2');
  assert.equal(manager.runningJobs('t1').length, 1);
  manager.killForOwner('t1');
  assert.equal((await exit).exitCode, 143);
  assert(existsSync(join(folder, 'ended')));
  assert.deepEqual(rows.takeInterrupted(new Set()), []);
});

test('jobs that a quit stops are kept for the next start, which hears of each once', async () => {
  const kept = [
    new JobStore(openInMemoryDatabase()),
    // As a computer keeps them that has no saved record.
    new FileJobRows(join(folder, 'jobs.json')),
  ];
  for (const rows of kept) {
    const exits: JobExit[] = [];
    const { manager } = jobs({ rows, onExit: (exit) => exits.push(exit) });
    // Stands for a job from a run that crashed: its row is there, but no quit ever marked it.
    rows.add({ id: 'crashed', ownerId: 't0', command: 'make', startedAt: -1 });
    await manager.run({ ...OWNER, command: 'sleep 30', background: true });
    await manager.stop();
    // A job stopped by a quit reports no exit now; the next start tells of it instead.
    assert.deepEqual(exits, []);
    await assert.rejects(manager.run({ ...OWNER, command: 'true' }), /closing/);
    const next = jobs({ rows }).manager;
    assert.deepEqual(
      next.reportInterrupted().map(({ id: _, ...job }) => job),
      [
        { ownerId: 't0', command: 'make', stoppedByQuit: false },
        { ownerId: 't1', command: 'sleep 30', stoppedByQuit: true },
      ],
    );
    await next.run({ ...OWNER, command: 'sleep 30', background: true });
    // The new job has a row as well, but it runs in this manager and so does not count as
    // interrupted. The two earlier ones were taken by the first report.
    assert.deepEqual(next.reportInterrupted(), []);
    next.killForOwner('t1');
  }
});

test('a command that starts as its call is interrupted or the app quits does not go on', async () => {
  const { manager, rows } = jobs();
  const sleep = (signal?: AbortSignal) =>
    manager.run({ ...OWNER, command: 'sleep 30', ...(signal && { signal }) });
  const call = new AbortController();
  const interrupted = sleep(call.signal);
  // One turn lets the call get under way, so the abort meets a command that is just starting. The
  // later call gets a signal that is already aborted, and rejects instead of answering.
  await nextTurn();
  call.abort();
  assert.deepEqual(await interrupted, { kind: 'done', exitCode: 143, output: '' });
  await assert.rejects(sleep(call.signal), { name: 'AbortError' });
  const running = sleep();
  await nextTurn();
  // Asked for in the same turn as the stop, this command must be turned away. The rejection is
  // handled from the start, before `stop` is awaited.
  const late = assert.rejects(sleep(), /closing/);
  await manager.stop();
  assert.deepEqual(await running, { kind: 'done', exitCode: 143, output: '' });
  await late;
  assert.deepEqual(rows.takeInterrupted(new Set()), []);
});

test('a full disk loses no exit, no memory and no command', async (t) => {
  const full = () => {
    throw new Error('no space left');
  };
  const told = t.mock.method(console, 'error', () => {});
  const long = { ...OWNER, command: 'yes | head -c 1000000' };
  const { manager, rows, nextExit } = jobs({ appendOverflow: full });
  const outcome = await manager.run(long);
  assert(outcome.kind === 'done');
  // The last 38,000 of 1,000,000 characters begin at 962,000, an even place, so the kept end
  // starts with a whole `y` line. Many pieces overflow, yet the failure is logged once.
  assert.match(outcome.output, /^\[earlier output truncated; it could not be saved whole\]\ny\n/);
  assert.deepEqual([outcome.output.length < 40_000, told.mock.callCount()], [true, 1]);

  // A job that cannot be noted down must not go on running: the call rejects and no job is left.
  t.mock.method(rows, 'add', full, { times: 1 });
  await assert.rejects(manager.run({ ...OWNER, command: 'sleep 30', background: true }), /no space left/);
  assert.deepEqual(manager.runningJobs('t1'), []);
  // Here the job's row cannot be removed at its end, and the exit must be told all the same.
  t.mock.method(rows, 'remove', full, { times: 1 });
  const exit = nextExit();
  await manager.run({ ...OWNER, command: 'echo done', background: true });
  assert.equal((await exit).tail, 'done');
});
