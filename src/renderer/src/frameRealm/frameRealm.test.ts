/*
 * Tests FrameController from both sides: it feeds in messages as a document would send them, then
 * checks what is posted back and what reaches the mount's callbacks. frameOf builds a controller
 * around a spec with pause and clock in the test's hands, and its say speaks as document d1 unless
 * told otherwise. A document has to say ready before the controller posts to it, so the order of
 * calls matters. The timed tests tick mocked timers, and settled lets promise callbacks run in
 * between. Two further tests check the generated scripts and the frame's permission string.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { inspect } from 'node:util';
import {
  makeFrameBridge,
  makeMapPart,
  makeRecordScript,
  makeStagePart,
} from '../../../../scripts/frameBridge.ts';
import { FRAME_BRIDGE_SCRIPT, FRAME_BRIDGE_SHA256 } from '../../../shared/plugins/frameBridge.ts';
import { MAP_PART_SCRIPT } from '../../../shared/plugins/mapPartScript.ts';
import { RECORD_SCRIPT, RECORD_SCRIPT_SHA256 } from '../../../shared/plugins/recordScript.ts';
import { STAGE_PART_SCRIPT } from '../../../shared/plugins/stagePart.ts';
import { FRAME_ALLOW } from './containment.ts';
import {
  FRAME_BIRTH_MISSES,
  FRAME_COLLECT_TIMEOUT_MS,
  FRAME_MAX_IN_FLIGHT,
  FRAME_MESSAGES_PER_PERIOD,
  FRAME_WATCHDOG_MISSES,
  FRAME_WATCHDOG_PERIOD_MS,
  FrameController,
  type FrameMountSpec,
} from './frameController.ts';
import type { WindowMessage } from './messages.ts';

/**
 * A complete, well-formed key press; tests change single fields of it to get another key or a
 * malformed press.
 */
const PRESS = {
  key: 'j',
  code: 'KeyJ',
  meta: false,
  ctrl: false,
  alt: false,
  shift: false,
  composing: false,
  repeat: false,
};

/** A controller with what it posts, and a way to say what a document says. */
function frameOf(spec: FrameMountSpec = {}, isPaused = () => false, now = () => 0) {
  // Filled in the order of posting, so tests can read the latest message from its end or compare
  // the types as a sequence.
  const posted: WindowMessage[] = [];
  const controller = new FrameController(() => spec, {
    post: (message) => posted.push(message),
    isPaused,
    now,
  });
  const say = (type: string, fields: object = {}, document = 'd1') =>
    controller.receive({ zw: 2, type, document, ...fields });
  const types = () => posted.map(({ type }) => type);
  return { controller, posted, say, types };
}

