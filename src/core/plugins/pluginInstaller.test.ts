import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { write } from '../../../test/standins/gitRepos.ts';
import { testCore, testFolder, testHost } from '../../../test/standins/testCore.ts';
import type { Core } from '../index.ts';
import { consentCardId } from './consentCard.ts';
import { PluginFetcher, type PluginFetchRequest } from './pluginFetcher.ts';

const PAGE = 'export default () => null;';

function runbookJson(more: object): string {
  const words = {
    id: 'ours',
    name: 'Our names',
    description: 'As we name things.',
    author: 'Mara',
    version: '2',
  };
  return JSON.stringify({ ...words, ...more });
}

class PluginHome {
  readonly folder: string;
  core: Core;

  private constructor(folder: string, core: Core) {
    this.folder = folder;
    this.core = core;
  }

  static async open(t: TestContext): Promise<PluginHome> {
    const folder = testFolder(t);
    return new PluginHome(folder, await testCore(t, testHost(folder)));
  }

  async restart(t: TestContext): Promise<void> {
    await this.core.dispose();
    this.core = await testCore(t, testHost(this.folder));
  }

  /** Writes somebody's panel into a folder of theirs, and asks for it. */
  async install(
    place: string,
    manifest: object,
    files: Readonly<Record<string, string>> = { 'panel.tsx': PAGE },
  ) {
    const spec = join(this.folder, 'theirs', place);
    for (const [path, text] of Object.entries({ 'manifest.json': JSON.stringify(manifest), ...files })) {
      write(join(spec, path), text);
    }
    const { text } = await this.core.services.homePlugins.install({ source: 'path', spec });
    return text;
  }

  press(id: string, action: 'add' | 'decline') {
    return this.core.dispatch('amx:cards:act', [consentCardId(id), action, 'chrome']);
  }

  card(id: string): string {
    return (
      this.core.services.cards
        .shown(consentCardId(id))
        ?.body.replace(/<[^>]*>/g, ' ')
        .replace(/\s+/g, ' ') ?? ''
    );
  }

  added() {
    return this.core.services.homePlugins.installed().map(({ id, by, maxBytes }) => [id, by, maxBytes]);
  }

  /** The folders there are of what others made. */
  folders(): readonly string[] {
    return ['plugins', 'plugins-staging'].flatMap((place) =>
      readdirSync(this.folder).includes(place)
        ? readdirSync(join(this.folder, place)).map((name) => `${place}/${name}`)
        : [],
    );
  }
}

test('a panel is added on "Add it" alone, and so is a new version of it', async (t) => {
  const home = await PluginHome.open(t);
  const manifest = {
    ...{
      id: 'tides',
      title: 'Tides',
      by: 'Mara <b>',
      reads: ['tasks.board', 'usage.tasks'],
      sql: ['v_tasks_v1'],
    },
    ...{ moves: true, changes: ['theme', 'project-remove'], storage: { kv: { maxBytes: 64 } } },
    integrations: { mail: { actions: ['search'], why: 'To find <i>tides</i>.' } },
  };
  assert.match(await home.install('tides', manifest), /^A card asks the user whether to add "Tides"/);
  assert.match(home.card('tides'), /Reads your tasks and what your tasks use/);
  for (const words of [
    /Moves Your tasks/,
    /Up to 64 bytes of data/,
    /Uses mail: search Why, in its words: “To find &lt;i&gt;/,
  ]) {
    assert.match(home.card('tides'), words);
  }
  assert.match(home.card('tides'), /Changes Theme Full details/);
  assert.deepEqual([home.added(), home.folders()], [[], ['plugins-staging/tides']]);
  home.core.services.personalStore.set('tides', 'left', 'by a panel of that name');

  await home.restart(t);
  await home.press('tides', 'add');
  assert.deepEqual(home.added(), [['tides', 'Mara <b>', 64]]);
  assert.deepEqual(home.folders(), ['plugins/tides']);
  await home.core.services.personalExtensions.refresh();
  const [view] = home.core.services.personalExtensions.snapshot.extensions;
  assert.deepEqual(
    [view?.source, view?.by, view?.title, view?.error],
    ['installed', 'Mara <b>', 'Tides', null],
  );
  const { personalStore } = home.core.services;
  assert.equal(personalStore.get('tides', 'left'), undefined);
  personalStore.set('tides', 'a', 1);
  assert.throws(() => personalStore.set('tides', 'b', 'x'.repeat(100)), /past 64 bytes/);

  const newer = { 'panel.tsx': `${PAGE} // 2` };
  const shown = () => readFileSync(join(home.folder, 'plugins/tides/panel.tsx'), 'utf8');
  await home.install('tides', { id: 'tides' }, newer);
  await home.press('tides', 'decline');
  await home.restart(t);
  assert.deepEqual([shown(), home.folders(), home.added().length], [PAGE, ['plugins/tides'], 1]);
  await home.install('tides', { id: 'tides' }, newer);
  assert.match(home.card('tides'), /You have an older version/);
  await home.press('tides', 'add');
  assert.deepEqual([shown(), home.added()], [newer['panel.tsx'], [['tides', 'tides', undefined]]]);
  assert.equal(home.core.services.personalStore.get('tides', 'a'), 1);

  const { personalExtensions } = home.core.services;
  assert.deepEqual(await personalExtensions.remove('tides'), { removed: true, committed: false });
  await assert.rejects(personalExtensions.remove('tides'), /There is no panel/);
  assert.deepEqual(
    [home.folders(), home.added(), home.core.services.personalStore.get('tides', 'a')],
    [[], [], undefined],
  );
});

