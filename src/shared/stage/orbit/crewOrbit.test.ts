/*
 * Plays CrewOrbit through stage time and checks what its frames and cues show: departures, glides,
 * seats on one or two orbits, companions, programs and pinned stars. Time is passed in by hand, so
 * every run sees the same moments. The helpers build a settled crew, look up a crewmate in a
 * frame, and step through frames while noting the longest jump between two of them. Most tests
 * give a command, play some seconds until the glides are over, and compare where the crew has come
 * to rest.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CrewmateFrame, OrbitFrame } from '../orbitFrame.ts';
import { parkMiller } from '../parkMiller.ts';
import { SENDOFF_LEAD_MS } from '../sendoffFrame.ts';
import { DEPENDENCY_VISUAL, satellitePhase } from './companions.ts';
import { CrewOrbit } from './crewOrbit.ts';
import { CROWDED_PLANES, outerPlaneRadius, planeRadius, projectPlane } from './planes.ts';
import { DEFAULT_ORBIT, glyphScaleFor, ringRadiusFor } from './ring.ts';

const FRAME_MS = 16;
const { staggerMs, spawnMs, homeMs, awayMs, packetMs, radius, tilt } = DEFAULT_ORBIT;

const ids = (count: number, from = 0) => Array.from({ length: count }, (_, index) => `c${from + index}`);
/**
 * Fails the test at once when the crewmate is not drawn, so callers can read its fields without a
 * check.
 */
const at = ({ crew }: OrbitFrame, id: string): CrewmateFrame => {
  const found = crew.find((crewmate) => crewmate.id === id);
  assert.ok(found, `${id} is drawn`);
  return found;
};
/**
 * This is the distance on the screen alone, so depth does not count here.
 */
const far = (a: { x: number; y: number }, b: { x: number; y: number }) => Math.hypot(a.x - b.x, a.y - b.y);
/** How far it stands from the middle in space. */
const reach = ({ x, y, depth = 0.5 }: CrewmateFrame) => Math.hypot(x, y, (depth - 0.5) * 512);

/**
 * Spawned as settled and then settled as a whole, the crew stands on its seats in the very first
 * frame.
 */
function crewOf(count: number, formation?: 'adaptive'): CrewOrbit {
  const orbit = new CrewOrbit(0, undefined, formation);
  for (const id of ids(count)) orbit.spawn(id, 'working', 0, true);
  orbit.settleBootRoster(0);
  return orbit;
}

/** Draws every frame up to a time, and answers the longest step that anybody on a seat or on the way home made. */
function play(orbit: CrewOrbit, from: number, to: number): { frame: OrbitFrame; longest: number } {
  let frame = orbit.update(from);
  let longest = 0;
  for (let now = from + FRAME_MS; now <= to; now += FRAME_MS) {
    const next = orbit.update(now);
    for (const crewmate of next.crew) {
      const before = frame.crew.find(({ id }) => id === crewmate.id);
      // A crewmate on its way out from the core covers long distances per frame by design, so the
      // step that follows a spawning frame is left out.
      if (before && before.phase !== 'spawning') longest = Math.max(longest, far(before, crewmate));
    }
    frame = next;
  }
  return { frame, longest };
}

test('crewmates leave the core one at a time, each after the steerwright has begun to send it off', () => {
  const orbit = new CrewOrbit(0);
  // All three are asked for at 1000 but go at 1000, 1000 + staggerMs and 1000 + 2 * staggerMs.
  for (const id of ids(3)) orbit.spawn(id, 'working', 1000);
  assert.equal(orbit.update(1020).crew.length, 1);
  assert.equal(orbit.takeCues().length, 1);
  // Taking the cues empties the list, so each is told once.
  assert.deepEqual(orbit.takeCues(), []);
  const early = at(orbit.update(1040), 'c0');
  assert.ok(far(early, { x: 0, y: 0 }) < 0.35 * radius && early.spark === 1 && early.unfold === 0);

  // The cue for the second crewmate is due exactly SENDOFF_LEAD_MS before it goes: nothing one
  // millisecond earlier, and the cue on the millisecond itself.
  orbit.update(1000 + staggerMs - SENDOFF_LEAD_MS - 1);
  assert.deepEqual(orbit.takeCues(), []);
  orbit.update(1000 + staggerMs - SENDOFF_LEAD_MS);
  assert.equal(orbit.takeCues()[0]?.kind, 'sendoff');
  const second = orbit.update(1020 + staggerMs);
  // The count includes the third, which still waits in the core and is not drawn.
  assert.deepEqual([second.crew.length, second.count], [2, 3]);

  const arrived = at(orbit.update(1000 + spawnMs), 'c0');
  assert.deepEqual([arrived.phase, arrived.unfold, arrived.spark], ['orbiting', 1, 0]);
  // Dividing y by the tilt turns the flattened ring back into a circle, on which the radius can be
  // measured.
  assert.ok(Math.abs(Math.hypot(arrived.x, arrived.y / tilt) - ringRadiusFor(3)) < 2);
});

