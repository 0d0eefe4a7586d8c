/*
 * Runs real program scripts over a crew record in a temporary place and checks what becomes of
 * them, from filing to the words that the steerwright hears. A test first builds its own home,
 * whose helpers share one record, the switches for holding and dying, and the rules by which
 * reports were sorted. A script goes in through ProgramStarts, a started Programs carries it out,
 * and the test plays the crewmates by reporting on parts or closing them. As scripts run in
 * processes of their own, tests poll the record until it shows what they expect. A second run over
 * the same record stands for a restart, and must come after the first was stopped.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { repositoriesFolder } from '../../../test/standins/gitRepos.ts';
import { StartingCrew } from '../../../test/standins/startingCrew.ts';
import { linuxHost } from '../../main/host/linuxHost.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { ReportRule } from '../crew/reports/sortReport.ts';
import { CrewSteer } from '../crew/turns/steer.ts';
import type { HostChildProcess } from '../host.ts';
import { crewCall } from '../tools/crewCall.ts';
import { renderWake } from '../wakes/renderWake.ts';
import { type NewProgram, ProgramStarts } from './programStarts.ts';
import { Programs } from './programs.ts';

const folder = repositoriesFolder();
/**
 * Gives each home a folder of its own, "1" for the first, so that the record of one test can't
 * turn up in another.
 */
let homes = 0;

/** Programs over a real record, with real scripts, whose parts a test finishes by hand. */
function home(t: TestContext) {
  homes += 1;
  const crew = new StartingCrew(join(folder, String(homes)));
  const { service: tasks } = crew.tasks;
  const { intake, gates } = crew.members;
  const { programRunner } = linuxHost({ version: '0', packaged: false, flavor: 'dev', userDataDir: folder });
  const starts = new ProgramStarts({ tasks, intake, runbooks: { isOn: () => true } });
  // Gets the task's id each time a process is asked for, so its length counts the starts, those
  // after a restart or a crash included.
  const processes: string[] = [];
  /** By which rule the newest report of each part was sorted. */
  const sorted = new Map<string, ReportRule>();
  // Read afresh at each laneHold call, so a test can change it under a Programs that is already at
  // work. Nothing announces the change, which is why a test calls look() after it lets go.
  let isHeld = false;
  let isDying = false;
  // Each call builds a new Programs with nothing in memory, so whatever it knows of earlier runs
  // comes from the shared record. The watch is also stopped when the test ends, which for a run
  // that the test stopped itself is the second time.
  const run = () => {
    const programs = new Programs({
      ...{ tasks, intake, inbox: crew.inbox },
      decisions: { lastRule: (id) => sorted.get(id) },
      postures: { workPosture: () => ({ state: 'idle', reason: 'inactive' }) },
      holds: { laneHold: () => (isHeld ? { kind: 'model', cause: 'none' } : undefined) },
      ending: { end: async (id, close) => tasks.close(id, close) },
      async runner(taskId) {
        processes.push(taskId);
        // The choice falls when a process is wanted, so die() also affects a Programs made
        // earlier. A host without a program runner fails the test here.
        return isDying ? { spawn: dyingProcess } : (programRunner?.({}) ?? assert.fail());
      },
    });
    const stop = programs.watch();
    t.after(stop);
    return { stop, look: () => programs.look() };
  };
  // The bound can't be left out, for start() rejects a program without one. Nine is more than the
  // four parts that the longest script here files, so a test meets the bound only where it sets a
  // lower one.
  const ask: NewProgram = { title: 'Mend all', goal: 'Mend them', userWords: '', repoId: 'r1', bound: 9 };
  return {
    ...{ crew, tasks, starts, processes, run, ask },
    hold(on: boolean) {
      isHeld = on;
    },
    /** From now on the process of each script ends as soon as it began. */
    die() {
      isDying = true;
    },
    // Filing alone does not start the task: the sweep of the gates does. The record is read again
    // afterwards, since the one that start() returned shows the state before the sweep.
    async begin(script: string, more: Partial<NewProgram> = {}): Promise<TaskRecord> {
      const { id } = await starts.start({ ...ask, script, ...more });
      await Promise.all(gates.sweep(crew.tasks.now));
      return tasks.get(id) ?? assert.fail();
    },
    // Leaves out children that are no parts, such as the task "beside" that a test files under its
    // program.
    parts: (id: string) => tasks.graph.children(id).filter(({ shape }) => shape?.program_part),
    /** The part's crewmate reports, and nothing of it goes on. */
    report(part: TaskRecord | undefined, words: string, rule: ReportRule = 'program-part') {
      const { id } = part ?? assert.fail('There is no such part');
      // Set before the report is recorded, because a Programs that looks at the new report asks
      // for its rule.
      sorted.set(id, rule);
      // A part that was dispatched before is no longer open and is not claimed a second time.
      if (tasks.get(id)?.status === 'open') tasks.starts.claimForDispatch(id);
      tasks.turns.setActivity(id, 'running');
      // The report and the end of the turn go in as one step, so that the part is not seen with
      // its report while it still counts as running.
      tasks.atomic(() => {
        tasks.turns.recordReport(id, words);
        tasks.turns.markIdle(id);
      });
    },
    heard: () => crew.inbox.allFor('steerwright').map((row) => renderWake(row)),
    // Looks every 5 ms and has no limit of its own: a condition that never comes true shows as a
    // test that hangs, not as a failed assertion.
    async until(holds: () => boolean) {
      while (!holds()) await setTimeout(5);
    },
  };
}

