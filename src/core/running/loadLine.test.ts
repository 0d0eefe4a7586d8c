/*
 * Puts runs into a `LoadLine` and checks which of them get room, which wait and for what. In all
 * tests but the last, clock, load and programs are plain fields of `Computer`: a test changes
 * them, calls `claim` or `pass`, and compares the short text of `states`. A change of a field
 * reaches the line when it next looks, so `pass` usually comes between a change and its check. The
 * last test puts the same line behind an `AxiChannel` and lets real shells wait in it, steered by
 * files in a shared folder.
 */
import assert from 'node:assert/strict';
import { type ExecFileException, execFile } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { makePages } from '../../../scripts/pages.ts';
import { startClaudeWorld } from '../../../test/standins/claude/claudeWorld.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { nodeChild } from '../../main/host/nodeChild.ts';
import type { ComputerResourceReading } from '../../shared/records/resources.ts';
import { AxiChannel } from '../axi/taskChannel.ts';
import { AgentPrograms } from '../processes/agentPrograms.ts';
import { LOAD_MARK, type ProcessReading, readProcesses } from '../processes/processReadings.ts';
import { findProcess } from '../processes/processTable.ts';
import { JOURNAL_MAX_BYTES } from './loadJournal.ts';
import { LOAD_HOPE_MS, LOAD_PATIENCE_MS, LoadLine, type LoadProcess } from './loadLine.ts';
import { loadOps } from './loadOps.ts';

const GIB = 1024 ** 3;

/** A computer of 10 processors and 20 GB, of which 18 are for runs, with programs that the test starts and ends. */
class Computer {
  readonly folder: string;
  now = 1_000_000;
  idle = 1;
  usedBytes = 0;
  /**
   * While false, `look` hands over an unknown reading, and a new claim waits for 'reading'.
   */
  isRead = true;
  readonly programs = new Map<number, ProcessReading & { owner?: string }>();
  line: LoadLine;

  constructor(t: TestContext) {
    this.folder = testFolder(t);
    this.line = this.open();
  }

  /**
   * Each call makes a new line on the same folder, which stands for a restart: what the new one
   * knows of earlier runs comes from the files there.
   */
  open(): LoadLine {
    const now = () => this.now;
    return new LoadLine({
      ...{ folder: this.folder, now, wallClock: now, look: async () => this.look() },
      findProcess: (pid) => this.programs.get(pid) as LoadProcess | undefined,
    });
  }

  run(pid: number, more: Partial<ProcessReading & { owner: string }> = {}): void {
    // Each program leads a group of its own, and its start mark follows from the pid. Giving the
    // same pid another `started` makes it a different program, and `load` ties a program to a run
    // that was let in.
    const rest = { parent: 1, group: pid, cpuMs: 0, residentBytes: 0, started: `s${pid}`, bornAt: 0 };
    this.programs.set(pid, { pid, ...rest, owner: 'T1', ...more });
  }

  look(sampleMs = 5_000) {
    const reading: ComputerResourceReading = this.isRead
      ? {
          ...{ status: 'fresh', ageMs: 0, memoryUsedBytes: this.usedBytes },
          observation: {
            ...{ status: 'sampled', epoch: 'e', sequence: 1, sampleMs },
            ...{ cpu: { logicalCpus: 10, idleFraction: this.idle }, memory: { totalBytes: 20 * GIB } },
          },
        }
      : { status: 'unknown', reason: 'test' };
    return { at: this.now, reading, processes: [...this.programs.values()] };
  }

  /** Some seconds on. */
  pass(ms = 6_000): void {
    // The default of 6,000 ms is longer than the sample of 5,000 ms, so the sample handed over
    // lies wholly after the previous moment. A shorter step would mix in time from before the last
    // change.
    this.now += ms;
    this.line.observe(this.look());
  }

  async claim(pid: number, cpu: number, gib = 0, taskId = 'T1') {
    // A program that is already there keeps its owner and its marks, so a test can prepare one
    // that belongs to another task or sits within a run.
    if (!this.programs.has(pid)) this.run(pid, { owner: taskId });
    return this.line.forTask(taskId).claim({ pid, demand: { cpu, memoryBytes: gib * GIB } });
  }

  states(): string {
    // A waiting run shows its reason in place of its state: 'running cpu' is one run with a place
    // and one that waits for processors.
    return this.line
      .runs()
      .map(({ state, waitsFor }) => waitsFor ?? state)
      .join(' ');
  }
}