test('a ring widens and its glyphs shrink, so that twelve do not touch', () => {
  assert.deepEqual(
    [1, 5, 40].map((count) => ringRadiusFor(count)),
    [radius, radius, 1.25 * radius],
  );
  assert.deepEqual([5, 12, 40].map(glyphScaleFor), [1, 0.65, 0.6]);
  const orbit = crewOf(12);
  // Idle crewmates stand farther out than working ones, so glyphs on two radii have to keep clear
  // of one another.
  for (const id of ids(6)) orbit.setStatus(id, 'idle');
  const { crew } = play(orbit, 0, 5000).frame;
  for (const one of crew) {
    for (const other of crew) {
      assert.ok(one === other || far(one, other) > (one.size + other.size) / 2, `${one.id} ${other.id}`);
    }
  }
});

test('a finished crewmate falls home and is received, a dropped one fades, and one that is needed again stays', () => {
  const orbit = crewOf(3);
  orbit.leave('c0', 'home', 100);
  orbit.leave('c1', 'away', 100);
  // Halfway through the fading both are still drawn, but neither counts any more, which leaves one
  // of three.
  const midway = orbit.update(100 + awayMs / 2);
  assert.ok(at(midway, 'c0').unfold < 1 && at(midway, 'c1').alpha < 0.9);
  assert.equal(midway.count, 1);
  orbit.update(140 + homeMs);
  assert.deepEqual(orbit.present, ['c2']);
  // Only the one that went home is received at the core, so the dropped one adds no cue.
  assert.deepEqual(orbit.takeCues(), [{ kind: 'receive' }]);

  orbit.leave('c2', 'home', 3000);
  const falling = at(orbit.update(3700), 'c2');
  // The crewmate is called back in the middle of its fall, at the very moment of the frame above,
  // so any difference in place would be a jump.
  orbit.spawn('c2', 'idle', 3700);
  assert.ok(far(at(orbit.update(3700), 'c2'), falling) < 0.01, 'it goes back from where it was');
  const back = at(play(orbit, 3700, 9000).frame, 'c2');
  assert.deepEqual([back.phase, back.status, Math.round(back.unfold * 100)], ['orbiting', 'idle', 100]);
});

test('a still shows everything under way as over, and moves no more', () => {
  const orbit = crewOf(1, 'adaptive');
  // These three are not settled: at 10 ms an ordinary frame would show them still in the core or
  // just leaving it.
  for (const id of ids(3, 1)) orbit.spawn(id, 'working', 0);
  orbit.signal('c0', 'report', 0);
  orbit.leave('c0', 'home', 0);
  const still = orbit.update(10, true);
  assert.deepEqual(
    still.crew.map(({ id, phase, unfold }) => [id, phase, unfold]),
    [
      ['c1', 'orbiting', 1],
      ['c2', 'orbiting', 1],
      ['c3', 'orbiting', 1],
    ],
  );
  assert.deepEqual(still.packets, []);
  // The whole frame has to be equal, places included, so a still must not turn the orbits either
  // as five seconds go by.
  assert.deepEqual(orbit.update(5000, true), still);
});

