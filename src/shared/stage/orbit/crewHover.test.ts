/*
 * Checks the zone in which the stage slows for the pointer, and which crewmate the pointer lands
 * on. The frames come from settled adaptive crews, and the expected borders from the same plane
 * geometry and CREW_HOVER distances that the code under test reads.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CREW_HOVER, inCrewZone } from './crewHover.ts';
import { CrewOrbit } from './crewOrbit.ts';
import { CROWDED_PLANES, outerPlaneRadius, projectPlane } from './planes.ts';
import { crewHit, stageMarks } from './stageMarks.ts';

const { zoneMarginPx, release } = CREW_HOVER;

function crewOf(count: number): CrewOrbit {
  const orbit = new CrewOrbit(0, undefined, 'adaptive');
  for (let index = 0; index < count; index++) orbit.spawn(`c${index}`, 'working', 0, true);
  orbit.settleBootRoster(0);
  return orbit;
}

test('the stage slows just outside the orbits, whatever size it is drawn at', () => {
  const frame = crewOf(3).update(0, true);
  const radius = outerPlaneRadius(3);
  const [{ across, down }] = CROWDED_PLANES;
  // Seen from the front the orbit is an ellipse, and its highest point is the length of the
  // vertical parts of both axes together.
  const top = Math.hypot(across.y, down.y) * radius;
  // The orbit's highest point, straight above it the zone ends.
  const angle = Math.atan2(-down.y, -across.y);
  const high = projectPlane(0, angle, radius);
  assert.ok(Math.abs(high.y + top) < 0.01);
  const points: readonly (readonly [x: number, y: number, scale: number, isIn: boolean])[] = [
    [0, 0, 1, true],
    [high.x, -top - zoneMarginPx + 0.5, 1, true],
    [high.x, -top - zoneMarginPx - 1, 1, false],
    [0, -radius - zoneMarginPx + 0.5, 1, false],
    ...[1, 0.75].flatMap((scale) =>
      [-0.5, 0.5].map((off) => {
        // The radius shrinks with the scale while the margin keeps its full 28 px, half a pixel
        // either way deciding.
        const far = radius * scale + zoneMarginPx + off;
        return [across.x * far, across.y * far, scale, off < 0] as const;
      }),
    ),
  ];
  for (const [x, y, scale, isIn] of points) {
    assert.equal(inCrewZone(frame, x, y, scale), isIn, `${x} ${y} at ${scale}`);
  }
  assert.equal(inCrewZone(crewOf(0).update(0), 0, 0), false);
});

test('a companion keeps the zone round it, and whoever leaves does not', () => {
  const orbit = crewOf(4);
  orbit.setReview('c1', 'c0');
  for (let now = 0; now < 20_000; now += 250) {
    const frame = orbit.update(now);
    const reviewer = frame.crew.find(({ id }) => id === 'c1');
    assert.ok(reviewer && inCrewZone(frame, reviewer.x, reviewer.y));
  }
  const last = crewOf(1);
  const [crewmate] = last.update(0).crew;
  last.leave('c0', 'away', 0);
  assert.ok(crewmate && !inCrewZone(last.update(16), crewmate.x, crewmate.y));
});

test('the pointer lands on the nearest crewmate, and stays on it a little farther out', () => {
  const [mark] = stageMarks(crewOf(1).update(0));
  assert.ok(mark);
  // This reach holds only while half the glyph and the padding come to at least minPx.
  const within = mark.size / 2 + CREW_HOVER.padPx;
  const hit = (away: number, held?: string) => crewHit([mark], mark.x + away, mark.y, { held });
  assert.deepEqual([hit(within - 1), hit(within + 1), hit(within + 1, 'c0')], ['c0', undefined, 'c0']);
  assert.equal(hit(within * release + 1, 'c0'), undefined);
  // The pointer at +5 is 5 px from the first and 1 px from this one, so the order of the marks
  // must not decide.
  const near = { ...mark, id: 'near', x: mark.x + 6 };
  assert.equal(crewHit([mark, near], mark.x + 5, mark.y), 'near');
  // At half scale x = 200 is drawn at 100, right under the pointer.
  assert.equal(crewHit([{ ...mark, x: 200, y: 0 }], 100, 0, { scale: 0.5 }), 'c0');
});