test('a run that was let in keeps its room until the readings show what it uses', async (t) => {
  const computer = new Computer(t);
  const { id } = await computer.claim(1, 5, 2);
  assert.equal((await computer.claim(1, 5, 2)).id, id, 'asked again');
  // Runs may take 8 of the 10 processors together, and 5 + 5 is more than that.
  await computer.claim(2, 5);
  assert.equal(computer.states(), 'running cpu');
  computer.pass();
  assert.equal(computer.states(), 'running cpu', 'it uses nothing yet');
  computer.run(11, { load: id, residentBytes: 3 * GIB });
  computer.usedBytes = 3 * GIB;
  computer.line.forTask('T1').receipt({ id, pid: 11 });
  computer.pass();
  // 18 GB for runs less the 3 GB in use. Taking off the 2 GB that the run had asked for as well
  // would give 13.
  assert.equal(computer.line.snapshot().capacity?.memoryBytes, 15 * GIB, 'what it uses counts once');
  assert.equal(computer.states(), 'running running', 'a whole reading shows that it needs no processor');
  computer.programs.delete(11);
  computer.programs.delete(1);
  computer.pass();
  assert.equal(computer.states(), 'running');
});

test('no run waits for ever, and what waits says for what', async (t) => {
  const computer = new Computer(t);
  // Either wording will do: the bound itself, or the largest demand that can be asked for.
  await assert.rejects(computer.claim(1, 9), /at most|--cpu 8 --memory 18GB/);
  await assert.rejects(computer.claim(1, 1, 19), /never has room/);
  // A tenth of 10 processors is idle, so one is free: too little for the run that asks for 4,
  // enough for the one that asks for 0.5.
  computer.idle = 0.1;
  await computer.claim(1, 4);
  await computer.claim(2, 0.5, 1);
  assert.equal(computer.states(), 'cpu running', 'a small one passes');
  computer.pass(LOAD_PATIENCE_MS);
  // A demand of 0.1 would fit, but the first run has waited out `LOAD_PATIENCE_MS`, so later ones
  // now wait for their turn behind it.
  await computer.claim(3, 0.1);
  assert.equal(computer.states(), 'cpu running turn', 'nobody passes the one that waits so long');
  // Once no other run has a place, the first is let in with its demand of 4, although the readings
  // still show one free processor.
  computer.programs.delete(2);
  computer.pass();
  assert.equal(computer.states(), 'running cpu', 'a computer that is always busy is no reason any more');
  computer.programs.delete(3);
  computer.pass();
  assert.equal(computer.states(), 'running', 'whoever gave up has no place');
  computer.isRead = false;
  await computer.claim(4, 1);
  assert.equal(computer.states(), 'running reading');
});

test("a place is for the task's own living programs, and a run within a run has its place already", async (t) => {
  const computer = new Computer(t);
  computer.run(1, { owner: 'T2' });
  await assert.rejects(computer.claim(1, 1), /own can declare/);
  const { id } = await computer.claim(2, 7);
  // The mark makes program 3 a part of the run already let in. Its demand of 8 is not added to the
  // 7, which together could never fit, and it gets the id of the outer run.
  computer.run(3, { load: id });
  assert.equal((await computer.claim(3, 8)).id, id);
  const other = computer.line.forTask('T2');
  await assert.rejects(other.read(id), /no longer in/);
  const own = computer.line.forTask('T1');
  // The pid is the same but the start differs, so the program that held the place counts as gone,
  // and its run goes with it.
  computer.run(2, { started: 'later' });
  assert.throws(() => own.receipt({ id, pid: 3 }), /living admitted group/);
  assert.equal(computer.states(), '');
  assert.throws(() => own.receipt({ id, pid: 3 }), /no longer in/);
});

test('a run within a run that ends frees no room that the outer one still needs', async (t) => {
  const computer = new Computer(t);
  const { id } = await computer.claim(1, 1, 16);
  const own = computer.line.forTask('T1');
  // Two groups report for one id, 11 for the outer run and 12 for the one within.
  for (const pid of [11, 12]) {
    computer.run(pid, { load: id });
    own.receipt({ id, pid });
  }
  computer.pass();
  computer.programs.delete(12);
  computer.pass();
  // 16 + 16 is more than 18, so this one can get in just if the end of 12 were taken for the end
  // of the whole run.
  await computer.claim(2, 1, 16);
  assert.equal(computer.states(), 'running memory');
});

