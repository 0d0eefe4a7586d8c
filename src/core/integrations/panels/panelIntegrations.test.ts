/*
 * Runs `PanelIntegrations` against a scripted home with a clock that moves only by hand.
 * `panelHome` keeps one store, one folder and one `reach` object for all its starts, so a restart
 * finds what the start before it left. The first test follows events from the service into the
 * panel's store; the second follows the count of failing reads through calls, looks, pauses and
 * changes of reach.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { connectedHome, PANEL } from '../../../../test/standins/scriptedIntegrations.ts';
import { panelEventKey } from '../../../shared/panels/frameConfig.ts';
import type { ReachingPanel } from '../../personal/extensions/personalExtensions.ts';
import { PersonalStore } from '../../personal/personalStore.ts';
import { openInMemoryDatabase } from '../../storage/database.ts';
import { PanelIntegrations } from './panelIntegrations.ts';

const MINUTE_MS = 60_000;
const SLICE = { extensionId: 'tokyo' };

/** The panel "tokyo", which may read and write notes and hear of new ones. */
function panelHome(context: Parameters<typeof connectedHome>[0]) {
  const home = connectedHome(context);
  const { tasks } = home;
  const store = new PersonalStore({ db: openInMemoryDatabase(), now: () => tasks.now });
  const reach = { Notes: { actions: ['read', 'write'], events: ['new'] } };
  // This panel and `home.reach` share one `reach` object, so a test that changes `panelReach`
  // changes what both sides see at once.
  const panel: ReachingPanel = { ...{ id: 'tokyo', draft: false, key: PANEL.key, store: 'tokyo' }, reach };
  home.reach = (key) => (key === PANEL.key ? reach : undefined);
  // Each start makes new objects over the same folder. The looks kept in memory are lost, while
  // the saved cursors are read again.
  const start = () => {
    const integrations = home.start();
    const panels = new PanelIntegrations({
      ...{ folder: home.folder, integrations, store, now: () => tasks.now },
      panels: { reaching: () => [panel], outsideChanged() {} },
    });
    return { integrations, panels };
  };
  // Moves the clock before the pass, since a look too soon after the last is skipped, and waits
  // for `settled` because `pass` only begins the looks.
  const look = async (panels: PanelIntegrations, minutes = 1) => {
    tasks.now += minutes * MINUTE_MS;
    panels.pass(tasks.now);
    await panels.settled();
    return store.get('tokyo', panelEventKey('Notes', 'new'));
  };
  return Object.assign(home, { store, restart: start, look, panelReach: reach });
}

test('what happens outside comes into the store of a panel that listens, also what came while the app was closed', async (context) => {
  const home = panelHome(context);
  const first = home.restart();
  home.news.push('01 old');
  // A first look has no cursor yet. What was there before is not told, but the place is saved, so
  // after the restart only "02 new" counts as news.
  assert.equal(await home.look(first.panels), undefined);
  home.news.push('02 new');
  const next = home.restart();
  const entry = Object(await home.look(next.panels));
  assert.deepEqual(
    entry.items.map((item: object) => Object(item).summary),
    ['02 new'],
  );
  // Without new items nothing is written, so even the entry's time stays the same.
  assert.deepEqual(await home.look(next.panels), entry);
  // One that can't be kept whole gives its oldest items up.
  home.news.push(`03 ${'x'.repeat(200_000)}`, `04 ${'y'.repeat(200_000)}`);
  // Items are counted from the newest back: "04" fits, "03" on top of it exceeds the limit, so one
  // is left. Its time must be later, as the panel knows a new entry by that.
  const cut = Object(await home.look(next.panels));
  assert.deepEqual([cut.items.length, cut.items[0].id, cut.at > entry.at], [1, '04', true]);
});

test('a panel’s reads that fail are told until they work again, and the captain’s own refusals are none', async (context) => {
  const home = panelHome(context);
  const { integrations, panels } = home.restart();
  const read = () => panels.call({ ...SLICE, integration: 'Notes', action: 'read' });
  const failing = () => panels.statusOf(PANEL.key).failing?.map(({ read: { kind }, tries }) => [kind, tries]);
  assert.deepEqual(await read(), { refused: 'Waits for your OK on Notes' });
  assert.deepEqual(
    panels.statusOf(PANEL.key).integrationAsks?.map(({ place, action, state }) => [place, action, state]),
    [['Notes', 'read', 'asking']],
  );
  // A call held for the captain's OK is an ask and not a failure, so nothing is counted.
  assert.equal(failing(), undefined);
  home.allow(integrations);
  home.answer = () => Promise.reject(new Error('429'));
  await read();
  assert.deepEqual(await read(), { refused: '429' });
  // Both calls count under one entry, since the key is made of the kind, place and action and
  // leaves the input out.
  assert.deepEqual(failing(), [['call', 2]]);
  home.answer = async () => ({ text: '{"notes":[]}' });
  assert.deepEqual(await read(), { text: '{"notes":[]}' });
  assert.equal(failing(), undefined);

  home.lookFails = true;
  await home.look(panels);
  await home.look(panels);
  assert.deepEqual(failing(), [['event', 2]]);
  integrations.configure('mcp-notes', { paused: true });
  await home.look(panels);
  // A look refused by the pause neither adds a try nor clears the two before it.
  assert.deepEqual(failing(), [['event', 2]]);
  integrations.configure('mcp-notes', { paused: false });
  home.gone.add('mcp-notes');
  // The entry is only filtered out when the status is asked for; its count is kept, and shows
  // again as 2 once the integration and the reach are back.
  assert.equal(failing(), undefined, 'nothing fails of what is not there');
  home.gone.clear();
  home.panelReach.Notes = { actions: ['read'], events: [] };
  assert.equal(failing(), undefined, 'nor of what the panel no longer reads');
  home.panelReach.Notes = { actions: ['read', 'write'], events: ['new'] };
  assert.deepEqual(failing(), [['event', 2]]);
  home.lookFails = false;
  await home.look(panels);
  assert.equal(failing(), undefined);
  assert.deepEqual(await panels.call({ extensionId: 'gone', integration: 'Notes', action: 'read' }), {
    refused: 'This panel is no longer there.',
  });
});