test('an orbit takes 24 before the second opens, and the second gives up its oldest as soon as there is room', () => {
  const planes = (frame: OrbitFrame) =>
    [0, 1].map((plane) => frame.crew.filter((one) => one.plane === plane).length);
  // The first orbit is filled to 24, then the second takes 29 up to a crew of 53, and beyond that
  // the two share evenly: 60 gives 30 and 30.
  for (const [count, expected] of [
    [24, [24, 0]],
    [25, [24, 1]],
    [53, [24, 29]],
    [60, [30, 30]],
  ] as const) {
    assert.deepEqual(planes(crewOf(count, 'adaptive').update(0)), expected);
  }
  const full = crewOf(60, 'adaptive');
  const seat = at(full.update(0), 'c33');
  // With 30 on the first orbit, c33 is number 3 on the second, so it stands 3/30 of a turn, or 36
  // degrees, past the phase. At time 0 nothing has turned yet.
  const angle = CROWDED_PLANES[1].phase + (3 / 30) * 2 * Math.PI;
  assert.ok(far(seat, projectPlane(1, angle, planeRadius(1, [30, 30]))) < 1e-9);

  // Seven leave the first orbit, which drops from 30 to 23. It is filled up to 24 with c30, the
  // oldest of the second, which keeps 29.
  for (const id of ids(7)) full.leave(id, 'away', 16);
  const { frame, longest } = play(full, 16, 6000);
  assert.deepEqual([planes(frame), frame.count, frame.planeBlend], [[24, 29], 53, 1]);
  assert.ok(longest < 8, `a step of ${longest}`);
  assert.equal(at(frame, 'c30').plane, 0);
  for (const one of frame.crew) {
    assert.ok(Math.abs(reach(one) - planeRadius(one.plane ?? 0, [24, 29])) < 0.5, one.id);
  }
});

test('an arrival moves nobody at first, and then all make room within seconds', () => {
  const orbit = crewOf(12, 'adaptive');
  const before = orbit.update(1000);
  orbit.spawn('new', 'working', 1000);
  // Drawn at the same time as the frame before, so that only the new seating could make a
  // difference: the glide has to begin exactly where everybody stood.
  const after = orbit.update(1000);
  for (const one of before.crew) assert.ok(far(one, at(after, one.id)) < 1e-9);
  const { frame, longest } = play(orbit, 1000, 6000);
  assert.ok(longest < 8);
  for (const one of frame.crew) assert.ok(Math.abs(reach(one) - outerPlaneRadius(13)) < 0.5);
  // Settled, everybody turns at the orbit's own pace.
  const [start, end] = [orbit.update(30_000), orbit.update(32_000)];
  // The first orbit turns 8 degrees a second, so c0, which has the first seat, stands 30 * 8 = 240
  // degrees past the phase after 30 seconds.
  const { x, y } = projectPlane(0, CROWDED_PLANES[0].phase + (8 * 30 * Math.PI) / 180, outerPlaneRadius(13));
  assert.ok(far(at(start, 'c0'), { x, y }) < 1e-6);
  assert.ok(far(at(end, 'c0'), at(start, 'c0')) > 10);
});

test('who reviews or waits travels round the one concerned, up to three of them', () => {
  const orbit = crewOf(8, 'adaptive');
  const alone = orbit.update(100);
  orbit.setReview('c1', 'c0');
  // The waiter asks to circle its blocker, while the arrows list says to whom lines are drawn.
  orbit.setDependencies([{ waiterId: 'c2', mode: 'satellite', blockerId: 'c0', arrows: ['c0'] }]);
  const { frame } = play(orbit, 100, 6000);
  for (const id of ['c1', 'c2']) {
    const away = far(at(frame, id), at(frame, 'c0'));
    assert.ok(away > 8 && away < 80, `${id} is ${away} away`);
    assert.ok(far(at(frame, id), at(alone, id)) > 8);
  }
  assert.deepEqual(frame.links, [
    { fromId: 'c1', toId: 'c0', kind: 'review' },
    { fromId: 'c2', toId: 'c0', kind: 'wait' },
  ]);

  // With c1 and c2 this makes four round c0, one too many, so all of them go back to seats of
  // their own. Their four links stay.
  for (const id of ['c3', 'c4']) orbit.setReview(id, 'c0');
  const crowded = play(orbit, 6000, 14_000).frame;
  for (const one of crowded.crew) assert.ok(Math.abs(reach(one) - outerPlaneRadius(8)) < 0.5, one.id);
  assert.equal(crowded.links.length, 4);

  const { version } = orbit;
  const waits = [{ waiterId: 'c2', mode: 'satellite', blockerId: 'c0', arrows: ['c0'] }] as const;
  orbit.setDependencies(waits);
  assert.equal(orbit.version, version);
  // The same waits given again change nothing, but other arrows are a change, even though nobody
  // gets another seat for it.
  orbit.setDependencies(waits.map((wait) => ({ ...wait, arrows: [] })));
  assert.equal(orbit.version, version + 1);
  // The second of four stands a quarter turn on, and settled the time of 9999 ms plays no part.
  assert.equal(satellitePhase(1, 4, 9999, true), 1.2 + Math.PI / 2);
});

