/*
 * Checks how rail surfaces are listed and worded: their place in a slot, hidden and paused panels,
 * a silent window, and a draft being built.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PersonalExtensionView } from '../../../shared/panels/snapshot.ts';
import { DEFAULT_LAYOUT } from '../../../shared/records/layout.ts';
import { listSurfaces, renderSurfacesSection } from './surfaces.ts';

const clock: PersonalExtensionView = {
  ...{ id: 'clock', source: 'yours', by: null, title: 'Clock', placement: { x: 'right', y: 'top' } },
  ...{ order: 100, size: 'content', present: true, ownPresence: false, moves: false, running: false },
  ...{ reads: [], sql: [], changes: [], integrations: [], cardViews: [], header: [], commands: [] },
  ...{ panel: null, server: null, frame: null, error: null },
};

test('the steerwright is told each surface with its place, and what keeps it from working', () => {
  // Order 90 puts this panel before the clock's 100 in the same slot, although it comes second in
  // `extensions`.
  const prs = { ...clock, id: 'prs', title: 'Open PRs', order: 90, source: 'installed', by: 'Ann' } as const;
  const paused = { ...clock, paused: { api: 1, serves: [2], asked: true } };
  const snapshot = { extensions: [paused, prs], drafts: [] };
  const layout = { ...DEFAULT_LAYOUT, hiddenPanels: { now: true } as const };
  const told = renderSurfacesSection(
    listSurfaces(layout, snapshot, { knowledge: true }),
    (id) => id !== 'prs',
  );
  // Lines follow the list, with the app's surfaces first, while the numbers follow the
  // arrangement. So clock is told before prs yet stands 2 of 2, and the hidden `now` still counts
  // in its slot.
  assert.deepEqual(told.split('\n'), [
    '- create-panel "Make a panel of your own": left rail, top, 1 of 1',
    '- activity "Activity": left rail, bottom, 1 of 1',
    '- now "Tasks": right rail, bottom, 1 of 2; hidden',
    '- knowledge "Knowledge": right rail, bottom, 2 of 2',
    '- clock "Clock" (yours): right rail, top, 2 of 2; background work paused: its server.ts is written for panel API 1 and this app serves 2; the captain pressed Update panel',
    '- prs "Open PRs": right rail, top, 1 of 2; no word from the window',
  ]);
  // The draft shares the extension's id and replaces it, so clock is listed once and `running`
  // comes from the draft.
  const draft = { ...clock, present: false, running: true };
  const building = listSurfaces(
    DEFAULT_LAYOUT,
    { extensions: [clock], drafts: [draft] },
    { knowledge: false },
  );
  assert.deepEqual(
    building.map(({ id }) => id),
    ['create-panel', 'activity', 'now', 'clock'],
  );
  assert.match(
    renderSurfacesSection(building, () => true),
    /"Clock" \(yours\).+a crewmate builds it now$/,
  );
});
