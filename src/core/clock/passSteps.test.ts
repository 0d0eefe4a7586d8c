/*
 * Checks the timings and marks that a listener gets from the steps of a pass, first with clocks
 * moved by hand, then through a ticker on the real ones. A pass is told only when the next begins,
 * so the first test starts two to read one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type PassListener, PassSteps, type PassTiming, type StepMark } from './passSteps.ts';
import { TICK_PERIOD_MS, Ticker } from './ticker.ts';

function heardSteps() {
  const clock = { now: 100, wall: 5_000, cpu: 0 };
  const marks: StepMark[] = [];
  const passes: PassTiming[] = [];
  const steps = new PassSteps({
    now: () => clock.now,
    wall: () => clock.wall,
    cpuMicros: () => clock.cpu,
  });
  const listener: PassListener = { mark: (mark) => marks.push(mark), pass: (pass) => passes.push(pass) };
  return { clock, marks, passes, steps, stop: steps.listen(listener) };
}

test('a pass tells how long each step held the thread, and what of it went on', async () => {
  const { clock, marks, passes, steps, stop } = heardSteps();
  steps.passStarted();
  const never = new Promise<void>(() => {});
  // Holds the thread for 7 ms and uses 3,000 µs of processor, told as 3 ms, then leaves a promise
  // that never settles.
  const run = () => {
    clock.now += 7;
    clock.cpu += 3_000;
    return never;
  };
  assert.equal(steps.run('quota', run), never, 'the step gives back the very promise');
  assert.equal(
    steps.run('tasks', () => steps.run('close', () => 'done')),
    'done',
  );
  const quick = steps.run('board', async () => {});
  // Moved before the await, as the settling is timed while the test waits: begun at 107, settled
  // at 112, so 5.
  clock.now += 5;
  await quick;
  steps.passStarted();
  // Steps are listed as they finish, which puts the inner `close` before `tasks`. Those after
  // `quota` start at 107 - 100 = 7.
  assert.deepEqual(passes, [
    {
      startedAt: 5_000,
      steps: [
        { name: 'quota', startMs: 0, syncMs: 7, cpuMs: 3, unsettled: true },
        { name: 'close', startMs: 7, syncMs: 0, cpuMs: 0 },
        { name: 'tasks', startMs: 7, syncMs: 0, cpuMs: 0 },
        { name: 'board', startMs: 7, syncMs: 0, cpuMs: 0, settledMs: 5 },
      ],
    },
  ]);
  // The first two marks are the start and end of `quota`.
  assert.deepEqual(
    marks.slice(2, 6).map(({ running }) => running),
    ['tasks', 'close', 'tasks', null],
    'a step within another gives the mark back to it',
  );
  assert.deepEqual(marks.at(-1), { running: null, unsettled: ['quota'] });
  stop();
  const { length } = marks;
  steps.run('quiet', () => {});
  // Without a listener the step is just called.
  assert.equal(marks.length, length);
});

test("a clock pass that throws ends its mark, and the others' too", async () => {
  const { marks, steps } = heardSteps();
  const ticker = new Ticker({ steps });
  const ran: string[] = [];
  ticker.register('broken', TICK_PERIOD_MS, () => {
    throw new Error('no');
  });
  ticker.register('late', TICK_PERIOD_MS, async () => void ran.push('late'));
  assert.throws(() => ticker.tick(), /no/);
  // Gives the promise of `late` a turn to settle, which takes its name off the mark.
  await nextTurn();
  assert.deepEqual(ran, ['late']);
  assert.deepEqual(marks.at(-1), { running: null, unsettled: [] });
});