test('nobody is circled who circles, however waits and reviews lead round', () => {
  const orbit = crewOf(6, 'adaptive');
  orbit.setReview('c0', 'c1');
  const satellite = (waiterId: string, blockerId: string) =>
    ({ waiterId, blockerId, mode: 'satellite', arrows: [blockerId] }) as const;
  // Two circles of relations: c0 reviews c1, which waits for c0, and c2, c3 and c4 wait for one
  // another in a ring. Each has to be broken somewhere, or nobody in it would have a seat to start
  // from.
  orbit.setDependencies([
    satellite('c1', 'c0'),
    satellite('c2', 'c3'),
    satellite('c3', 'c4'),
    satellite('c4', 'c2'),
  ]);
  const { frame } = play(orbit, 0, 6000);
  // Only c0 and c3 end up as companions, of c1 and c4. That leaves four seats, which set the
  // radius.
  const seated = frame.crew.filter((one) => Math.abs(reach(one) - outerPlaneRadius(4)) < 0.5);
  assert.deepEqual(
    seated.map(({ id }) => id),
    ['c1', 'c2', 'c4', 'c5'],
  );
  // The wait of c1 for its own reviewer is left out, since the arrow of the review already joins
  // the two.
  assert.ok(!frame.links.some(({ fromId, kind }) => fromId === 'c1' && kind === 'wait'));
});

test('the parts of a program circle its mark, and their results land there', () => {
  const orbit = crewOf(4, 'adaptive');
  orbit.setPrograms([{ id: 'p', running: ['c1', 'c2'], done: 2, total: 5 }], 0);
  const { frame } = play(orbit, 0, 5000);
  const [program] = frame.programs;
  // Two of five parts are done, so the gem stands at 0.4.
  assert.ok(program && Math.abs(program.gem - 0.4) < 1e-6);
  assert.deepEqual(
    program.nodes.map(({ id }) => id),
    ['c1', 'c2'],
  );
  for (const node of program.nodes) assert.ok(far(node, program) < DEPENDENCY_VISUAL.radiusPx + 1);

  orbit.signal('c1', 'report', 5000);
  assert.equal(orbit.update(5000 + packetMs / 2).packets.length, 1);
  const landed = orbit.update(5100 + packetMs);
  // The report of a part ends at its program's mark, which lights up, and the core gets no cue for
  // it.
  assert.deepEqual([landed.packets, orbit.takeCues()], [[], []]);
  assert.ok((landed.programs[0]?.lit ?? 0) > 0.3);
  assert.equal(orbit.update(6500).programs[0]?.lit, 0);
  orbit.setPrograms([], 6500);
  assert.deepEqual(orbit.update(6516).programs, []);
});

