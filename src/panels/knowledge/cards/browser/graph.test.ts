/*
 * Checks the graph's layout, camera, names and arrow keys, and the moves between places in the
 * browser, all as plain functions without a page to draw on. The tests of layout and names share
 * one made graph of 60 concepts, and those of camera, names and arrows share one size. Nothing
 * shared is changed, so the tests don't depend on their order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { askedPlace, FRESH_PLACE, placeOf } from './browserPlace.ts';
import { HOME_CAMERA, orbited, PITCH_LIMIT, projector, ZOOM_MAX, ZOOM_MIN, zoomed } from './camera.ts';
import { LABEL_HEIGHT, placeLabels } from './graphLabels.ts';
import { drawnNodes, nodeTowards } from './graphNodes.ts';
import { LAYOUT_RADIUS, layoutGraph } from './layoutGraph.ts';

const ids = Array.from({ length: 60 }, (_, place) => `c-${place}`);
/**
 * Ties each of the first 20 concepts to the first of its group of five: "c-7" goes to "c-5". "c-5"
 * goes to itself, so such loops are part of what the layout must bear; the other 40 concepts have
 * no ties.
 */
const ties = ids.slice(0, 20).map((from, place) => ({ from, to: `c-${place - (place % 5)}` }));
const SIZE = { width: 600, height: 400 };

test('a graph always lies the same, within its bounds, and what is tied lies together', () => {
  const points = layoutGraph(ids, ties);
  // The order of concepts and ties must not matter, nor a tie that is given twice.
  assert.deepEqual(layoutGraph(ids.toReversed(), [...ties, ...ties].toReversed()), points);
  const placeOfId = (id: string) => points.get(id) ?? assert.fail(id);
  const apart = (one: string, other: string) => {
    const [a, b] = [placeOfId(one), placeOfId(other)];
    return Math.hypot(a.x - b.x, a.y - b.y, a.z - b.z);
  };
  // The small allowance is for rounding.
  for (const { x, y, z } of points.values()) assert.ok(Math.hypot(x, y, z) <= LAYOUT_RADIUS + 0.001);
  // Takes each pair once, 60 × 59 / 2 = 1770 distances, the tied pairs among them.
  const others = ids.flatMap((one, place) => ids.slice(place + 1).map((other) => apart(one, other)));
  // Loops are left out, as their distance of 0 would pull the mean down and make the check too
  // easy.
  const tied = ties.filter(({ from, to }) => from !== to).map(({ from, to }) => apart(from, to));
  const mean = (all: readonly number[]) => all.reduce((sum, each) => sum + each, 0) / all.length;
  assert.ok(mean(tied) < mean(others) / 2, `${mean(tied)} of ${mean(others)}`);
  assert.ok(Math.min(...others) > LAYOUT_RADIUS / 20, 'nothing lies on something else');
  // An empty graph adds no point to the joined list, and a single concept lies in the middle.
  assert.deepEqual([...layoutGraph([], []), ...layoutGraph(['a'], [])], [['a', { x: 0, y: 0, z: 0 }]]);
});

test('the camera stays within its limits, and what is ahead goes left when it goes right', () => {
  // Starting from 0.3, both steps go far past the limit, so the result must be the limit itself.
  assert.equal(orbited(HOME_CAMERA, { pitch: 9 }).pitch, PITCH_LIMIT);
  assert.equal(orbited(HOME_CAMERA, { pitch: -9 }).pitch, -PITCH_LIMIT);
  assert.deepEqual([zoomed(HOME_CAMERA, 99).zoom, zoomed(HOME_CAMERA, 0).zoom], [ZOOM_MAX, ZOOM_MIN]);
  const ahead = { x: 0, y: 0, z: LAYOUT_RADIUS };
  const level = { orbit: 0, pitch: 0, zoom: 1 };
  // With no turn and no tilt, a point on the axis towards the camera is drawn at the middle of 600
  // by 400, and its depth is z / LAYOUT_RADIUS = 1.
  assert.deepEqual(projector(level, SIZE)(ahead), { x: 300, y: 200, depth: 1 });
  assert.ok(projector(orbited(level, { orbit: 0.2 }), SIZE)(ahead).x < 300);
});