test('a runbook of others guides agents from "Add it" on, in the place of the one that it replaces', async (t) => {
  const home = await PluginHome.open(t);
  const lines: string[] = [];
  const listen = () =>
    home.core.events.subscribe((channel, event) => {
      if (channel === 'amx:event' && event.type === 'personalized') lines.push(event.text);
    });
  listen();
  const naming = { pattern: '^SHOP-', message: 'Begin with SHOP-.', compose: 'SHOP-0 {summary}' };
  const files = {
    'runbook.json': runbookJson({ steerwright: 's.md', naming, panels: ['tides', 'code'] }),
    's.md': '# Our names',
    'tides/manifest.json': JSON.stringify({ title: 'Tides', reads: ['tasks.board'], changes: ['theme'] }),
    'tides/panel.tsx': PAGE,
    'code/panel.tsx': PAGE,
    'code/server.ts': 'export default {};',
  };
  assert.match(
    await home.install('ours', {}, files),
    /^A card asks the user whether to add the runbook "Our names"/,
  );
  assert.match(
    home.card('ours'),
    /work by what it says.*Turns off Commit and PR naming You can turn it back on.*panels.* Tides Reads your tasks .*Changes Theme /,
  );
  const runbooks = () => home.core.services.runbooks;
  assert.equal(runbooks().naming()?.compose, 'chore: {summary}');
  assert.doesNotMatch(runbooks().steerwright().text, /# Our names/);

  await home.press('ours', 'add');
  assert.deepEqual(lines, ['added "Our names", a runbook by Mara; Commit and PR naming off']);
  assert.equal(runbooks().naming()?.compose, 'SHOP-0 {summary}');
  assert.match(runbooks().steerwright().text, /# Our names/);
  const { personalExtensions } = home.core.services;
  await personalExtensions.refresh();
  const shown = () =>
    personalExtensions.snapshot.extensions.map(({ id, runbook, frame }) => [id, runbook, frame !== null]);
  assert.deepEqual(shown(), [
    ['ours-tides', 'ours', true],
    ['ours-code', 'ours', false],
  ]);
  assert.match(personalExtensions.snapshot.refused[0]?.reason ?? '', /^it ships server code \(server\.ts\)/);
  runbooks().set('ours', false);
  await personalExtensions.refresh();
  assert.deepEqual([shown(), runbooks().naming()], [[], undefined]);

  await home.restart(t);
  listen();
  assert.equal(runbooks().list().at(-1)?.source, 'installed');
  const { homePlugins } = home.core.services;
  assert.equal(await homePlugins.removeRunbook('testing'), 'That added runbook is not available.');
  assert.match(await home.install('ours', {}, files), /^A card asks/);
  assert.doesNotMatch(home.card('ours'), /Turns off/, 'it is off, and a new version stays so');
  await home.press('ours', 'add');
  assert.equal(lines.at(-1), 'added "Our names", a runbook by Mara');
  assert.equal(runbooks().isOn('ours'), false);
  assert.match(await homePlugins.removeRunbook('ours'), /^The runbook was removed/);
  assert.deepEqual([lines.at(-1), home.folders()], ['removed "Our names", a runbook by Mara', []]);

  runbooks().set('naming', true);
  const plain = { ...files, 'runbook.json': runbookJson({ steerwright: 's.md' }) };
  await home.install('ours', {}, plain);
  await home.press('ours', 'add');
  assert.equal(runbooks().isOn('ours'), true, 'it is another one than the one that was off');
  await home.install('ours', {}, files);
  assert.match(home.card('ours'), /Turns off Commit and PR naming/, 'a new version can begin to name things');
  await home.press('ours', 'add');
  assert.equal(lines.at(-1), 'added "Our names", a runbook by Mara; Commit and PR naming off');
  assert.equal(runbooks().isOn('naming'), false);
});

test('what is refused or not agreed to leaves nothing', async (t) => {
  const home = await PluginHome.open(t);
  mkdirSync(join(home.folder, 'fleet/personal/clock'), { recursive: true });
  const refusals: readonly (readonly [
    manifest: object,
    words: RegExp,
    files?: Readonly<Record<string, string>>,
  ])[] = [
    [{ id: '../x' }, /Its id "\.\.\/x" can't be used/],
    [{ id: '' }, /Its id "" can't be used/],
    [{ id: 'now' }, /none of the app's own/],
    [{ id: 'clock' }, /already taken/],
    [{ order: 'first' }, /manifest\.json can't be read/],
    [{}, /holds neither a panel nor a runbook/, {}],
    [{}, /runbook\.json, id: /, { 'runbook.json': '{}' }],
    [{}, /already taken by another runbook/, { 'runbook.json': runbookJson({ id: 'testing' }) }],
    [
      {},
      /must stay inside their folder/,
      { 'runbook.json': runbookJson({ steerwright: '../../secret.md' }) },
    ],
    [{}, /panel\.tsx:1 \[emoji\]/, { 'panel.tsx': "export default () => '🎉';" }],
    [
      {},
      /panel\.tsx:1 \[emoji\]/,
      { 'runbook.json': runbookJson({ panels: ['tides'] }), 'tides/panel.tsx': "export default () => '🎉';" },
    ],
    [{}, /It can't be drawn: .*lodash/s, { 'panel.tsx': "import 'lodash';" }],
  ];
  for (const [number, [manifest, words, files]] of refusals.entries()) {
    assert.match(await home.install(`bad-${number}`, manifest, files), words);
  }
  assert.deepEqual([home.folders(), home.core.services.cards.snapshot()], [[], []]);

  await home.install('tides', { id: 'tides' });
  assert.match(await home.install('elsewhere', { id: 'tides' }), /already taken/);
  home.core.services.cards.hostCards.withdrawHostCard(consentCardId('tides'), 'a test');
  await home.restart(t);
  assert.deepEqual(home.folders(), []);
  assert.match(await home.install('elsewhere', { id: 'tides' }), /^A card asks/);
  await home.press('tides', 'add');
  assert.match(await home.install('tides', { id: 'tides' }), /already taken/);
});

test('whoever holds an id keeps it, with what its panel kept', async (t) => {
  const home = await PluginHome.open(t);
  const { personalStore, personalExtensions, panelBuilding, paths } = home.core.services;
  const own = (id: string) => write(join(paths.personalWorkspaceDir, `${id}/panel.tsx`), PAGE);
  const shown = () => personalExtensions.snapshot.extensions.map(({ id, source }) => [id, source]);
  await panelBuilding.workspaceProject();
  await home.install('clock', { id: 'clock', storage: { kv: { maxBytes: 64 } } });
  own('clock');
  personalStore.set('clock', 'zone', 'Asia/Tokyo');
  const pressed = await home.press('clock', 'add');
  assert.match(('refusal' in pressed && pressed.refusal) || '', /already taken by another panel/);
  assert.deepEqual([home.added(), personalStore.get('clock', 'zone')], [[], 'Asia/Tokyo']);

  await home.install('tides', { id: 'tides' });
  await home.press('tides', 'add');
  panelBuilding.beginLiveTask('t1');
  own('tides');
  await panelBuilding.place('t1');
  await panelBuilding.endLiveTask('t1');
  assert.deepEqual(shown(), [
    ['clock', 'yours'],
    ['tides', 'installed'],
  ]);
  assert.match(
    await home.install('tides', { id: 'tides' }),
    /^A card asks/,
    'a new version of it still comes',
  );
  await personalExtensions.remove('tides');
  assert.deepEqual(shown(), [
    ['clock', 'yours'],
    ['tides', 'yours'],
  ]);

  await home.install('ours', {}, { 'runbook.json': runbookJson({ panels: ['sun'] }), 'sun/panel.tsx': PAGE });
  await home.press('ours', 'add');
  await personalExtensions.refresh();
  assert.match(await home.install('sun', { id: 'ours-sun' }), /already taken/);
  own('ours-sun');
  await personalExtensions.refresh();
  assert.deepEqual(shown().at(-1), ['ours-sun', 'installed']);
});

test('a token in an address reaches the host that asks for it, and no card', async (t) => {
  const home = await PluginHome.open(t);
  const asked: string[] = [];
  t.mock.method(PluginFetcher.prototype, 'fetch', async ({ spec, workDir }: PluginFetchRequest) => {
    asked.push(spec);
    write(join(workDir, 'files/panel.tsx'), PAGE);
    return [{ path: 'panel.tsx', bytes: Buffer.from(PAGE) }];
  });
  // The same place both times, so the second takes the place of the first.
  for (const token of ['first', 'second']) {
    const spec = `https://me:${token}@git.example/tides.git`;
    const { text } = await home.core.services.homePlugins.install({ source: 'git', spec });
    assert.match(text, /^A card asks/);
    assert.equal(asked.at(-1), spec);
    assert.match(home.card('tides'), /From https:\/\/git\.example\/tides\.git /);
  }
});
