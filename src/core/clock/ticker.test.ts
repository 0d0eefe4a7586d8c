/*
 * Checks the clock's counting, its error reporting and its interval without waiting for real
 * minutes. Two paths reach the passes: `tick` runs them synchronously and throws what failed,
 * while `start` leads to an asynchronous sweep, driven here by hand-fired timers, whose results
 * show only after turns of the event loop. The last test checks how the running period is chosen
 * from a setting.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { ClockPassError, TICK_PERIOD_MS, Ticker } from './ticker.ts';
import { tickPeriodFor } from './tickPeriod.ts';

const MINUTE = TICK_PERIOD_MS;

/** Timers fired by hand; `live` is how many intervals run. */
function handTimers() {
  const running = new Map<NodeJS.Timeout, () => void>();
  return {
    repeat(run: () => void) {
      // The empty timeout only supplies a handle of the right type to key the map; `run` is called
      // by `fire` alone.
      const handle = setTimeout(() => {}, 0);
      running.set(handle, run);
      return handle;
    },
    cancel: (handle: NodeJS.Timeout) => running.delete(handle),
    fire: () => running.forEach((run) => void run()),
    live: () => running.size,
  };
}

async function turns(count = 10) {
  // A sweep waits one turn before each pass, so ten turns outlast the two passes registered here.
  for (let i = 0; i < count; i += 1) await nextTurn();
}

test('passes run in registration order at their own cadence, each on the one reading', () => {
  let reading = 1_000;
  const ticker = new Ticker({ now: () => reading });
  const ran: string[] = [];
  ticker.register('schedules', MINUTE, (now) => {
    ran.push(`schedules ${now}`);
    // Moves the clock in mid-tick: on the third tick `schedules` gets 1010 and leaves 1015, yet
    // `batches` must still get 1010.
    reading += 5;
  });
  ticker.register('batches', 3 * MINUTE, (now) => void ran.push(`batches ${now}`));
  for (let i = 0; i < 6; i += 1) ticker.tick();
  assert.deepEqual(ran, [
    'schedules 1000',
    'schedules 1005',
    'schedules 1010',
    'batches 1010',
    'schedules 1015',
    'schedules 1020',
    'schedules 1025',
    'batches 1025',
  ]);
  const late: number[] = [];
  const unregister = ticker.register('late', 2 * MINUTE, (now) => void late.push(now));
  ticker.tick();
  assert.equal(late.length, 0, 'a cadence counts from the registration');
  ticker.tick();
  assert.equal(late.length, 1);
  unregister();
  unregister();
  ticker.register('late', MINUTE, () => {});
  // The old remover compares registrations, not names, so it must leave this new pass in place;
  // the duplicate refused below proves that it did.
  unregister();
  assert.throws(() => ticker.register('late', MINUTE, () => {}), /already has a pass named "late"/);
});

test('a cadence that is not a whole number of minutes is refused', () => {
  const ticker = new Ticker();
  for (const cadence of [MINUTE / 2, 0, -MINUTE, Number.NaN, Number.POSITIVE_INFINITY]) {
    assert.throws(() => ticker.register('odd', cadence, () => {}), /whole number of minutes/);
  }
  // A refusal comes before the name is stored, so `odd` is still free.
  ticker.register('odd', MINUTE, () => {});
});

test('a pass that throws stops no other, and every failure is told', () => {
  const ticker = new Ticker();
  const broken = new Error('no bounds');
  const ran: string[] = [];
  ticker.register('quiet', MINUTE, () => {
    throw broken;
  });
  ticker.register('schedules', MINUTE, () => void ran.push('schedules'));
  assert.throws(
    () => ticker.tick(),
    (error) => error === broken,
  );
  ticker.register('batches', MINUTE, () => {
    throw new Error('no host');
  });
  // Two failures are wrapped with their pass names, in registration order, where the single one
  // above stayed the same object.
  assert.throws(
    () => ticker.tick(),
    (error) => {
      assert(error instanceof AggregateError);
      assert.deepEqual(
        error.errors.map((one) => one instanceof ClockPassError && [one.pass, one.message]),
        [
          ['quiet', 'quiet: no bounds'],
          ['batches', 'batches: no host'],
        ],
      );
      return true;
    },
  );
  assert.equal(ran.length, 2);
});

test('one interval drives the clock; sweeps never overlap and a stop ends them', async () => {
  const timers = handTimers();
  const ticker = new Ticker({ timers });
  const ran: string[] = [];
  ticker.register('first', MINUTE, () => void ran.push('first'));
  ticker.register('second', MINUTE, () => void ran.push('second'));
  ticker.start();
  ticker.start();
  assert.equal(timers.live(), 1);
  timers.fire();
  // The first sweep is still waiting for its turn, so this firing is dropped and adds no second
  // pair.
  timers.fire();
  assert.deepEqual(ran, [], 'waiting input is served before the first pass');
  await turns();
  assert.deepEqual(ran, ['first', 'second']);
  timers.fire();
  // One turn lets the sweep run `first` only, so the stop lands before `second`.
  await nextTurn();
  ticker.stop();
  ticker.stop();
  await turns();
  assert.deepEqual(ran, ['first', 'second', 'first'], 'nothing runs once the clock is stopped');
  assert.equal(timers.live(), 0);
  ticker.start();
  timers.fire();
  await turns();
  assert.deepEqual(ran.slice(3), ['first', 'second']);
});

test('only a run from source may shorten the period', () => {
  const named = (value: string) => ({ AMBROVEX_TICK_PERIOD_MS: value });
  assert.equal(tickPeriodFor(false, named('2000')), 2_000);
  assert.equal(tickPeriodFor(true, named('2000')), MINUTE);
  assert.equal(tickPeriodFor(false, {}), MINUTE);
  // `0` is all digits but not above zero, and `120000` is not below 60000; `1.5` and `2s` fail the
  // digits pattern.
  for (const value of ['', '0', '-2000', '1.5', '2s', '120000']) {
    assert.equal(tickPeriodFor(false, named(value)), MINUTE, value);
  }
});
