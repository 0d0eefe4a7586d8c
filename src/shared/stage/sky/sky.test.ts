/*
 * Checks the sky pieces by calling them with chosen times, so no real clock takes part. Small
 * builders make tasks, crewmates and frames with plain defaults, and a test changes what it needs.
 * Pure functions are compared value by value, while the rush, the meteors and the whole sky are
 * fed a run of moments, because their answer depends on what they were told before. Several tests
 * cut a piece short and look again WARP_RELEASE_MS later, when its effect has to be gone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FIDGET_DURATION_MS } from '../clips.ts';
import type { CrewTask } from '../crewTask.ts';
import type { CrewmateFrame, OrbitFrame } from '../orbitFrame.ts';
import { BIG_DIPPER, ORION, placeConstellationVertices, starPoint } from './constellations.ts';
import { CREW_RUSH, CrewRush, rushFactor, streakArc } from './crewRush.ts';
import { FIXED_STARS, fixedStarPlace, pinnedCrewOf, twinkleOf } from './fixedStars.ts';
import { CrewMeteors, flightsOf, lightCrewmate, meteorCrewLights, STORM_RANK } from './meteors.ts';
import { WARP_RELEASE_MS } from './release.ts';
import { StageSky } from './stageSky.ts';
import { WARP_STARS } from './starField.ts';
import { TRAIL_POINTS, TRAVEL_STEPS, trailOf, travelAt, WARP_TRAVEL } from './warp.ts';

const task = (id: string, more: Partial<CrewTask> = {}): CrewTask => ({
  id,
  key: id,
  blockedBy: [],
  parentId: null,
  kind: 'work',
  status: 'active',
  activity: 'running',
  priority: 1,
  createdAt: 0,
  pinnedAt: null,
  ...more,
});

/**
 * Neither a group nor a star is set, so the sky takes it for one of the home's crew and may move
 * it. The flash of 0.1 is the mark to compare with: still 0.1 means that no light reached it.
 */
const crewmate = (id: string, x: number, y: number): CrewmateFrame => ({
  ...{ id, x, y, phase: 'orbiting', unfold: 1, spark: 0, alpha: 1, work: 1, wait: 0 },
  ...{ size: 20, status: 'working', flash: 0.1 },
});
const frameOf = (crew: readonly CrewmateFrame[]): OrbitFrame => ({
  ...{ crew, count: crew.length, working: crew.length, idle: 0, packets: [], links: [], programs: [] },
  ...{ orbits: [], planeBlend: 1, travel: 1 },
});
/**
 * A function and not a constant, because touchCrew may write into the crewmates it is given, so
 * each call has to build new ones. The index serves as the angle in radians, on an ellipse of 200
 * by 120.
 */
const ring = () =>
  frameOf(Array.from({ length: 24 }, (_, i) => crewmate(`${i}`, 200 * Math.cos(i), 120 * Math.sin(i))));

test('pinned tasks stand as stars in the order of their pins, each followed by its parts', () => {
  const tasks = [
    task('later', { pinnedAt: 20 }),
    task('plan', { pinnedAt: 10, status: 'open', activity: null }),
    task('second', { parentId: 'plan', priority: 2 }),
    task('closed', { parentId: 'plan', status: 'done' }),
    task('first', { parentId: 'plan', priority: 1 }),
    task('asked', { pinnedAt: 5, kind: 'question' }),
    task('unpinned'),
  ];
  // The question has the earliest pin and still gets no star, nor does the open plan itself. The
  // plan's pin at 10 nevertheless puts its parts before the task pinned at 20, sorted by priority
  // and not by their place in the list.
  assert.deepEqual(pinnedCrewOf(tasks, new Set()), ['first', 'second', 'later']);
  assert.deepEqual(pinnedCrewOf(tasks, new Set(['first'])), ['second', 'later']);
  const places = Array.from({ length: 40 }, (_, index) => fixedStarPlace(index, 250));
  for (const [index, { x, y }] of places.entries()) {
    // Dividing y by 0.59 turns the flattened ring back into a circle: straight above the middle, a
    // star has to stand beyond 0.59 * 280 = 165.2.
    assert.ok(Math.hypot(x, y / 0.59) > 280, 'beyond the orbits');
    // The star is taken out of a copy first, or its distance of 0 to itself would be the smallest.
    const nearest = places.toSpliced(index, 1).map((other) => Math.hypot(other.x - x, other.y - y));
    assert.ok(Math.min(...nearest) > 24, `star ${index} stands alone`);
  }
  for (let now = 0; now < 9000; now += 321) {
    assert.equal(twinkleOf(0.4, now, true), 0);
    assert.ok(Math.abs(twinkleOf(0.4, now, false)) <= FIXED_STARS.twinkle);
  }
});

