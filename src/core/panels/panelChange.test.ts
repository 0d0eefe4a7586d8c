/*
 * Runs panels against a test core through the same channels that a window uses: files are written
 * into the personal workspace, `refresh` makes them known, and `dispatch` then acts in the panel's
 * name. Covered are which settings changes a manifest allows, what becomes of a pending card when
 * its panel is removed, and how a failing background read is worded for the steerwright.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { write } from '../../../test/standins/gitRepos.ts';
import { outsideMcp } from '../../../test/standins/outsideMcp.ts';
import { testCore } from '../../../test/standins/testCore.ts';
import { renderWake } from '../wakes/renderWake.ts';

const PAGE = 'export default () => null;';

test('a panel changes the settings that its manifest names, as Settings would, and no others', async (t) => {
  const { dispatch, services } = await testCore(t);
  const { personalWorkspace, personalExtensions } = services;
  await personalWorkspace.seed();
  write(join(personalWorkspace.dir, 'look/panel.tsx'), PAGE);
  // A grant is necessary but not sufficient. Of these names only `theme` goes through below:
  // `cost-limit` is refused to panels altogether, and the last three are sent with a field that a
  // panel may not set.
  const changes = ['theme', 'cost-limit', 'project-settings', 'ambient-own-style', 'integration-settings'];
  write(join(personalWorkspace.dir, 'look/manifest.json'), JSON.stringify({ changes }));
  // Grants come from the snapshot, so the manifest has no effect until the refresh has read it.
  await personalExtensions.refresh();
  const change = async (name: string, value: unknown, extensionId = 'look') => {
    const answer = await dispatch('amx:plugins:settings:change', [{ extensionId, name, value }]);
    return answer.ok ? 'done' : answer.text;
  };

  assert.equal(await change('theme', { theme: 'light' }), 'done');
  assert.equal((await dispatch('amx:settings:appearance:get', [])).theme, 'light');
  const [line] = await dispatch('amx:feed:recent', []);
  assert.match(line?.text ?? '', /theme/i);

  // Each call is awaited while the array is built, so the changes run one after another. They fail
  // at different steps: the value's schema, a panel that isn't there, an error from the channel
  // itself ("No automation gone"), a name not granted, names no panel may use, and forbidden
  // fields. `constructor` shows that a name inherited by every object is no change either.
  const refusals = [
    [await change('theme', { theme: 'never-heard-of' }), /theme/],
    [await change('theme', {}, 'other'), /"changes"/],
    [await change('automation-state', { id: 'gone', state: 'paused' }, 'automation'), /No automation gone/],
    [await change('font', { app: 'Serif' }), /"font".*"changes"/],
    [await change('cost-limit', { enabled: false }), /no panel may/],
    [await change('constructor', {}), /no panel may/],
    [await change('project-settings', { repo: 'a', path: '/tmp' }), /"path"/],
    [await change('ambient-own-style', { remove: 'rain' }), /"remove"/],
    // By a name it would reach another integration.
    [await change('integration-settings', { integration: 'mail', name: 'Notes' }), /"name"/],
  ] as const;
  for (const [text, pattern] of refusals) assert.match(text, pattern);
  // Still the value from the one accepted change, so no refused call got as far as the setting.
  assert.equal((await dispatch('amx:settings:appearance:get', [])).theme, 'light');
});

test('a removed panel takes the card of its call along', async (t) => {
  const { dispatch, services } = await testCore(t);
  const { personalWorkspace, personalExtensions, integrations } = services;
  const { url, calls } = await outsideMcp(t);
  await integrations.add({ name: 'Notes', runs: url }, false);
  await personalWorkspace.seed();
  write(join(personalWorkspace.dir, 'look/panel.tsx'), PAGE);
  const reach = { integrations: { Notes: { actions: ['read'] } } };
  write(join(personalWorkspace.dir, 'look/manifest.json'), JSON.stringify(reach));
  await personalExtensions.refresh();
  const call = { extensionId: 'look', integration: 'Notes', action: 'read', input: { text: 'a' } };
  // Resolves while the card is still open, so the call to the integration waits on the captain's
  // answer.
  await dispatch('amx:plugins:integration-call', [call]);
  const cards = async () => (await dispatch('amx:cards:list', [])).map(({ title }) => title);
  assert.deepEqual(await cards(), ['Allow read on Notes?']);
  await personalExtensions.remove('look');
  // Both lists are empty: the card is gone, and the outside server was never called.
  assert.deepEqual([await cards(), calls], [[], []]);
});

test('the steerwright hears which background reads of a panel fail, and since when', () => {
  // `since` counts milliseconds from the epoch, so 0 is worded as 1970-01-01T00:00:00.000Z.
  const failing = [{ read: { kind: 'background', task: 'refresh' }, since: 0, tries: 3 }] as const;
  assert.match(
    renderWake({ facts: { kind: 'panel-failing', id: 'clock', title: 'Clock', failing } }),
    /"Clock" \(clock\).*: its background job "refresh" has failed since 1970-01-01T00:00:00\.000Z, 3 tries in a row\./,
  );
});
