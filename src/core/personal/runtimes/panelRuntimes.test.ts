/*
 * Drives PanelRuntimes with a process and a clock that live in memory, so that silences of seconds
 * or hours take no real time. A World catches what the runtime posts, stores, kills and reports,
 * and plays the process's side through `say` and `exit`. Words said before the runtime listens are
 * lost, so a test starts a server, lets pending promises settle and only then speaks. Stops are
 * kept by a real PanelStops over an in-memory database, which the tests question afterwards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PanelStop } from '../../../shared/panels/snapshot.ts';
import type { HostChildProcess } from '../../host.ts';
import { openInMemoryDatabase } from '../../storage/database.ts';
import { PanelRuntimes } from './panelRuntimes.ts';
import { PanelStoppedError } from './panelStoppedError.ts';
import { PanelStops } from './panelStops.ts';

const SETTINGS = { beatMs: 1_000, silenceMs: 10_000, startMs: 30_000, killWaitMs: 5_000 };
const IDENTITY = { id: 'clock', version: 'v1' };
const HOURLY = { id: 'fetch', everyMs: 3_600_000, declaredMs: 3_600_000 };

/** A panel's process that says what the test tells it to, on a clock that only the test moves. */
class World {
  readonly stops = new PanelStops(openInMemoryDatabase());
  readonly told: PanelStop[] = [];
  readonly ran: unknown[] = [];
  readonly kept: unknown[] = [];
  readonly said: unknown[] = [];
  /**
   * Holds 'kill' for each kill through the child and the bare number for each kill by pid, in the
   * order they came.
   */
  readonly killed: (string | number)[] = [];
  spawned = 0;
  exit = () => {};
  say: (message: unknown) => void = () => {};
  #now = 0;
  readonly #timers = new Set<{ at: number; readonly ms: number; readonly run: () => void }>();
  /**
   * Fields are set in the order they are written, so `stops` has to stand above this one, which
   * reads it at once. The callbacks read theirs later.
   */
  readonly runtimes = new PanelRuntimes({
    ...SETTINGS,
    stops: this.stops,
    spawnerFor: () => ({ spawn: () => this.#spawn() }),
    killPid: (pid) => this.killed.push(pid),
    onStop: (_runtime, stop) => this.told.push(stop),
    clock: {
      now: () => 1_700_000_000_000 + this.#now,
      elapsed: () => this.#now,
      every: (ms, run) => {
        const timer = { at: this.#now + ms, ms, run };
        this.#timers.add(timer);
        return () => this.#timers.delete(timer);
      },
    },
  });

  start() {
    return this.runtimes.start(IDENTITY, '/panels/server.mjs', {
      store: { get: () => undefined, set: (key, value) => this.kept.push([key, value]), delete: () => {} },
      log: () => {},
      ran: (...run) => this.ran.push(run),
    });
  }

  async loaded() {
    const starting = this.start();
    // The runtime is made only after `start` has awaited its spawner. Without this wait `say`
    // would still be the empty function and the message would vanish.
    await settled();
    this.say({ type: 'loaded', actions: ['read'], background: [HOURLY] });
    return starting;
  }

  /** Lets time pass, with every timer that comes due on the way. */
  pass(ms: number, beats = false): void {
    // Goes in steps of one beat, each beat said before the timers of that moment run, so a check
    // never sees a silence that a beat at the same instant ends.
    for (const end = this.#now + ms; this.#now < end; ) {
      this.#now += SETTINGS.beatMs;
      if (beats) this.say({ type: 'beat' });
      this.#runDue();
    }
  }

  /** The computer sleeps: no timer fires, and what was due fires once. */
  sleep(ms: number): void {
    this.#now += ms;
    this.#runDue();
  }

  #runDue(): void {
    // Runs over a copy, as a timer may add or cancel others; the `has` check skips one that was
    // cancelled earlier in the same round.
    for (const timer of [...this.#timers]) {
      if (timer.at > this.#now || !this.#timers.has(timer)) continue;
      // Counted from now and not from when it was due, so an hour's sleep makes a timer fire once
      // instead of catching up.
      timer.at = this.#now + timer.ms;
      timer.run();
    }
  }

  #spawn(): HostChildProcess {
    this.spawned += 1;
    return {
      pid: 4_711,
      postMessage: (message) => this.said.push(message),
      onMessage: (listener) => {
        this.say = listener;
      },
      onExit: (listener) => {
        // Listeners are chained because the runtime and endSurely both wait for the same exit;
        // replacing the first would lose one of them.
        const before = this.exit;
        this.exit = () => {
          before();
          listener(undefined);
        };
      },
      // Notes the kill without ending anything: the process is gone only when a test calls `exit`.
      kill: () => this.killed.push('kill'),
    };
  }
}

const settled = () => new Promise((resolve) => setImmediate(resolve));
/**
 * Leaves out the random id and the time, so that the rest of a stop can be compared whole.
 */
const stopOf = ({ incidentId: _id, at: _at, ...stop }: PanelStop) => stop;

test('a server that falls silent is stopped, its waiting call refused and its end noted', async () => {
  const world = new World();
  const runtime = await world.loaded();
  const call = assert.rejects(runtime.invoke('read'), /stopped responding/);
  // 9,000 ms of silence are still allowed; the next second makes 10,000 and stops it.
  world.pass(SETTINGS.silenceMs - SETTINGS.beatMs);
  assert.equal(world.told.length, 0);
  world.pass(SETTINGS.beatMs);
  await call;
  const stop = { reason: 'unresponsive', silentMs: SETTINGS.silenceMs, version: 'v1' } as const;
  assert.deepEqual(world.told.map(stopOf), [{ ...stop, termination: 'pending' }]);
  await assert.rejects(runtime.invoke('read'), /Retry/);
  // The end is seen before the first wait of 5,000 ms is over, so no kill by number follows.
  world.exit();
  assert.deepEqual(world.killed, ['kill']);
  const held = world.stops.holding(IDENTITY);
  assert.deepEqual(held && stopOf(held), { ...stop, termination: 'confirmed' });
});

test('a process that never says anything is stopped late, and its version is not started again before a retry', async () => {
  const world = new World();
  const starting = assert.rejects(world.start(), PanelStoppedError);
  await settled();
  world.pass(SETTINGS.startMs - SETTINGS.beatMs);
  assert.deepEqual([world.told.length, world.runtimes.running], [0, 1]);
  world.pass(SETTINGS.beatMs);
  await starting;
  assert.deepEqual([world.told[0]?.silentMs, world.runtimes.running], [SETTINGS.startMs, 0]);
  // Refused by the stop that is held, before any spawner is asked, so `spawned` stays at 1.
  await assert.rejects(world.start(), PanelStoppedError);
  assert.equal(world.spawned, 1);
  assert.equal(world.stops.holding({ ...IDENTITY, version: 'mended' }), null);
  assert.deepEqual([world.stops.release('clock'), world.stops.release('clock')], [true, false]);
  await world.loaded();
  assert.equal(world.spawned, 2);
});

test('a slow start, a long call and a computer that slept are no silence', async () => {
  const world = new World();
  const starting = world.start();
  await settled();
  world.pass(SETTINGS.startMs - SETTINGS.beatMs);
  world.say({ type: 'beat' });
  world.say({ type: 'loaded', actions: ['read'], background: [] });
  const call = (await starting).invoke('read');
  // The call stays open for a minute of beats, then the clock jumps by an hour and 9,000 ms more
  // pass without a word. Only those last seconds may count as silence.
  world.pass(60_000, true);
  world.sleep(3_600_000);
  world.pass(SETTINGS.silenceMs - SETTINGS.beatMs);
  world.say({ type: 'beat' });
  world.say({ type: 'result', call: 1, ok: true, value: [1] });
  assert.deepEqual(await call, [1]);
  assert.equal(world.told.length, 0);
  // After the sleep the watch still works: a full silence stops the server as before.
  world.pass(SETTINGS.silenceMs);
  assert.equal(world.told.length, 1);
});

test('a module that never finishes loading is stopped, though its event loop is free', async () => {
  const world = new World();
  const starting = assert.rejects(world.start(), PanelStoppedError);
  await settled();
  world.say({ type: 'beat' });
  // Beats arrive all the while, so what stops it at 30,000 ms is the missing 'loaded' alone.
  world.pass(SETTINGS.startMs, true);
  await starting;
});

test('a process that outlives its kill is killed by its number, and noted as one whose end nobody saw', async () => {
  const world = new World();
  await world.loaded();
  world.pass(SETTINGS.silenceMs);
  const termination = () => world.stops.holding(IDENTITY)?.termination;
  assert.deepEqual([termination(), world.killed], ['pending', ['kill']]);
  // The first wait ends in a kill by number, the second in 'unconfirmed', which also cancels the
  // timer; the minute after that brings no third kill.
  world.pass(SETTINGS.killWaitMs);
  assert.deepEqual([termination(), world.killed], ['pending', ['kill', 4_711]]);
  world.pass(SETTINGS.killWaitMs);
  assert.equal(termination(), 'unconfirmed');
  world.pass(60_000);
  assert.equal(world.killed.length, 2);
  // The exit listener outlives the waiting, so an end that comes late still corrects the record.
  world.exit();
  assert.equal(termination(), 'confirmed');
});

test('runs of declared jobs are told with their period, and a replaced server writes nothing more', async () => {
  const world = new World();
  const runtime = await world.loaded();
  const message = 'Error: 429 Too Many Requests';
  world.say({ type: 'ran', task: 'fetch', ok: false, message });
  world.say({ type: 'ran', task: 'fetch', ok: true });
  // No job of this name was declared, so there is no period to tell and the run is dropped.
  world.say({ type: 'ran', task: 'unknown', ok: true });
  assert.deepEqual(world.ran, [
    ['fetch', HOURLY.everyMs, message],
    ['fetch', HOURLY.everyMs, null],
  ]);

  const set = (ask: number) => ({ type: 'ask', ask, op: 'store.set', input: ['count', ask] });
  world.say(set(1));
  await settled();
  await settled();
  assert.deepEqual(world.said.at(-1), { type: 'answer', ask: 1, ok: true, value: null });
  const before = world.said.length;
  // This request is still waiting for its turn when the runtime is disposed of, and is dropped
  // after the wait; the next one is dropped as it is heard. Neither is stored or answered.
  world.say(set(2));
  runtime.dispose();
  world.say(set(3));
  await settled();
  await settled();
  assert.deepEqual([world.kept, world.said.length], [[['count', 1]], before]);
  assert.deepEqual([world.stops.holding(IDENTITY), world.runtimes.running], [null, 0]);
});