test('the star field is the same on every computer', () => {
  const { head, side, inner } = WARP_STARS;
  assert.deepEqual([head.length, side.length, inner.length], [320, 320, 80]);
  const draws: number[] = [];
  // The state moves on in the body, before the push, so the first draw is 5 * 16807 / 2147483647,
  // about 0.00004, and not the seed itself.
  for (let state = 5; draws.length < 6; draws.push(state / 2147483647)) state = (state * 16807) % 2147483647;
  // The first star ahead takes three draws and the first star aside the next three. Filling one
  // list before the other, or swapping two draws, would change these values.
  const [a = 0, r = 0, along = 0, x = 0, y = 0, near = 0] = draws;
  const radius = Math.sqrt(0.004 + r * 0.996);
  assert.deepEqual(head[0], [Math.cos(a * 2 * Math.PI) * radius, Math.sin(a * 2 * Math.PI) * radius, along]);
  assert.deepEqual(side[0], [x * 2 - 1, y * 2 - 1, 0.25 + 0.75 * near]);
});

test('the crew rushes up to its peak and lets go, and its streaks follow', () => {
  const rush = new CrewRush();
  const length = FIDGET_DURATION_MS.blackhole;
  assert.equal(rush.playing(0, length, 0), 0);
  assert.equal(rushFactor(rush.playing(0, length, length / 2)), CREW_RUSH.peak);
  assert.ok(rush.at(length / 2 + WARP_RELEASE_MS / 2) < 1, 'cut short, it lets go');
  assert.equal(rush.at(length / 2 + WARP_RELEASE_MS), 0);

  assert.equal(streakArc(3, 0), 0);
  assert.equal(streakArc(3, 0.01), 0);
  assert.equal(streakArc(-3, 1), streakArc(3, 1));
  assert.equal(streakArc(3, 0.5), streakArc(3, 1) / 2);
  assert.equal(streakArc(1e9, 1), CREW_RUSH.streakMaxRad);
});

test('a warp only travels on, and draws a trail as long as it is told', () => {
  assert.equal(WARP_TRAVEL.length, TRAVEL_STEPS + 1);
  assert.ok(WARP_TRAVEL.every((far, index) => index === 0 || far >= (WARP_TRAVEL[index - 1] ?? 0)));
  // At 1 the place is 120, where the slice holds a single entry, so `to` falls back to `from` and
  // the last step comes out exactly.
  assert.equal(travelAt(1), WARP_TRAVEL.at(-1));
  assert.deepEqual(trailOf({ x: 1, y: 2 }, 1, 0, 0.9), []);
  // Nine points leave eight gaps, so 40 pixels make steps of 5, and y runs from 2 to 2 - 40 = -38.
  const trail = trailOf({ x: 1, y: 2 }, 0, -1, 40);
  assert.deepEqual([trail.length, trail[0], trail.at(-1)], [TRAIL_POINTS, { x: 1, y: 2 }, { x: 1, y: -38 }]);
});