/**
 * Uses setImmediate, which the timed tests leave out of their mocks, so it still resolves while
 * the other timers stand still.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

// Builds the scripts anew and compares them with the stored copies, so a changed source fails here
// until the command in the message has been run.
test('the scripts that documents carry are made from their sources', async () => {
  assert.deepEqual(
    [
      { script: FRAME_BRIDGE_SCRIPT, digest: FRAME_BRIDGE_SHA256 },
      { script: RECORD_SCRIPT, digest: RECORD_SCRIPT_SHA256 },
    ],
    [await makeFrameBridge(), await makeRecordScript()],
    'run node scripts/frameBridge.ts',
  );
  const parts = [STAGE_PART_SCRIPT, MAP_PART_SCRIPT];
  const made = [await makeStagePart(), await makeMapPart()].map(({ script }) => script);
  assert.deepEqual(parts, made, 'run node scripts/frameBridge.ts');
  // These scripts sit inline in a document, where a closing tag or the start of an HTML comment in
  // their text could change where the script element ends.
  assert.ok(
    !/<\/|<!--/.test([FRAME_BRIDGE_SCRIPT, RECORD_SCRIPT, ...parts].join()),
    'nothing in them ends their element',
  );
});

test('a frame may do nothing but refuse the keyboard', () => {
  assert.deepEqual(
    FRAME_ALLOW.split(';').map((each) => each.trim()),
    ["focus-without-user-activation 'none'"],
  );
});

test('each document is born with how things stand, and an earlier one is no longer heard', () => {
  const keys: string[] = [];
  const { controller, posted, say, types } = frameOf({
    onKey: ({ key }) => keys.push(key),
    answers: () => [{ name: 'q', values: ['a'], changed: true }],
  });
  controller.setTheme('light', ':root {}');
  controller.setWidth('wide');
  controller.move('Escape');
  // Nothing is posted before ready. Theme and width are remembered and sent then, but the move is
  // dropped and doesn't show up among the three messages below.
  assert.deepEqual(posted, []);
  say('ready');
  assert.deepEqual(types(), ['theme', 'width', 'fill']);
  say('key', { press: PRESS });
  say('ready', {}, 'd2');
  // Said as d1 after d2 has begun, so it is ignored; otherwise j would be in keys twice.
  say('key', { press: PRESS });
  // A key that is a number makes the press malformed, and it never reaches onKey.
  say('key', { press: { ...PRESS, key: 7 } }, 'd2');
  say('key', { press: { ...PRESS, key: 'k' } }, 'd2');
  for (const other of [{ zw: 1, type: 'key', press: PRESS }, { type: 'key' }, null, 'key'])
    controller.receive(other);
  assert.deepEqual(keys, ['j', 'k']);
  // Three messages at the birth of each of the two documents, and none for the ignored input.
  assert.equal(types().length, 6);
  controller.dispose();
  controller.move('Escape');
  assert.equal(types().length, 6);
});

test('a height counts where it was read on a page, and the first whole one says that the document is drawn', () => {
  const heights: number[] = [];
  const drawn: unknown[] = [];
  const { say } = frameOf({
    onResize: (height) => heights.push(height),
    onDrawn: (...how) => drawn.push(how),
  });
  say('ready');
  const size = (height: number, width: number, more = {}) =>
    say('resize', { height, width, initialized: true, live: false, ...more });
  // A width of 0 means that the height wasn't read on a laid-out page, so neither this one nor the
  // 2442.5625 after it is reported.
  size(0, 0);
  size(2442.5625, 0, { held: true });
  // Counts as a height but not as drawn, because the document isn't initialized yet.
  size(90, 614, { initialized: false });
  size(110.546875, 614);
  size(110.546875, 614);
  assert.deepEqual(heights, [90, 110.546875, 110.546875]);
  // The same size is said twice: onResize hears both, onDrawn only the first.
  assert.deepEqual(drawn, [[110.546875, 614, false]]);
});

test('a request gets what the frame was granted, or a refusal by its code', async () => {
  const long = 'x'.repeat(5_000);
  const circle: { self?: object } = {};
  circle.self = circle;
  const { posted, say } = frameOf({
    actions: ['pick', 'fail'],
    onAction(action, value) {
      if (action === 'fail') throw new Error('No.');
      // The function in this answer must stay behind: the document gets the words alone, as the
      // second case expects.
      return value === 'ask' ? { words: 'yes', run() {} } : undefined;
    },
    data: ['app-frame://data/a.json'],
    readData: async () => '[1]',
  });
  say('ready');
  // Drops what was posted at birth, so that only responses to the cases remain of interest.
  posted.length = 0;
  // Each case pairs a request with its result or refusal code. The circular value and the bigint
  // can't be written as JSON and give bad_request. The last case has a field too many and gets
  // bad_request, not capability_not_granted, so the shape is checked before the grant.
  const cases: readonly (readonly [object, unknown])[] = [
    [{ verb: 'action', action: 'pick', value: { pick: 2 } }, undefined],
    [{ verb: 'action', action: 'pick', value: 'ask' }, { words: 'yes' }],
    [{ verb: 'action', action: 'steal' }, 'action_not_declared'],
    [{ verb: 'action', action: 'fail' }, 'bad_request'],
    [{ verb: 'action', action: 'pick', value: long }, 'value_too_large'],
    [{ verb: 'action', action: 'pick', value: circle }, 'bad_request'],
    [{ verb: 'action', action: 'pick', value: 1n }, 'bad_request'],
    [{ verb: 'data', src: 'app-frame://data/a.json' }, '[1]'],
    [{ verb: 'data', src: 'app-frame://data/b.json' }, 'capability_not_granted'],
    [{ verb: 'subscribe', sub: 1, read: 'tasks.board' }, 'read_not_declared'],
    [{ verb: 'invoke' }, 'bad_request'],
    [{ verb: 'data', src: 'x', more: 1 }, 'bad_request'],
  ];
  // The position in the list serves as the request id, which is how the answers are matched to
  // their cases below.
  for (const [id, [request]] of cases.entries()) say('request', { id, ...request });
  await settled();
  const answers = posted.flatMap((message) => (message.type === 'response' ? [message] : []));
  for (const [id, [request, expected]] of cases.entries()) {
    const answer = answers.find((each) => each.id === id);
    assert.deepEqual(
      answer?.ok ? answer.result : answer?.error.code,
      expected,
      inspect(request).slice(0, 80),
    );
  }
});

test('only so many requests wait at once', async () => {
  const { posted, say } = frameOf({ actions: ['wait'], onAction: () => new Promise(() => {}) });
  say('ready');
  // The bound is inclusive, so this sends one request more than the limit. The action never
  // finishes, so no place is freed and exactly one is refused.
  for (let id = 0; id <= FRAME_MAX_IN_FLIGHT; id += 1) say('request', { id, verb: 'action', action: 'wait' });
  await settled();
  const refused = posted.flatMap((message) =>
    message.type === 'response' && !message.ok ? [message.error.code] : [],
  );
  assert.deepEqual(refused, ['too_many_in_flight']);
});

test('a document that does not answer gives nothing in time', async (t: TestContext) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { controller, posted, say } = frameOf({ revision: { offerId: 'o', starts: [0] } });
  assert.equal(await controller.collect(), undefined, 'there is no document yet');
  say('ready');
  const answered = controller.collect();
  const asked = posted.at(-1);
  assert.ok(asked?.type === 'collect');
  // The answer has to carry the seq of the question for the waiting collect to take it.
  say('collected', { seq: asked.seq, reading: { of: 0 } });
  assert.deepEqual(await answered, { of: 0 });
  // None of the three gets an answer, so a single tick of the collect timeout must end them all.
  const silent = [controller.collect(), controller.heard(), controller.reveal('o', 0, false)];
  t.mock.timers.tick(FRAME_COLLECT_TIMEOUT_MS);
  assert.deepEqual(await Promise.all(silent), [undefined, undefined, false]);
  // The spec offers o, so older is refused at once. No tick follows, and this await would hang if
  // it waited for a timeout; the count below shows that nothing was posted for it either.
  assert.equal(await controller.reveal('older', 0, false), false);
  assert.equal(posted.filter(({ type }) => type === 'reveal').length, 1);
});

test('a document counts as stopped after some misses in a row, while the page is seen and keeps time', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval', 'setTimeout'] });
  let stopped = 0;
  let paused = false;
  let clock = 0;
  /** How long a period takes. */
  let pace = FRAME_WATCHDOG_PERIOD_MS;
  const { controller, posted, say } = frameOf(
    { onUnresponsive: () => (stopped += 1) },
    () => paused,
    () => clock,
  );
  // Runs whole periods: the clock moves by pace while the timers move by one period, so a
  // different pace looks like timers that fire late. If answers is set, the latest ping gets its
  // pong.
  const wait = async (periods: number, answers: boolean) => {
    for (let period = 0; period < periods; period += 1) {
      clock += pace;
      t.mock.timers.tick(FRAME_WATCHDOG_PERIOD_MS);
      const ping = posted.findLast((message) => message.type === 'ping');
      if (answers && ping) say('pong', { seq: ping.seq });
      await settled();
    }
  };
  controller.watch();
  say('ready');
  await wait(20, true);
  await wait(FRAME_WATCHDOG_MISSES - 1, false);
  // One answer clears the count, so the misses before and after it don't add up.
  await wait(1, true);
  await wait(FRAME_WATCHDOG_MISSES - 1, false);
  paused = true;
  await wait(20, false);
  paused = false;
  // Each period now takes twice its time by the clock, as when the page itself is held up, and
  // such periods are not held against the document.
  pace *= 2;
  await wait(100, false);
  pace /= 2;
  // Still no stop after this many misses, so those from before the pause no longer count.
  await wait(FRAME_WATCHDOG_MISSES, false);
  assert.equal(stopped, 0);
  await wait(20, false);
  // Twenty silent periods report the stop once, not again and again.
  assert.equal(stopped, 1);
  assert.equal(controller.isReady, false);

  controller.watch();
  // No ready follows this watch, so the limit for a document that is still being born applies
  // instead of the usual one.
  await wait(FRAME_BIRTH_MISSES - 1, false);
  assert.equal(stopped, 1, 'its process may only be starting');
  await wait(1, false);
  assert.equal(stopped, 2);

  controller.watch();
  say('ready');
  await wait(FRAME_WATCHDOG_MISSES - 1, false);
  // Announcing a new document drops the misses of the old one; the silent periods on both sides of
  // this line would otherwise be enough for a stop.
  controller.expectDocument();
  await wait(FRAME_WATCHDOG_MISSES, false);
  say('ready', {}, 'd2');
  const wordy = async (periods: number, messages: number) => {
    for (let period = 0; period < periods; period += 1) {
      // Even messages that aren't objects count toward the number allowed in a period.
      for (let said = 0; said < messages; said += 1) controller.receive('x');
      clock += pace;
      t.mock.timers.tick(FRAME_WATCHDOG_PERIOD_MS);
      const ping = posted.findLast((message) => message.type === 'ping');
      if (ping) say('pong', { seq: ping.seq }, 'd2');
      await settled();
    }
  };
  await wordy(2 * FRAME_WATCHDOG_MISSES, FRAME_MESSAGES_PER_PERIOD - 1);
  // A period with too many messages counts as a miss although a pong is said at its end. One fewer
  // than the limit changes nothing, and the single period further down completes the row.
  await wordy(FRAME_WATCHDOG_MISSES - 1, 2 * FRAME_MESSAGES_PER_PERIOD);
  assert.equal(stopped, 2, 'a document answers for itself alone');
  await wordy(1, 2 * FRAME_MESSAGES_PER_PERIOD);
  assert.equal(stopped, 3);
});

test('a document begins with the marks of the notes on it, and learns nothing of their words', () => {
  const { controller, posted, say } = frameOf({ onPointed: () => {} });
  const note = { start: 4, kind: 'paragraph', excerpt: 'Words' };
  // Called before ready, so nothing is posted yet. The marks are kept for the document's birth,
  // but the two flags at the end are not: focus and clear arrive as false.
  controller.annotate(true, [note], note, true, true);
  say('ready');
  assert.deepEqual(posted.at(-1), {
    zw: 2,
    type: 'annotation',
    document: 'd1',
    mode: true,
    queued: [note],
    current: note,
    focus: false,
    clear: false,
  });
  controller.annotate(true, []);
  assert.partialDeepStrictEqual(posted.at(-1), { queued: [], focus: false });
  // Without onPointed in its spec, a frame is sent no annotations at all.
  const deaf = frameOf();
  deaf.say('ready');
  deaf.controller.annotate(true, [note]);
  assert.ok(!deaf.types().includes('annotation'));
});