test('names stand clear of one another and of what covers the corner; arrows lead to the nearest on their side', () => {
  const concepts = ids.map((id) => ({ id, title: `The concept ${id}` }));
  const connections = ties.map(({ from, to }) => ({ from: { id: from }, to: { id: to } }));
  const nodes = drawnNodes(concepts, connections, layoutGraph(ids, ties), projector(HOME_CAMERA, SIZE));
  const covered = { width: 130, height: 36 };
  // Seven for each character replaces measuring text, so the widths are the same on each run.
  const labels = placeLabels(nodes, (title) => title.length * 7, { ...SIZE, covered });
  // The first node must get its name whatever lies around it.
  assert.ok(labels.length > 5 && labels[0]?.id === nodes[0]?.id);
  for (const [place, one] of labels.entries()) {
    // The covered corner begins at 600 - 130 = 470 across and 400 - 36 = 364 down; a box has to
    // end before one of the two.
    assert.ok(one.left + one.width <= 470 || one.top + LABEL_HEIGHT <= 364);
    for (const other of labels.slice(place + 1)) {
      // All boxes are equally high, so comparing their tops is enough for the vertical distance.
      const isClear =
        one.left + one.width <= other.left ||
        other.left + other.width <= one.left ||
        Math.abs(one.top - other.top) >= LABEL_HEIGHT;
      assert.ok(isClear, `${one.title} and ${other.title}`);
    }
  }
  const node = (id: string, x: number, y: number) => ({ id, title: id, x, y, depth: 0, radius: 4 });
  // "near" lies slightly off the line and "up" slightly to the right of "middle", so direction and
  // distance both count in the choice.
  const cross = [
    node('middle', 300, 200),
    node('near', 350, 210),
    node('far', 500, 200),
    node('up', 310, 90),
  ];
  const to = (lit: string | undefined, key: string) => nodeTowards(cross, lit, key, SIZE);
  assert.deepEqual(
    [to(undefined, 'ArrowUp'), to('middle', 'ArrowRight'), to('near', 'ArrowRight'), to('middle', 'ArrowUp')],
    ['middle', 'near', 'far', 'up'],
  );
  // With nothing further to the right the lit concept stays; a key that is no arrow gives nothing.
  assert.deepEqual([to('far', 'ArrowRight'), to('far', 'Home')], ['far', undefined]);
});

test('the browser goes where it is asked to, and reads a kept place forgivingly', () => {
  const kept = { ...FRESH_PLACE, scope: 'shop', tab: 'directions', query: 'x' } as const;
  // No scope is named, so the browser goes from "shop" to the captain's own collection, and the
  // kept tab and query give way to fresh ones.
  const finding = askedPlace(kept, { entry: 'f-abc123', revision: 2 });
  const claim = { kind: 'connection', id: 'claim:f-abc123', revision: 2 };
  assert.deepEqual(finding, { ...FRESH_PLACE, selection: claim, detail: true });
  const direction = askedPlace(FRESH_PLACE, { direction: 'd1', scope: 'shop' });
  assert.deepEqual([direction.scope, direction.tab, direction.selection?.id], ['shop', 'directions', 'd1']);
  // In the same collection the query stays while the tab does, and is emptied on the way to
  // another list.
  const queries = ['directions', 'findings'].map((tab) => askedPlace(kept, { tab, scope: 'shop' }).query);
  assert.deepEqual(queries, ['x', '']);
  const collections = [
    { scope: 'captain', directions: 0 },
    { scope: 'shop', directions: 2 },
  ];
  // Only a request for directions looks for a collection that has some; the graph opens in the
  // captain's own.
  const scopes = ['directions', 'graph'].map((tab) => askedPlace(FRESH_PLACE, { tab }, collections).scope);
  assert.deepEqual(scopes, ['shop', 'captain']);
  // Each part is unusable in its own way: an unknown tab, a selection without an id, pages that
  // are a string, a query that is a number. Each falls back by itself.
  assert.deepEqual(
    placeOf({ tab: 'attic', selection: { kind: 'concept' }, pages: 'all', query: 3 }),
    FRESH_PLACE,
  );
  // A sound place must come back whole, with the revision of its selection.
  assert.deepEqual(placeOf({ ...finding, pages: { ...finding.pages }, selection: { ...claim } }), finding);
});