test('a meteor lights whom it passes, dims nobody, and lets go when it is cut short', () => {
  const meteors = new CrewMeteors();
  assert.equal(meteors.frame(0), undefined);
  meteors.play('shower', 1000);
  const frame = meteors.frame(1000 + 850);
  assert.ok(frame);
  const [flight] = flightsOf(frame);
  assert.ok(flight);
  const lights = meteorCrewLights(frame);
  const near = crewmate('near', flight.head.x, flight.head.y);
  const far = crewmate('far', flight.head.x + 5000, flight.head.y);
  const bright = { ...near, flash: 1 };
  for (const each of [near, far, bright]) lightCrewmate(each, frame, lights);
  assert.ok(near.flash > 0.5);
  assert.deepEqual([far.flash, bright.flash], [0.1, 1]);
  const dark = crewmate('dark', flight.head.x, flight.head.y);
  lightCrewmate(dark, frame, lights, 0);
  assert.equal(dark.flash, 0.1);

  meteors.stop(2000);
  // The sky calls stop again in each frame without a sky piece, so a second call must not start
  // the release anew: it still ends at 2700, not at 3200.
  meteors.stop(2500);
  assert.ok((meteors.frame(2000 + WARP_RELEASE_MS / 2)?.release ?? 0) < 1);
  assert.equal(meteors.frame(2000 + WARP_RELEASE_MS), undefined);
});

test("every point of a storm comes home, from where the figure's points were last drawn", () => {
  // Neighbours stand about 3.2 apart, so a head within 1 of one home can't count for another.
  const home = STORM_RANK.map((_, index) => ({ x: index * 3, y: -index }));
  // A later visit overwrites an earlier one, so setting out from home doesn't count as coming back
  // to it.
  const last = new Map<string, number>();
  for (let et = 0; et < FIDGET_DURATION_MS.storm; et += 5) {
    for (const { head } of flightsOf({ variant: 'storm', et, rank: STORM_RANK, home, release: 1 })) {
      for (const { x, y } of home) {
        if (Math.hypot(head.x - x, head.y - y) < 1) last.set(`${x} ${y}`, et);
      }
    }
  }
  assert.equal(last.size, home.length);
  assert.ok(Math.min(...last.values()) > 3000);
});

test('after a supernova, and after one that was cut short, everybody is back on their seat', () => {
  const sky = new StageSky();
  const length = FIDGET_DURATION_MS.supernova;
  const seats = ring();
  const strayed = (frame: OrbitFrame) =>
    Math.max(
      ...frame.crew.map(({ x, y }, i) =>
        Math.hypot(x - (seats.crew[i]?.x ?? 0), y - (seats.crew[i]?.y ?? 0)),
      ),
    );
  const play = (until: number) => {
    let [before, most] = [strayed(ring()), 0];
    for (let now = 0; now < until; now += 16) {
      sky.follow({ clip: 'supernova', clipMs: now }, now);
      const far = strayed(sky.touchCrew(ring(), now));
      // At a full throw the crewmate seated at (200, 0) goes to about (325, 177), some 217 pixels
      // away, so the way there has to be spread over many frames.
      assert.ok(Math.abs(far - before) < 12, 'nobody jumps');
      [before, most] = [far, Math.max(most, far)];
    }
    assert.ok(most > 80);
  };
  play(length);
  sky.follow({ clip: 'return', clipMs: 0 }, length);
  // Here the piece has run its whole length, so the sky hands the frame back although the release
  // has just begun.
  assert.deepEqual(sky.touchCrew(ring(), length), ring());

  // The clip is the same as before, but the sky has been stopped in between, and that is what
  // makes it start afresh.
  play(3000);
  sky.follow({ clip: 'engage', clipMs: 0 }, 3000);
  assert.ok(strayed(sky.touchCrew(ring(), 3010)) > 60, 'it lets go, and does not stop dead');
  // The supernova would still have the crew thrown out at 3700 ms, so it is the release reaching 0
  // that seats everybody.
  assert.deepEqual(sky.touchCrew(ring(), 3000 + WARP_RELEASE_MS), ring());
});

test("the figure's points reach every star, and stay where they are before", () => {
  const own = Array.from({ length: 16 }, (_, index) => ({ x: index / 16, y: -index / 16 }));
  for (const constellation of [ORION, BIG_DIPPER]) {
    assert.equal(constellation.stars.length, 16);
    assert.deepEqual(placeConstellationVertices(constellation, own, 0).points, own);
    const { points } = placeConstellationVertices(constellation, own, 1);
    for (const [index, { x, y }] of points.entries()) {
      const star = starPoint(constellation, index);
      assert.ok(Math.hypot(x - star.x, y - star.y) < 1e-9);
      assert.ok(Math.hypot(x, y) < 1.5, 'it stays on its canvas');
    }
  }
});
