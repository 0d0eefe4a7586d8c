/*
 * Checks the window's plugin host together with the manifests that feed it: card kinds,
 * registering and removing panels, refusals, and the value cell behind panel sources. Each test
 * builds its own host or source, so none depends on another's state. The last one holds the
 * translated command words against the real Tasks manifest.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import now from '../../../../panels/now/manifest.json' with { type: 'json' };
import { type AppPanelFolder, gatedManifest, sidePanelsOf } from './gatedPanels.ts';
import { nowCommandWords } from './nowCommandWords.ts';
import { createPanelSource } from './panelSource.ts';
import { CARD_PRESENTATIONS, PluginHost, registerBuiltinPlugin } from './pluginHost.ts';
import { parsePluginManifest } from './pluginManifest.ts';

test("the app's own plugin dresses its cards", () => {
  const host = new PluginHost({ reads: [] });
  registerBuiltinPlugin(host);
  assert.deepEqual(
    host.cardKinds.list().map(({ kind }) => kind),
    [...CARD_PRESENTATIONS, 'task-record'],
  );
});

test('panels come and go with their plugin, and no two have one id', () => {
  const host = new PluginHost({ reads: ['tasks.board'] });
  const folders: readonly AppPanelFolder[] = [{ id: 'now', manifest: { reads: ['tasks.board'] } }];
  const own = gatedManifest(undefined, folders);
  assert.ok(own);
  let told = 0;
  host.subscribe(() => {
    told += 1;
  });
  const end = host.registerPlugin(own);
  assert.deepEqual(
    host.sidePanels.list().map(({ id, title }) => [id, title]),
    [['now', 'Tasks']],
  );
  // The other plugin id matters here: under its own id the plugin would simply replace itself.
  assert.throws(() => host.registerPlugin({ ...own, id: 'other' }), /a panel "now" already/);
  assert.throws(() => host.registerPlugin({ ...own, capabilities: { reads: ['secrets'] } }), /secrets/);
  end();
  // The count is 2, for one registration and one removal: both refused plugins threw before the
  // host stored them or told anyone.
  assert.deepEqual([host.sidePanels.list(), told], [[], 2]);
  assert.equal(gatedManifest('knowledge', folders), null);
  const [panel] = sidePanelsOf(folders);
  // The cast gets the bad placement past the type checker, so that parsing has to refuse it.
  assert.throws(() =>
    parsePluginManifest({
      ...own,
      contributes: { sidePanels: [{ ...panel, placement: { x: 'middle', y: 'top' } }] },
    } as never),
  );
});

test('a source tells only of another value', () => {
  const { source, set } = createPanelSource<number>();
  let told = 0;
  const end = source.subscribe(() => {
    told += 1;
  });
  // The first null is what the source holds already and the second 1 repeats, so only the first 1
  // and the last null are told.
  for (const value of [null, 1, 1, null]) set(value);
  end();
  set(2);
  assert.deepEqual([told, source.get()], [2, 2]);
});

test('the buttons and commands of the Tasks panel are called what its manifest says', () => {
  for (const { name, title } of [...now.header, ...now.commands]) {
    assert.equal(nowCommandWords[name]?.(), title);
  }
});
