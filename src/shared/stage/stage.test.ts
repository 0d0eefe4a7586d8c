/*
 * Runs the stage's clocks, its state machine and its figure through simulated time, with seeded or
 * scripted draws, so that a failure comes back the same on the next run. Tests of the machine set
 * inputs, clips or emotes at a moment and read the snapshot that update returns. Where the body is
 * tested too, that snapshot is handed on to FigureSim, which answers with the points and the pose.
 * The remaining tests check single curves, shapes and colors at their limits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AUTOMATIC_EMOTE_WORDS, STEERWRIGHT_EMOTES } from '../words/emotes.ts';
import { Blinker } from './blinker.ts';
import { CinchClock, cinchFrame, cinchMotes } from './cinch.ts';
import { CLIP_MS } from './clipPose.ts';
import { CLIP_BLEND_MS, type Clip, FIDGET_DURATION_MS, type Fidget } from './clips.ts';
import { heated } from './colors.ts';
import { CRYSTAL, crystalEdges, projectCrystal } from './crystal.ts';
import { FigureSim } from './figureSim.ts';
import { noticeFrame } from './noticeFrame.ts';
import { parkMiller } from './parkMiller.ts';
import { SENDOFF_LEAD_MS, SENDOFF_MS, sendoffFrame } from './sendoffFrame.ts';
import { Spring } from './spring.ts';
import { STAGE_CLOCK, StageClock } from './stageClock.ts';
import { SteerwrightMachine } from './steerwrightMachine.ts';
import { VERTEX_COUNT } from './tesseract.ts';

const FRAME_MS = 1000 / 60;
const FIDGETS = Object.keys(FIDGET_DURATION_MS).filter((name): name is Fidget => name in FIDGET_DURATION_MS);
const REST = { listening: false, busy: false };
const WORK = { listening: false, busy: true };

/**
 * Each test gets its own machine, which starts at 0. An empty list of fidgets keeps it from
 * choosing pieces by itself, so that a test sees nothing but what it asked for.
 */
function machineOf({ fidgets = FIDGETS, seed = 3 }: { fidgets?: readonly Fidget[]; seed?: number } = {}) {
  return new SteerwrightMachine(0, { random: parkMiller(seed), fidgets: () => fidgets });
}

test('the stage goes on with the real time, by no more than a step after a long pause, and slowly while it is pointed at', () => {
  const clock = new StageClock();
  clock.advance(1000);
  assert.equal(clock.advance(1016), 16);
  assert.equal(clock.advance(1016), 16, 'several canvases advance it in one frame');
  // An hour passes between two calls, as when a page was hidden, and the stage moves on by its
  // longest step instead of catching up.
  assert.equal(clock.advance(3_600_000), 16 + STAGE_CLOCK.longestStepMs);
  assert.equal(clock.advance(5), clock.now, 'a clock that was set back moves nothing');

  clock.pointer = 'on';
  // The clock was last told 5, so the frames go on from there; starting elsewhere would add a jump
  // to the first one.
  let real = 5;
  let before = clock.rate;
  for (let frame = 0; frame < 120; frame++) {
    real += FRAME_MS;
    clock.advance(real);
    assert.ok(before - clock.rate < 0.1, 'its pace eases');
    before = clock.rate;
  }
  assert.ok(Math.abs(clock.rate - STAGE_CLOCK.restedRate) < 0.01);
});

test('every clip takes over in some time, and ends in the one that its state rests in', () => {
  for (const [clip, ms] of Object.entries(CLIP_BLEND_MS)) assert.ok(ms > 0, clip);
  for (const clip of Object.keys(CLIP_MS).filter((name): name is Clip => name in CLIP_MS)) {
    const machine = machineOf({ fidgets: [] });
    machine.play(clip, 0);
    // A clip without an end has an infinite length, and waiting for that would keep the loop below
    // running forever. It counts as 0 and gets just the 2000 ms.
    const length = Number.isFinite(CLIP_MS[clip]) ? CLIP_MS[clip] : 0;
    for (let now = 0; now < length + 2000; now += FRAME_MS) machine.update(now);
    assert.ok(['drift', 'tangle'].includes(machine.update(length + 2000).clip), clip);
  }
});