test('a program files its parts, goes on with their reports and ends once, with what it never waited for', async (t) => {
  const { begin, parts, report, run, until, tasks, processes, heard, crew } = home(t);
  const levels = "const [low] = await Promise.all([task('Read a', { label: 'a', intelligence: 'low' })]);";
  const program =
    await begin(`${levels} void task('Read b'); void task('Read c', { from: 'a' }); await log('read');
    await task('Read d'); return { branch: 'a', low };`);
  assert.deepEqual([program.status, program.activity], ['active', 'running']);
  const first = run();
  await until(() => parts(program.id).length === 1);
  report(parts(program.id)[0], 'It says hello.', 'filed-followups');
  // The script waits for a alone. Once that is answered it calls b, c and d without a pause in
  // between, so four parts exist while it waits for d.
  await until(() => parts(program.id).length === 4);
  // As the app's next start does.
  await first.stop();
  // The script starts again from its first line. Its four task() calls have the numbers and
  // digests of the recorded parts and take those over, so no fifth part is filed.
  run();
  const [read, , built, last] = parts(program.id);
  assert.match(
    read?.prompt ?? '',
    /^The user gave no words for this task\.[^\n]*\n\nGoal: Read a\n\nHandover: /,
  );
  // The first part asked for "low"; the third named no level and got "high".
  assert.deepEqual([read?.difficulty, built?.difficulty], ['low', 'high']);
  assert.equal(built?.shape?.branch_from, read?.key);
  // No part of the program, so it must still be open after the end, when the parts that nobody
  // waited for are dropped.
  crew.tasks.file('beside', { parentId: program.id });
  report(last, '');
  tasks.close(last?.id ?? '', { status: 'done', reason: 'answered', actor: 'host' });
  await until(() => tasks.get(program.id)?.status === 'done');
  const result = { branch: 'a', low: 'It says hello.' };
  assert.deepEqual(tasks.turns.latestResult(program.id)?.value, result);
  // In the order of filing: a and d were answered, while b and c were still open when the script
  // returned.
  assert.deepEqual(
    parts(program.id).map(({ status }) => status),
    ['done', 'dropped', 'dropped', 'done'],
  );
  assert.equal(tasks.get('beside')?.status, 'open');
  assert.equal(processes.length, 2);
  assert.equal(tasks.timeline(program.id).filter(({ text }) => text === 'read').length, 1);
  const [told, ...others] = heard();
  assert.match(
    told ?? '',
    new RegExp(`^\\[zw-op\\] the program on task ${program.key} "Mend all" is done\\.`),
  );
  assert.match(told ?? '', new RegExp(`on the branch of ${read?.key} "Read a"`));
  assert.deepEqual(others, []);
});