test('a run that nothing but the computer itself keeps waiting is told so, and holds nobody up', async (t) => {
  const computer = new Computer(t);
  // Leaves 12 GB of the 18, too little for 16. No run holds any of it, so no end of a run could
  // make room.
  computer.usedBytes = 6 * GIB;
  const { id } = await computer.claim(1, 1, 16);
  computer.pass(LOAD_PATIENCE_MS);
  await computer.claim(2, 1, 1);
  assert.equal(computer.states(), 'memory turn');
  // Together with the step before, exactly `LOAD_HOPE_MS` has passed since the claim. The first
  // run is then out of the line, and the second, which needs 1 GB, moves up.
  computer.pass(LOAD_HOPE_MS - LOAD_PATIENCE_MS);
  assert.equal(computer.states(), 'running');
  await assert.rejects(computer.line.forTask('T1').read(id), /30 minutes for 16GB .* 12GB/);
});

test('the line is there again after a restart, as far as its runs are', async (t) => {
  const computer = new Computer(t);
  await computer.claim(1, 1);
  await computer.claim(2, 2);
  // Ends while no line is looking, so the new one has to find out by itself that this run is no
  // more.
  computer.programs.delete(2);
  computer.line = computer.open();
  assert.equal(computer.states(), 'running');
  writeFileSync(join(computer.folder, 'holds.json'), 'torn');
  computer.line = computer.open();
  t.mock.method(console, 'error', () => {});
  await computer.claim(3, 1);
  // Program 1 still lives, yet one run is listed: places that stood in the spoiled file are not
  // made up again.
  assert.equal(computer.states(), 'running', 'a spoiled file holds nobody up');
});

test('the journal stays below its bound and keeps the newest', async (t) => {
  const computer = new Computer(t);
  const journal = join(computer.folder, 'journal.jsonl');
  const old = `${JSON.stringify({ event: 'wait', taskId: 'old' })}\n`;
  // A line has 32 bytes, so 8,192 of them fill the 256 KiB to the last byte, and the next decision
  // makes the journal cut itself down.
  writeFileSync(journal, old.repeat(Math.floor(JOURNAL_MAX_BYTES / old.length)));
  computer.isRead = false;
  await computer.claim(1, 1);
  // Every line has to parse, which shows that the cut fell between two lines and not inside one.
  const lines = readFileSync(journal, 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));
  assert.equal(lines[0].taskId, 'old');
  assert.deepEqual(
    lines.slice(-2).map(({ event, capacity }) => [event, capacity]),
    [
      ['wait', undefined],
      ['blocked', null],
    ],
  );
});