test('whatever comes and goes, nobody jumps and no arrow leads to nobody', () => {
  // The seed is fixed, so a failure at some step comes back at the same step.
  const random = parkMiller(11);
  const pick = (list: readonly string[]) => list[Math.floor(random() * list.length)] ?? 'c0';
  const orbit = new CrewOrbit(0, undefined, 'adaptive');
  let now = 0;
  let next = 0;
  let before = new Map<string, CrewmateFrame>();
  for (let step = 0; step < 15_000; step++) {
    // 15,000 frames of 16 ms are four minutes of stage time.
    now += FRAME_MS;
    const staying = orbit.present;
    // Of 900 equal chances 31 give a command, so about one frame in 29 changes something and
    // changes often fall into glides still under way.
    const chance = random() * 900;
    const one = pick(staying);
    // Below 45 on the stage arrivals outnumber departures, 9 to 5. From 45 on it is 3 to 11, so
    // the crew keeps crossing between one orbit and two.
    if (chance < (staying.length < 45 ? 9 : 3)) orbit.spawn(`c${next++}`, 'working', now, random() < 0.3);
    else if (chance < 14) orbit.leave(one, random() < 0.7 ? 'home' : 'away', now);
    else if (chance < 16) orbit.spawn(one, 'idle', now);
    else if (chance < 20) orbit.setStatus(one, random() < 0.5 ? 'idle' : 'working');
    else if (chance < 24) orbit.setReview(one, random() < 0.5 ? pick(staying) : undefined);
    else if (chance < 26) {
      // Waits are kept by waiter, so each appears once. The blocker is drawn freely and may be the
      // waiter itself or somebody who is leaving.
      const waiters = new Set([pick(staying), pick(staying), pick(staying)]);
      orbit.setDependencies(
        [...waiters].map((waiterId) => {
          const blockerId = pick(staying);
          return { waiterId, mode: 'satellite', blockerId, arrows: [blockerId] };
        }),
      );
    } else if (chance < 28) {
      const running = [...new Set([one, pick(staying), pick(staying)])];
      const program = { id: `p${Math.floor(random() * 3)}`, running, done: 0, total: 3 };
      orbit.setPrograms(random() < 0.4 ? [] : [program], now);
    } else if (chance < 31) orbit.signal(one, random() < 0.5 ? 'report' : 'steer', now);

    const frame = orbit.update(now);
    const drawn = new Map(frame.crew.map((crewmate) => [crewmate.id, crewmate]));
    for (const crewmate of frame.crew) {
      // The sum is finite only if all three parts are, so one check finds a broken number in any
      // of them.
      assert.ok(Number.isFinite(crewmate.x + crewmate.y + crewmate.alpha));
      const was = before.get(crewmate.id);
      if (!was || was.phase === 'spawning') continue;
      const moved = far(was, crewmate);
      assert.ok(
        moved < 8,
        `${crewmate.id} moves ${moved} at step ${step}, ${was.phase} to ${crewmate.phase}`,
      );
    }
    for (const { fromId, toId } of frame.links) assert.ok(drawn.has(fromId) && drawn.has(toId));
    before = drawn;
  }
});

test('pinned crewmates rise to the stars, leave the orbit to the others, and come back to a seat', () => {
  const orbit = crewOf(9, 'adaptive');
  orbit.setReview('c1', 'c0');
  play(orbit, 0, 5000);
  // The pinned id that is not on the stage is passed over and takes up no star's place.
  orbit.setPinned(['c0', 'gone', 'c5']);
  const risen = play(orbit, 5000, 12_000);
  assert.ok(risen.longest < 8, `${risen.longest}`);
  const stars = risen.frame.crew.filter(({ star }) => star === 1);
  assert.deepEqual(
    stars.map(({ id }) => id),
    ['c0', 'c5'],
  );
  // On the screen y grows downwards, so the smallest y belongs to the highest crewmate.
  const top = Math.min(...risen.frame.crew.filter(({ star }) => !star).map(({ y }) => y));
  assert.ok(stars.every(({ y }) => y < top));
  const [orbitLine] = risen.frame.orbits;
  // Two of nine are stars and c1, whose builder is one of them, takes a seat, so seven share the
  // orbit.
  const off = Math.abs((orbitLine?.radius ?? 0) - outerPlaneRadius(7));
  assert.ok(off < 0.01, 'the others share the orbit, and a star is circled by nobody');
  const later = orbit.update(13_000);
  assert.ok(far(at(later, 'c0'), at(risen.frame, 'c0')) < 0.1, 'stars stand still');

  orbit.leave('c0', 'home', 13_000);
  // One star falls home and the other is released in the same moment, so eight remain and none of
  // them has any star value left.
  orbit.setPinned([]);
  const { longest, frame } = play(orbit, 13_000, 20_000);
  assert.ok(longest < 8, `${longest}`);
  assert.deepEqual([frame.crew.length, frame.crew.some(({ star }) => star)], [8, false]);
});