test('a part can bring together what others changed, and without one the steerwright hears where that lies', async (t) => {
  const { begin, parts, report, run, until, tasks, heard, crew } = home(t);
  run();
  const both = "await Promise.all(['a', 'b', 'c'].map((name) => task('Mend ' + name, { label: name })));";
  const { id } = await begin(`${both} await task('Join them', { after: ['a', 'b', 'c'], from: 'a' });`);
  await until(() => parts(id).length === 3);
  const [first, mended, dropped] = parts(id);
  for (const part of [first, mended]) report(part, 'Mended.');
  // A dropped part answers with null instead of a refusal, so Promise.all still settles and the
  // script gets to its fourth call.
  tasks.close(dropped?.id ?? '', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  await until(() => parts(id).length === 4);
  const join = parts(id).at(-1) ?? assert.fail();
  // The dropped c must not hold up the part that comes after it.
  assert.deepEqual(tasks.graph.waitingOn(join.id), []);
  await crew.members.starts.dispatchQueuedTask(join.id);
  const reference = `refs/ambrovex/kept/${mended?.id}`;
  // The list has b alone: a is where the new branch begins, and c was dropped before it had
  // anything to bring.
  assert.match(
    crew.brief(join.id),
    new RegExp(`are finished\\. .*:\n- ${mended?.key} "Mend b": ${reference}$`),
  );
  report(join, 'Joined.');
  await until(() => tasks.get(id)?.status === 'done');
  assert.match(heard().at(-1) ?? '', /merged nowhere\. .* for each part at refs\/ambrovex\/kept\//);
});

test('a program fails for what its script does wrong, and says why', async (t) => {
  const failures: readonly (readonly [script: string, reason: RegExp])[] = [
    ["return { branch: 'ship' }", /returned branch "ship", which names no part's label that finished done$/],
    [
      "await task('x', { intelligence: 'premium' })",
      /the captain must request premium for the program first/,
    ],
    ['return Date.now()', /Date\.now\(\) is not available in a program/],
  ];
  const { begin, run, until, tasks, heard, crew } = home(t);
  run();
  for (const [index, [script, reason]] of failures.entries()) {
    const { id } = await begin(script);
    await until(() => tasks.get(id)?.status === 'dropped');
    // Each failed program leaves one message and the loop waits for it, so the message's index is
    // that of the script.
    assert.match(heard()[index] ?? '', reason);
    assert.deepEqual(tasks.graph.children(id), []);
  }
  // One that came with a record from elsewhere.
  const program = { script: "await import('node:fs')", bound: 1 };
  // Filed straight into the record, past the check in ProgramStarts.start(), so the script has to
  // be refused when its turn to run comes.
  crew.tasks.file('other', { repoId: 'r1', shape: { program } });
  await Promise.all(crew.members.gates.sweep(crew.tasks.now));
  await until(() => tasks.get('other')?.status === 'dropped');
  assert.match(heard().at(-1) ?? '', /its script can't run: line 1: import\(\) is not available/);
});

test('a program whose process ends again and again fails', async (t) => {
  const { begin, run, until, tasks, heard, die, processes } = home(t);
  die();
  run();
  const { id } = await begin('return 1');
  await until(() => tasks.get(id)?.status === 'dropped');
  // Two crashes are each followed by a new process; the third makes the program fail.
  assert.equal(processes.length, 3);
  assert.match(
    heard()[0] ?? '',
    /failed and was dropped: The process of its script ended again and again\.$/,
  );
});

test('a level that the captain asked for goes with the part, and a dropped part answers with nothing', async (t) => {
  const { begin, parts, run, until, tasks } = home(t);
  run();
  const script = "return [await task('x', { intelligence: 'premium' })]";
  const { id } = await begin(script, { premiumAsk: true });
  await until(() => parts(id).length === 1);
  const [part = assert.fail()] = parts(id);
  assert.deepEqual([part.difficulty, part.shape?.premium_ask], ['premium', true]);
  tasks.close(part.id, { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  await until(() => tasks.get(id)?.status === 'done');
  // The script puts the answer into a list, which shows that null reached it and that it went on
  // to its return.
  assert.deepEqual(tasks.turns.latestResult(id)?.value, [null]);
});

test('a program that is held, put aside or at its bound files nothing until it may', async (t) => {
  const { begin, parts, run, until, tasks, heard, hold, crew } = home(t);
  const programs = run();
  const script = "return Promise.all(['a', 'b', 'c'].map((name) => task(name)))";
  const { id, key } = await begin(script, { bound: 1 });
  // All three calls are made at once. After the first is filed the count is 1 against a bound of
  // 1, so the second stays held and the steerwright is told.
  await until(() => heard().length === 1);
  assert.match(
    heard()[0] ?? '',
    new RegExp(`the program on task ${key} .* has filed 1 task, which is its bound`),
  );
  // The hold comes before the higher bound, or the second part could be filed in between.
  hold(true);
  assert.deepEqual(tasks.updateFields(id, { programBound: 2 }, 'steerwright'), ['bound 2']);
  // That nothing happens can't be waited for, so a wrongly filed part gets 50 ms to show itself.
  await setTimeout(50);
  assert.equal(parts(id).length, 1);
  hold(false);
  programs.look();
  await until(() => parts(id).length === 2);
  tasks.starts.setQueued(id, 'unqueue-task', { actor: 'captain' });
  await until(() => tasks.get(id)?.activity === 'idle');
  tasks.updateFields(id, { programBound: 3 }, 'captain');
  await setTimeout(50);
  assert.equal(parts(id).length, 2);
  // Queued again, the script runs anew: its first two calls find their parts, and the third fits
  // under the bound of 3 that was set meanwhile.
  tasks.starts.setQueued(id, 'queue-task', { actor: 'captain' });
  await until(() => parts(id).length === 3);
  // Somebody stops it, and a word has it go on.
  crew.inbox.pause(id);
  programs.look();
  await until(() => tasks.get(id)?.activity === 'idle');
  await steering(crew).steerInternal(id, { facts: { kind: 'captain-continue', from: 'task-card' } });
  await until(() => tasks.get(id)?.activity === 'running');
  assert.deepEqual(crew.inbox.allFor(id), []);
  // The run after the pause found all three parts again and filed none.
  assert.equal(parts(id).length, 3);
});

test('what a script asks is answered with the steerwright’s words, once', async (t) => {
  const { begin, run, until, tasks, heard, crew } = home(t);
  const first = run();
  const { id, key } = await begin("return ask('Which port?')");
  await until(() => heard().length === 1);
  assert.match(heard()[0] ?? '', new RegExp(`steer_crewmate, to ${key}\\. It asks: Which port\\?$`));
  await first.stop();
  const steer = steering(crew);
  // The answer comes while no run is on, so it has to be kept in the record. The next run asks the
  // same question, finds it there by its digest and is answered without asking the steerwright
  // again.
  assert.equal(await steer.steerCrewmate(id, '8080', 'steerwright'), 'mid-turn');
  // The question has its answer by now, so further words have nothing to go to.
  await assert.rejects(steer.steerCrewmate(id, 'Faster!', 'captain'), /takes words only when it asks/);
  assert.deepEqual(crew.inbox.allFor(id), []);
  run();
  await until(() => tasks.get(id)?.status === 'done');
  assert.equal(tasks.turns.latestResult(id)?.value, '8080');
});

test('a crewmate starts programs for its own task alone', async (t) => {
  const { starts, ask, tasks, crew, begin } = home(t);
  const intent = { goal: 'Mend it', userWords: 'all of it' };
  const task = crew.tasks.file('t1', { repoId: 'r1', intent });
  const { onStartProgram } = starts.toolsFor(task);
  // A refusal comes back as the words of the answer, not as a rejection, so the cases below match
  // on what the call returns.
  const call = async (asked: object) => onStartProgram?.(asked, crewCall(new AbortController().signal));
  const { title = '', goal = '' } = ask;
  const whole = { title, goal, script: 'return args', bound: 2 };
  const other = await begin('return 1');
  // Counted after the other program was filed, so that any task left behind by a refused call
  // would show.
  const before = tasks.list().length;
  const refusals: readonly (readonly [object, RegExp])[] = [
    [{ ...whole, goal: undefined }, /Give the program a title and a goal/],
    [{ ...whole, bound: 0 }, /the bound is how many .* and not 0/],
    [{ ...whole, script: 'return 1 }' }, /the script can't run: .*Unexpected token/],
    [{ program: other.key, bound: 5 }, new RegExp(`${other.key} is no program your task started`)],
  ];
  for (const [asked, words] of refusals) assert.match((await call(asked)) ?? '', words);
  assert.equal(tasks.list().length, before);
  assert.match((await call(whole)) ?? '', /^Started "Mend all" \(PRJ-\d+\)\. You are told when it has ended/);
  const [program = assert.fail()] = tasks.graph.children('t1');
  assert.equal(program.intent?.userWords, 'all of it');
  // The crewmate's task waits for the program it started, through the link that is made while the
  // program is filed.
  assert.deepEqual(
    tasks.graph.blockers('t1').map(({ id }) => id),
    [program.id],
  );
  assert.equal(await call({ program: program.key, bound: 3 }), `${program.key}: bound 3.`);
});

function dyingProcess(): HostChildProcess {
  return {
    pid: undefined,
    postMessage: () => {},
    onMessage: () => {},
    // The listener hears of the end, with 1 as its argument, in a later turn of the event loop.
    // Called at once, it would finish the run inside the constructor of ProgramRun, before the
    // script was sent.
    onExit: (listener) => void setImmediate(listener, 1),
    kill: () => {},
  };
}

function steering({ inbox, tasks: { service: tasks } }: StartingCrew): CrewSteer {
  return new CrewSteer({
    ...{ inbox, tasks },
    holds: { laneHold: () => undefined },
    turns: { handOver: async () => false, serveLane: async () => {} },
    keepPictures: async () => [],
    settling: () => ({ holdForGuidance: () => undefined }),
    // Undoes the pause of the task's inbox, which is how a captain's word gets a stopped program
    // going again.
    wake: (taskId) => inbox.resume(taskId),
  });
}
