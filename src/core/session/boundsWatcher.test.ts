import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HandFactory } from '../../../test/standins/handSession.ts';
import { NO_SHELL } from '../../../test/standins/noShell.ts';
import { STEERWRIGHT_OWNER } from '../../shared/records/event.ts';
import { TICK_PERIOD_MS, Ticker } from '../clock/ticker.ts';
import { BoundsWatcher } from './boundsWatcher.ts';
import type { SeatSpec, SessionBackend } from './contract.ts';

/**
 * Spelled out instead of built with the functions of `boundWords.ts`, so a changed wording fails
 * here. They match the bounds in `seat`: 300,000 ms is 300 seconds, 1,200,000 ms is 20 minutes.
 */
const REQUEST_CUT = 'Request timed out after 300 seconds';
const TURN_CUT = 'Turn timed out after 20 minutes';

function seat(backend: SessionBackend = 'pi'): SeatSpec {
  return {
    role: 'seat',
    owner: STEERWRIGHT_OWNER,
    binding: backend === 'pi' ? { backend, runtime: undefined } : { backend, accountId: 'a1' },
    instructions: { base: '' },
    cwd: '/',
    sessionsDir: '/',
    tools: [],
    bounds: { watched: { requestTimeoutMs: 300_000, turnTimeoutMs: 1_200_000 } },
  };
}

function home() {
  let now = 0;
  const registered: string[] = [];
  const ticker = new Ticker({ now: () => now });
  const clock = {
    now: () => now,
    register: (...pass: Parameters<Ticker['register']>) => {
      registered.push(pass[0]);
      const unregister = ticker.register(...pass);
      return () => {
        registered.splice(registered.indexOf(pass[0]), 1);
        unregister();
      };
    },
  };
  const minutes = (count: number) => {
    for (let passed = 0; passed < count; passed += 1) {
      // Time moves before the tick, so the pass already sees the new time. The counts in the tests
      // take one tick as a minute: five reach the request bound, twenty the turn bound.
      now += TICK_PERIOD_MS;
      ticker.tick();
    }
  };
  return { watcher: new BoundsWatcher(clock), minutes, registered };
}

async function watchedSeat() {
  const { watcher, minutes } = home();
  const backend = new HandFactory();
  const session = await watcher.factory(backend).open(seat());
  const [hand] = backend.sessions;
  assert(hand);
  // The call id defaults to the tool's name, so a start and an end pair up by name, and calls of
  // two tools stay apart.
  const call = (type: 'tool_start' | 'tool_end', toolName: string, callId = toolName) =>
    hand.emit(
      type === 'tool_start'
        ? { type, taskId: STEERWRIGHT_OWNER, callId, toolName }
        : { type, taskId: STEERWRIGHT_OWNER, callId, toolName, isError: false },
    );
  return { session, hand, minutes, call };
}

test('a request that never answers is cut once, at the tick where its bound is reached', async () => {
  const { session, hand, minutes } = await watchedSeat();
  // Longer than both bounds, yet it counts for nothing: the clocks are set when the prompt begins.
  minutes(40);
  const prompt = session.prompt('look at quota');
  minutes(4);
  assert.deepEqual(hand.aborts, []);
  minutes(1);
  assert.deepEqual(hand.aborts, [REQUEST_CUT]);
  minutes(30);
  assert.equal(hand.aborts.length, 1, 'a cut turn that does not close is not cut again');
  // The prompt is still pending, so closing the turn sets both clocks afresh instead of ending the
  // watch.
  hand.emit({ type: 'turn_closed' });
  minutes(4);
  assert.equal(hand.aborts.length, 1, 'the next turn of the same prompt has clocks of its own');
  minutes(1);
  assert.equal(hand.aborts.length, 2);
  await hand.settle();
  await prompt;
  minutes(40);
  assert.equal(hand.aborts.length, 2);
  void session.prompt('again');
  minutes(5);
  assert.equal(hand.aborts.length, 3);
});

test("a call of the role's own holds the request's clock, the runtime's housekeeping does not", async () => {
  const housekeeping = await watchedSeat();
  void housekeeping.session.prompt('');
  housekeeping.call('tool_start', 'compact_context');
  housekeeping.minutes(5);
  assert.deepEqual(housekeeping.hand.aborts, [REQUEST_CUT]);

  const { session, hand, minutes, call } = await watchedSeat();
  void session.prompt('');
  call('tool_start', 'tasks');
  // The request bound passed at the fifth tick, but the open call holds it back; only the turn's
  // clock runs on, to its twentieth.
  minutes(19);
  assert.deepEqual(hand.aborts, []);
  minutes(1);
  assert.deepEqual(hand.aborts, [TURN_CUT]);
  hand.emit({ type: 'turn_closed' });
  minutes(5);
  assert.deepEqual(hand.aborts, [TURN_CUT, REQUEST_CUT], 'calls of the cut turn, never ended, hold nothing');
});

test('many short requests are never cut: each starts the clock afresh, and so does the last call to end', async () => {
  const { session, hand, minutes, call } = await watchedSeat();
  void session.prompt('');
  minutes(3);
  call('tool_start', 'tasks');
  call('tool_start', 'crew_status');
  // Eight ticks since the prompt, and `crew_status` stays open after `tasks` ends. Its own end at
  // tick 11 restarts the request's clock, `request_started` does so at 15, and the test stops at
  // 19, one short of the turn bound.
  minutes(5);
  call('tool_end', 'tasks');
  minutes(3);
  call('tool_end', 'crew_status');
  minutes(4);
  hand.emit({ type: 'request_started' });
  minutes(4);
  assert.deepEqual(hand.aborts, []);
});

test('one registration serves the sessions of every backend, while one is open', async () => {
  const { watcher, registered } = home();
  const backends = [new HandFactory('pi'), new HandFactory('claude')];
  const sessions = await Promise.all(
    backends.map((backend) => watcher.factory(backend).open(seat(backend.backend))),
  );
  // Without bounds the factory hands back the backend's session unwatched.
  const { bounds: _, ...crewmate } = { ...seat(), role: 'crewmate' as const, commands: NO_SHELL };
  await watcher.factory(new HandFactory()).open(crewmate);
  assert.deepEqual(registered, ['session-bounds']);
  // Disposing alone doesn't end the watch; a session leaves once its `closed()` settles, so the
  // pass stays until the second release.
  for (const session of sessions) session.dispose();
  await backends[0]?.sessions[0]?.release();
  assert.deepEqual(registered, ['session-bounds']);
  await backends[1]?.sessions[0]?.release();
  assert.deepEqual(registered, []);
  await watcher.factory(new HandFactory()).open(seat());
  assert.deepEqual(registered, ['session-bounds']);
});