test('work shows at once, and shortening the conversation changes neither state nor clip', () => {
  const machine = machineOf();
  machine.setInputs({ ...REST, folding: true }, 0);
  assert.partialDeepStrictEqual(machine.update(0), { state: 'idle', folding: true });
  machine.setInputs(WORK, 3000);
  // This update lets the work begin before folding is switched on, so the check at 3100 shows that
  // the later input didn't start the clip again.
  machine.update(3000);
  machine.setInputs({ ...WORK, folding: true }, 3050);
  assert.partialDeepStrictEqual(machine.update(3100), { state: 'working', clip: 'engage', folding: true });
  machine.setInputs(REST, 6000);
  assert.partialDeepStrictEqual(machine.update(6001), { state: 'idle', clip: 'settle', folding: false });
  machine.setInputs({ ...REST, listening: true }, 7000);
  assert.partialDeepStrictEqual(machine.update(7001), { state: 'listening', clip: 'attend' });
});

test('answers are played one after the other, and end the piece that they would be lost in', () => {
  const machine = machineOf();
  machine.play('supernova', 0);
  machine.playEmote('nod');
  machine.playEmote('salute');
  const played: string[] = [];
  for (let now = 0; now < 6000; now += FRAME_MS) {
    const { emote, clip } = machine.update(now);
    assert.notEqual(clip, 'supernova');
    // An emote lasts many frames, so it is noted when it differs from the last one noted. Two
    // equal ones in a row would count once.
    if (emote && played.at(-1) !== emote.emote) played.push(emote.emote);
  }
  assert.deepEqual(played, ['nod', 'salute']);
  assert.equal(machine.update(6000).emote, undefined);
});

test('left alone it plays every piece now and then, and none while it works or nobody sees it', () => {
  const countPieces = (inputs: typeof REST, fidgets: readonly Fidget[]) => {
    const machine = machineOf({ fidgets });
    machine.setInputs(inputs, 0);
    const played = new Set<Clip>();
    // Twenty hours in steps of 400 ms, 180,000 updates, give even a rarely chosen piece time to
    // turn up.
    for (let now = 0; now < 20 * 60 * 60_000; now += 400) played.add(machine.update(now).clip);
    return FIDGETS.filter((fidget) => played.has(fidget)).length;
  };
  assert.equal(countPieces(REST, FIDGETS), FIDGETS.length);
  assert.equal(countPieces(REST, []), 0);
  assert.equal(countPieces(WORK, FIDGETS), 0);
});