test('three heavy runs from real shells: two side by side, the third once one has ended', async (t) => {
  await makePages();
  const folder = testFolder(t);
  const programs = new AgentPrograms();
  t.after(() => programs.close());
  // Its sample is so long that no run's use shows in it, however slowly this test gets on.
  const reading = new Computer(t).look(60 * 60_000).reading;
  const line = new LoadLine({
    ...{ folder: join(folder, 'load'), now: () => performance.now(), wallClock: Date.now },
    look: async () => ({ at: performance.now(), reading, processes: await readProcesses() }),
    findProcess: (pid) => {
      const found = findProcess(pid, LOAD_MARK);
      return found && { ...found, load: found.value, owner: programs.ownerOf(pid) };
    },
  });
  const channel = AxiChannel.open({
    spawner: nodeChild(new URL('../axi/child/listener.ts', import.meta.url), { env: {} }),
    ...{ keysDir: join(folder, 'keys'), binDir: join(import.meta.dirname, '../../../resources/axi-bin') },
    version: '1',
  });
  t.after(() => channel.close());
  const shell = await channel.grant('T1', { load: loadOps(line.forTask('T1'), 50) });
  const { env } = await programs.begin('T1');
  const start = (command: string) => {
    const around = { ...shell.env, ...env, PATH: `${shell.path[0]}:/usr/bin:/bin`, HOME: folder };
    // The time of the first command's shell is over long before the line reaches it.
    const times = { AMBROVEX_SHELL_STARTED_MS: '1', AMBROVEX_SHELL_CAP_MS: '3000' };
    // An exit code other than 0 is a result here and no rejection, since the tests below compare
    // codes.
    const { promise, resolve } = Promise.withResolvers<{ code: number; stdout: string; stderr: string }>();
    const child = execFile(
      'sh',
      ['-c', command],
      { cwd: folder, env: { ...around, ...times } },
      (error: ExecFileException | null, stdout, stderr) =>
        resolve({ code: error ? Number(error.code) : 0, stdout, stderr }),
    );
    return { child, ended: promise };
  };
  // The file named after the run shows that it has begun, and the run goes on until the test
  // writes the one with `-end`. Exit code 7 and the echoed name show later that both come through
  // unchanged.
  const heavy = (name: string) =>
    `ambrovex-load-axi --cpu 4 --memory 1GB -- sh -c 'touch ${name}; until [ -e ${name}-end ]; do sleep 0.02; done; echo ${name}; exit 7'`;
  // With `exec` the shell becomes the command itself, so a kill of the child hits the waiting
  // command and not a shell around it.
  const run = (name: string) => start(`exec ${heavy(name)}`);
  const until = async (holds: () => boolean) => {
    while (!holds()) await wait(20);
  };
  const isThere = (name: string) => existsSync(join(folder, name));
  const end = (name: string) => writeFileSync(join(folder, `${name}-end`), '');
  const a = run('a');
  // One runs in the shell of a crewmate on the other runtime.
  const world = await startClaudeWorld(t, {}, { programs });
  const { session } = await world.crewmate({ owner: 'T1', shell });
  // The crewmate's shell is not a child of this test, so its exit code has to be read from a file.
  const command = `cd ${folder}; ${heavy('b')}; echo $? > b-code`;
  world.server.answer({ calls: [{ name: 'Bash', args: { command } }] }, 'Done.');
  const b = session.prompt('Build it.');
  // Both must have a place before c asks: 4 + 4 fills the 8 processors, whichever of the two came
  // first.
  await until(() => isThere('a') && isThere('b'));
  const c = run('c');
  await until(() => line.runs().length === 3);
  // It gives up while it waits.
  const given = run('given');
  await until(() => line.runs().length === 4);
  // SIGKILL leaves the program no chance to sign off, so its place in the line has to go because
  // the process has.
  given.child.kill('SIGKILL');
  await until(() => line.runs().length === 3);
  assert.equal(isThere('c'), false);
  // Its command is killed, and the run itself goes on in its place.
  a.child.kill('SIGKILL');
  // Long enough for c to start if the kill had freed the place; a check right away would prove
  // nothing.
  await wait(150);
  assert.equal(isThere('c'), false);
  end('a');
  await until(() => isThere('c'));
  end('b');
  end('c');
  const [third] = await Promise.all([c.ended, b]);
  assert.deepEqual([third.code, third.stdout], [7, 'c\n']);
  assert.equal(readFileSync(join(folder, 'b-code'), 'utf8'), '7\n');
  assert.match(third.stderr, /Soft hold load-line.*It waits for free processors/s);
  // Two separate demands of 8 could never run together, so the outer would wait for the inner
  // without end. The inner one gets through because it shares the outer's place.
  const within = start(
    "ambrovex-load-axi --cpu 8 --memory 1GB -- sh -c 'ambrovex-load-axi --cpu 8 --memory 1GB -- echo inner'",
  );
  assert.deepEqual([(await within.ended).code, (await within.ended).stdout], [0, 'inner\n']);
  // The codes tell the cases apart: 1 for a demand that can't be met, 2 for one without its
  // processors, and 127 for a program that isn't found, as in a shell.
  for (const [command, code] of [
    ['ambrovex-load-axi --cpu 1 --memory 1MB -- true', 0],
    ['ambrovex-load-axi --cpu 99 --memory 1GB -- touch never', 1],
    ['ambrovex-load-axi --memory 1GB -- touch never', 2],
    ['ambrovex-load-axi --cpu 1 --memory 1GB -- no-such-program', 127],
  ] as const) {
    assert.equal((await start(command).ended).code, code, command);
  }
  // Without its grant the task gets no place, and the command must then not run at all. The
  // missing file also covers the two refused commands above, which would have made it.
  channel.withdraw('T1');
  assert.equal((await run('never').ended).code, 1);
  assert.equal(isThere('never'), false);
});