test('whatever it is told and in whichever order, its body never jumps', () => {
  const random = parkMiller(41);
  const machine = machineOf({ seed: 9 });
  const body = new FigureSim(random);
  const emotes = [
    ...STEERWRIGHT_EMOTES,
    ...(['nod', 'tuck', 'tick'] satisfies (keyof typeof AUTOMATIC_EMOTE_WORDS)[]),
  ];
  const clips = Object.keys(CLIP_BLEND_MS).filter((name): name is Clip => name in CLIP_BLEND_MS);
  const pick = <Item>(items: readonly Item[]): Item | undefined => items[Math.floor(random() * items.length)];
  let before = body.advance(machine.update(0), 0);
  // Fifteen minutes at 60 frames a second are 54,000 frames. A chance below 0.004 then changes the
  // inputs about 216 times, and each band of 0.002 below it comes up about 108 times, often while
  // an earlier change is still blending.
  for (let now = 0; now < 15 * 60_000; now += FRAME_MS) {
    const chance = random();
    const inputs = { listening: random() < 0.2, busy: random() < 0.5, folding: random() < 0.3 };
    if (chance < 0.004) machine.setInputs(inputs, now);
    else if (chance < 0.006) machine.playEmote(pick(emotes) ?? 'nod');
    else if (chance < 0.008)
      machine.takeCue({ kind: 'sendoff', dx: random() * 2 - 1, dy: random() * 2 - 1 }, now);
    else if (chance < 0.009) machine.takeCue({ kind: 'receive' }, now);
    else if (chance < 0.011) machine.play(pick(clips) ?? 'drift', now);
    // The machine counts in milliseconds, the body in seconds.
    const frame = body.advance(machine.update(now), FRAME_MS / 1000);
    for (const [index, point] of frame.points.entries()) {
      const from = before.points[index] ?? point;
      const moved = Math.hypot(point.x - from.x, point.y - from.y, point.z - from.z);
      // The limit holds for one frame, so a fast move passes when it is spread out, and a clip
      // that starts from a wrong place does not.
      assert.ok(moved < 0.4, `point ${index} moved by ${moved} at ${now} in ${frame.snapshot.clip}`);
      assert.ok(Math.hypot(point.x, point.y, point.z) < 1.6);
    }
    for (const part of ['x', 'y', 'size', 'stretch', 'lean', 'gather'] as const) {
      assert.ok(Math.abs(frame.pose[part] - before.pose[part]) < 0.25, `${part} in ${frame.snapshot.clip}`);
    }
    assert.ok(frame.lids >= 0 && frame.lids <= 1);
    before = frame;
  }
});

test('a still shows the state alone, the same at any time', () => {
  const machine = machineOf();
  const body = new FigureSim(parkMiller(1));
  machine.setInputs(WORK, 0);
  machine.playEmote('cheer');
  const still = (now: number) => {
    const { snapshot, ...rest } = body.settle(machine.update(now));
    // Of the snapshot just these fields are compared, while all the rest of the settled frame has
    // to match in full.
    return {
      ...rest,
      shown: [snapshot.state, snapshot.clip, snapshot.clipMs, snapshot.emote, snapshot.before],
    };
  };
  // At 500 ms the work and the cheer have just been asked for, and at 90 s both are long under way
  // or over. Equal stills mean that settle leaves no trace of either.
  assert.deepEqual(still(500), still(90_000));
});

test('a shortening plays whole, also one that was over before it was seen', () => {
  const cinch = new CinchClock(4);
  cinch.update(0, false, 4);
  assert.equal(cinch.frame(0), null, 'what was heard before plays nothing');

  // The count rises from 4 to 5 without folding having been seen, so the whole piece starts now,
  // with its end already at 0.
  cinch.update(1000, false, 5);
  assert.equal(cinch.endedAt, 0);
  assert.equal(cinch.frame(1100)?.phase, 'draw');
  assert.ok(cinch.frame(2200)?.phase === 'close');
  assert.equal(cinch.frame(60_000), null);

  cinch.update(70_000, true, 5);
  cinch.update(72_000, true, 5);
  assert.equal(cinch.frame(72_000)?.phase, 'hold');
  // The end is kept relative to the start: 74,300 - 70,000 = 4300. The count stays at 5 here, so
  // it is the folding flag going off that closes it.
  cinch.update(74_300, false, 5);
  assert.equal(cinch.endedAt, 4300);
  assert.equal(cinch.frame(74_400)?.phase, 'close');
  for (let ms = 0; ms < 9000; ms += 7) {
    const frame = cinchFrame(ms, 6000);
    const { motes, arrival } = frame ? cinchMotes(frame) : { motes: [], arrival: 0 };
    assert.ok(arrival >= 0 && arrival <= 1 && motes.every(({ u }) => u > 0 && u < 1));
  }
});

test('nothing is seen of news or a send-off outside their time', () => {
  // NaN fails every comparison, so a check that merely turns away times that are too early or too
  // late would let it through. The strict comparison also tells -0 from 0.
  for (const ms of [-10, Number.POSITIVE_INFINITY, Number.NaN]) {
    assert.deepEqual(noticeFrame(ms), { strength: 0, spread: 0 });
    assert.deepEqual(sendoffFrame(ms), { look: 0, glow: 0, exhale: 0 });
  }
  assert.ok(noticeFrame(200).strength > 0.5);
  // The end itself is already outside: at exactly SENDOFF_MS nothing is left.
  assert.deepEqual(sendoffFrame(SENDOFF_MS), { look: 0, glow: 0, exhale: 0 });
  const { look, glow } = sendoffFrame(SENDOFF_LEAD_MS);
  assert.ok(look > 0.95 && glow > 0.9);
});

test('a spring takes a normal frame in one step, and a dropped one without running away', () => {
  const spring = new Spring(0);
  const [w, h] = [2 * Math.PI * 3, FRAME_MS / 1000];
  // One frame is 0.31 of the spring's pace, below the share of 0.5, so a single step is taken.
  // From rest, v becomes w * w * h and x becomes v * h, about 0.099.
  assert.equal(spring.step(1, h), w * w * h * h);
  // At 30 hertz a frame of 0.05 s is 9.4 of the pace and gets cut into 19 steps. Taken whole, the
  // first one would throw x to about 89.
  const fast = new Spring(0, 30);
  for (let frame = 0; frame < 100; frame++) assert.ok(Math.abs(fast.step(1, 0.05)) < 2);
  assert.ok(Math.abs(fast.x - 1) < 0.01);
});

test('it blinks now and then, sometimes twice, and not while it listens', () => {
  const draws = [0.5, 0.1, 0.9, 0.5];
  const blinker = new Blinker(() => draws.shift() ?? 0.5);
  const arches: string[] = [];
  let before = 0;
  for (let now = 0; now < 3.6; now += 0.01) {
    const closed = blinker.update(0.01, false);
    // A blink counts when the lids leave 0, so the second of a pair shows up only if the eye has
    // opened fully in between. Rounding hides the drift that adding 0.01 leaves in the time.
    if (closed > 0 && before === 0) arches.push(now.toFixed(1));
    before = closed;
  }
  assert.deepEqual(arches, ['3.0', '3.2']);

  const held = new Blinker(() => 0);
  for (let now = 0; now < 60; now += 0.05) assert.equal(held.update(0.05, true), 0);
});

test('the crystal holds every point once, and all but the two that vanish are joined', () => {
  const places = [...CRYSTAL.equator, ...CRYSTAL.inner, ...CRYSTAL.apexes, ...CRYSTAL.sinks];
  // Sorting all four groups and comparing them with the plain row of indices finds a missing point
  // as well as one held twice. The sort needs its comparator, since by default 10 would come
  // before 2.
  assert.deepEqual(
    places.toSorted((a, b) => a - b),
    Array.from({ length: VERTEX_COUNT }, (_, index) => index),
  );
  const joined = new Set(crystalEdges(CRYSTAL).flat());
  assert.deepEqual(
    CRYSTAL.sinks.filter((sink) => joined.has(sink)),
    [],
  );
  // No sink is joined, so this count can be reached only if every other point has an edge.
  assert.equal(joined.size, VERTEX_COUNT - CRYSTAL.sinks.length);
  for (const { x, y, z } of projectCrystal(CRYSTAL, 12)) assert.ok(Math.hypot(x, y, z) < 1.2);
});

test('ice turns to ember without turning grey', () => {
  const colors = {
    accent: [127, 220, 255],
    dim: [46, 106, 140],
    hot: [255, 162, 87],
    wireBoost: 1,
    haloBoost: 1,
    isLight: false,
  } as const;
  assert.deepEqual(heated(colors.accent, colors, 0), colors.accent);
  assert.deepEqual(heated(colors.accent, colors, 1), colors.hot);
  // A plain average of the two colors would be 191, 191, 171, which is close to grey. Its smallest
  // part stays below 190, so the blend has to take a brighter way round.
  assert.ok(Math.min(...heated(colors.accent, colors, 0.5)) > 190);
});
