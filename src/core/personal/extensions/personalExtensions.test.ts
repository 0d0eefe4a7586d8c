/*
 * Drives the captain's panels through a temporary workspace with real git and compiled pages, an
 * in-memory database, and a host that refuses to start server modules. Each test makes its own
 * `Panels` and seeds the workspace before it writes panel sources. `start`, `refresh`, the build
 * loop or the watch then acts on them, and the snapshot is what most checks read. Settings, store
 * and folders belong to `Panels`, so they outlive a `restart`, while the extensions and the build
 * loop are made anew.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { write } from '../../../../test/standins/gitRepos.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import type { PersonalExtensionView, PersonalSnapshot } from '../../../shared/panels/snapshot.ts';
import { git } from '../../git/gitProcess.ts';
import { openInMemoryDatabase } from '../../storage/database.ts';
import { SettingsStore } from '../../storage/settings/settingsStore.ts';
import { LiveBuilds } from '../building/liveBuilds.ts';
import { PanelMountsHolder } from '../building/panelMountsHolder.ts';
import { formatPanelLint, lintPanelSources } from '../lint/lintPanelSources.ts';
import { PersonalStore } from '../personalStore.ts';
import { MANAGED_FILES } from '../workspace/managedFiles.ts';
import { PersonalWorkspace } from '../workspace/personalWorkspace.ts';
import type { PanelServerHost } from './panelServers.ts';
import { PersonalExtensions } from './personalExtensions.ts';

/**
 * Each start rejects, so a panel with a compiled server module shows an error of stage `server`.
 * That is why the test of the examples expects no error only where `server` is null.
 */
const NO_SERVERS: PanelServerHost = {
  start: () => Promise.reject(new Error('no server runs here')),
  holding: () => null,
  release: () => false,
  subscribe: () => () => {},
  log: () => {},
};
/**
 * The words end up in the compiled page, so other words give another version; the tests tell
 * builds apart by that.
 */
const PAGE = (words: string) => `export default () => <p>${words}</p>;`;

/** The captain's panels over a real workspace, with the build loop; `restart` begins anew over the same folders. */
class Panels {
  readonly dir: string;
  /**
   * Stands in for the app's open tasks: while an id is in here, `remove` refuses the panel that
   * its crewmate builds.
   */
  readonly openTasks = new Set<string>();
  /**
   * Read through a closure at each question, but the snapshot follows a change only at the next
   * `refresh`.
   */
  enabled = true;
  readonly #watch: boolean;
  /**
   * Must be declared before `store`, whose initializer reads it.
   */
  readonly #db = openInMemoryDatabase();
  readonly store = new PersonalStore({ db: this.#db, now: () => 1 });
  readonly workspace: PersonalWorkspace;
  extensions: PersonalExtensions;
  builds: LiveBuilds;

  constructor(t: TestContext, watch = false) {
    this.#watch = watch;
    this.dir = testFolder(t);
    this.workspace = new PersonalWorkspace({
      dir: join(this.dir, 'personal'),
      // The pattern composes commit subjects: `commit('Panels')` is logged as "chore: Panels".
      namingRule: () => ({ pattern: '', message: '', compose: 'chore: {summary}' }),
      lint: async () => '',
    });
    // The order counts: `#build` hands `this.extensions` to the build loop.
    this.extensions = this.#open();
    this.builds = this.#build();
  }

  #open(): PersonalExtensions {
    return new PersonalExtensions({
      workspace: this.workspace,
      cacheRoot: join(this.dir, 'builds'),
      builtFor: '1.0.0',
      enabled: () => this.enabled,
      isOpen: (taskId) => this.openTasks.has(taskId),
      watch: this.#watch,
      ...{ host: NO_SERVERS, store: this.store, now: () => 1 },
    });
  }

  #build(): LiveBuilds {
    const builds = new LiveBuilds({
      settings: new SettingsStore(this.#db),
      mounts: new PanelMountsHolder(),
      ...{ workspace: this.workspace, panels: this.extensions },
      isWorking: () => true,
      placeWaitMs: 1,
    });
    // The two know each other: the loop builds through the extensions, and they ask it which task
    // works on a panel. Without this no panel would count as a draft.
    this.extensions.followLiveTasks(builds);
    return builds;
  }

  /** Answers what windows are shown before anything was compiled. */
  async restart(): Promise<PersonalSnapshot> {
    // Waits for a running build to end, so that the old instance doesn't work on the folders while
    // the new one reads them.
    await this.extensions.dispose();
    this.extensions = this.#open();
    this.builds = this.#build();
    // Not awaited yet: `start` runs up to its first await at once, and by then has told the panels
    // kept from the last launch. With panels off it tells none.
    const built = this.extensions.start();
    const shown = this.extensions.snapshot;
    await built;
    return shown;
  }

  /**
   * Within the body, `write` is the imported helper and not this method.
   */
  write(files: Readonly<Record<string, string>>): void {
    for (const [path, text] of Object.entries(files)) write(join(this.workspace.dir, path), text);
  }

  /**
   * Author and subject of each commit, the newest first.
   */
  log(): Promise<string> {
    return git(this.workspace.dir, ['log', '--format=%an: %s']);
  }
}

test('every folder with an entry file is a panel, and what is wrong with one stays with that one', async (t) => {
  const panels = new Panels(t);
  await panels.workspace.seed();
  panels.write({
    'clock/panel.tsx': PAGE('now'),
    'clock/manifest.json': JSON.stringify({
      title: 'Clock',
      placement: { x: 'left', y: 'top' },
      reads: ['crew.counts'],
    }),
    'broken/panel.tsx': 'export default (',
    'icon/panel.tsx': PAGE('icon'),
    'icon/manifest.json': JSON.stringify({
      title: 'Icon',
      header: [{ name: 'add', title: 'Add', icon: '<svg>' }],
    }),
    'list/panel.tsx': PAGE('list'),
    'list/manifest.json': '[]',
    'torn/panel.tsx': PAGE('torn'),
    'torn/manifest.json': '{ "title": ',
    'odd/panel.tsx': PAGE('odd'),
    'odd/manifest.json/notes.md': 'a folder',
    'older/panel.tsx': PAGE('older'),
    'older/server.ts': 'throw new Error("it ran");',
    'notes/readme.md': 'no panel',
    '.draft/panel.tsx': PAGE('hidden'),
    'activity/panel.tsx': PAGE("the app's own"),
  });
  // As another version of the app keeps it.
  write(join(panels.dir, 'builds/placed.json'), '{"panels":{}}');
  const misnamed = await panels.builds.place('t1');
  // An unexpected success becomes an empty string, which can't match, so it fails here too.
  assert.match(misnamed.ok ? '' : misnamed.reason, /^nothing to place.+The folder "activity" is no panel/);
  await panels.extensions.start();
  const { extensions, drafts } = panels.extensions.snapshot;
  // `icon` errs in its header alone, so `readManifest` keeps the rest, with title and page. `list`
  // is an array, so the issue has an empty path and nothing is kept: the title falls back to the
  // id and no page is built. `odd` has a folder where its manifest belongs, so reading it fails.
  const told = extensions.map(({ id, title, frame, error }) => [id, title, frame !== null, error?.stage]);
  assert.deepEqual(told, [
    ['broken', 'broken', false, 'panel'],
    ['clock', 'Clock', true, undefined],
    ['icon', 'Icon', true, 'manifest'],
    ['list', 'list', false, 'manifest'],
    ['odd', 'odd', false, 'manifest'],
    ['older', 'older', true, 'server'],
    ['torn', 'torn', false, 'manifest'],
  ]);
  assert.deepEqual(drafts, []);
  // The holes pass over `icon`, `list` and `odd`, so this relies on the order checked above.
  const [broken, clock, , , , older, torn] = extensions;
  assert.match(broken?.error?.message ?? '', /^broken\/panel\.tsx:1:/);
  assert.match(torn?.error?.message ?? '', /^torn\/manifest\.json is not JSON: /);
  // Without a manifest, the API of `older` counts as 1 against the present 2. Its server module
  // isn't even compiled, so the throw in it never runs.
  assert.deepEqual([older?.server, older?.paused], [null, { api: 1, serves: [2], asked: false }]);
  assert.match(older?.error?.message ?? '', /set "api": 2 in manifest\.json/);
  panels.extensions.noteUpdateAsked('older');
  assert.equal(panels.extensions.viewOf('older')?.paused?.asked, true);
  const version = clock?.frame?.version ?? '';
  const files = await panels.extensions.pageFiles({ source: 'yours', id: 'clock', version });
  assert.deepEqual([files?.builtFor, files?.files.map(({ path }) => path)], ['1.0.0', ['panel.mjs']]);
  // Folders are looked up by the exact version that windows were told, so a path in its place
  // finds nothing.
  assert.equal(
    await panels.extensions.pageFiles({ source: 'yours', id: 'clock', version: '../clock' }),
    null,
  );

  panels.enabled = false;
  await panels.extensions.refresh();
  assert.deepEqual(panels.extensions.snapshot.extensions, []);
  const answer = await panels.builds.place('t1', 'clock');
  assert.match(answer.ok ? '' : answer.reason, /^panels are turned off/);
});

test('a panel that a crewmate changes keeps its rail as it was until it is placed, also over a restart', async (t) => {
  const panels = new Panels(t);
  await panels.workspace.seed();
  panels.write({ 'clock/panel.tsx': PAGE('one') });
  await panels.workspace.commit('A clock');
  await panels.extensions.start();
  const placed = panels.extensions.snapshot.extensions[0]?.frame?.version;
  panels.builds.beginLiveTask('t1');
  panels.openTasks.add('t1');
  panels.write({ 'clock/panel.tsx': PAGE('two') });
  await panels.extensions.refresh();
  // Committing a turn doesn't place anything: the rail must still show the first version in each
  // round below.
  await panels.builds.commitTurn('t1', 'Two');
  for (const again of ['here', 'after a restart', 'after one without panels']) {
    panels.enabled = again !== 'after one without panels';
    if (again !== 'here') {
      const { extensions } = await panels.restart();
      assert.equal(extensions[0]?.frame?.version, panels.enabled ? placed : undefined);
    }
    if (!panels.enabled) {
      // A build while panels are off must not overwrite what is kept of the rail, or the placed
      // version could not come back here.
      panels.enabled = true;
      await panels.extensions.refresh();
    }
    const { extensions, drafts } = panels.extensions.snapshot;
    assert.deepEqual([extensions.length, extensions[0]?.frame?.version, drafts.length], [1, placed, 1]);
    assert.notEqual(drafts[0]?.frame?.version, placed);
    // The sources have moved on, so the placed page can't be compiled from them again; its output
    // has to survive the clearing at `start`.
    assert.equal(
      existsSync(
        panels.extensions.framePanelDir({ source: 'yours', id: 'clock', version: placed ?? '' }) ?? '',
      ),
      true,
    );
  }
  await assert.rejects(panels.extensions.remove('clock'), /still being built/);
  const answer = await panels.builds.place('t1', 'clock');
  assert.equal(answer.ok && answer.panels[0]?.placed, true);
  const { extensions, drafts } = panels.extensions.snapshot;
  assert.deepEqual(
    [extensions.length, extensions[0]?.frame?.version !== placed, drafts.length],
    [1, true, 0],
  );
});

test('only panels are taken for the work of a crewmate, and none waits for git to be shown', async (t) => {
  const panels = new Panels(t);
  await panels.workspace.seed();
  panels.write({ 'watch/panel.tsx': PAGE('watch') });
  await panels.workspace.commit('A watch');
  panels.builds.beginLiveTask('t1');
  rmSync(join(panels.workspace.dir, 'watch'), { recursive: true });
  panels.write({ 'clock/panel.tsx': PAGE('now'), 'lessons/learner.md': 'Likes chess', 'notes/a.md': 'a' });
  // Without an id, whatever the task changed is looked at: `lessons` and `notes` have no entry
  // file, and `watch` is gone, which leaves `clock`.
  const answer = await panels.builds.place('t1');
  assert.deepEqual(answer.ok && answer.panels.map(({ id, placed }) => [id, placed]), [['clock', true]]);
  await panels.builds.commitTurn('t1', 'A clock');
  // The commit takes every change, not just panels. The test itself wrote no
  // `clock/manifest.json`; it is there by the time the turn is committed.
  assert.deepEqual((await git(panels.workspace.dir, ['show', '--format=', '--name-status'])).split('\n'), [
    ...['A\tclock/manifest.json', 'A\tclock/panel.tsx', 'A\tlessons/learner.md', 'A\tnotes/a.md'],
    'D\twatch/panel.tsx',
  ]);

  // Panels are found by their entry files, so they must show up without a repository as well.
  rmSync(join(panels.workspace.dir, '.git'), { recursive: true });
  panels.write({ 'tides/panel.tsx': PAGE('high') });
  await panels.extensions.refresh();
  assert.deepEqual(
    panels.extensions.snapshot.extensions.map(({ id }) => id),
    ['clock', 'tides'],
  );
});

test("a panel leaves on the captain's word in one commit, and nothing else can be named", async (t) => {
  const panels = new Panels(t);
  await panels.workspace.seed();
  panels.write({ 'clock/panel.tsx': PAGE('now'), 'fresh/panel.tsx': PAGE('new') });
  // Leaves `fresh` out of the commit, which is why its removal below answers `committed: false`.
  await panels.workspace.commit('Panels', ['fresh']);
  await panels.extensions.start();
  const keepsZone = () => panels.store.get('clock', 'zone') !== undefined;
  for (const enabled of [false, true]) {
    panels.enabled = enabled;
    panels.store.set('clock', 'zone', 'Asia/Tokyo');
    // `now` isn't an id that a personal panel can have, so `purge` must leave its store alone.
    panels.store.set('now', 'order', 'newest');
    await panels.extensions.purge();
    assert.deepEqual([keepsZone(), panels.store.get('now', 'order')], [false, 'newest']);
  }
  assert.equal(panels.extensions.snapshot.extensions.length, 2);
  // The rounds above emptied it; set again, it shows that `remove` empties the store too.
  panels.store.set('clock', 'zone', 'Asia/Tokyo');
  // Several of these would resolve to the workspace or its parent if joined to a path. `remove`
  // compares them with the ids of existing panels first.
  for (const id of ['', '.', '..', '.git', 'clock/..', 'tokyo']) {
    await assert.rejects(panels.extensions.remove(id), /There is no panel/);
  }
  assert.deepEqual(await panels.extensions.remove('fresh'), { removed: true, committed: false });
  assert.deepEqual(await panels.extensions.remove('clock'), { removed: true, committed: true });
  assert.deepEqual((await panels.log()).split('\n'), [
    "Ambrovex: chore: remove clock on the captain's word",
    'Ambrovex: chore: Panels',
    'Ambrovex: chore: seed the personal workspace',
  ]);
  assert.deepEqual(
    [panels.extensions.snapshot.extensions, panels.store.get('clock', 'zone')],
    [[], undefined],
  );
  assert.equal(await git(panels.workspace.dir, ['status', '--porcelain']), '');
});

test('the examples that crewmates start from can be built, and break no rule of panels', async (t) => {
  const panels = new Panels(t);
  await panels.workspace.seed();
  const skills = MANAGED_FILES.filter(({ path }) => path.endsWith('.md')).map(({ content }) => content);
  // Takes fenced blocks whose opening line names a path after the language: the first group is
  // that path, the second the text up to the closing fence.
  const examples = skills.flatMap((text) => [...text.matchAll(/^```\w+ (\S+)\n(.*?)^```/gms)]);
  const files = Object.fromEntries(examples.map(([, path = '', text = '']) => [path, text]));
  panels.write(files);
  const compiler = join(import.meta.dirname, '../../../../node_modules/typescript/bin/tsc');
  const { stdout } = spawnSync(process.execPath, [compiler, '-p', panels.workspace.dir], {
    encoding: 'utf8',
  });
  // The compiler prints its complaints to stdout, so an empty output means that the examples
  // type-check.
  assert.equal(stdout, '');
  assert.equal(
    formatPanelLint(lintPanelSources(Object.entries(files).map(([path, text]) => ({ path, text })))),
    '',
  );
  await panels.extensions.refresh();
  const { extensions } = panels.extensions.snapshot;
  // Keeps the loop below from passing on an empty list.
  assert.ok(extensions.length >= 3);
  for (const { id, frame, server, error } of extensions) {
    assert.ok(frame, id);
    if (server === null) assert.equal(error, null, id);
  }
});

test('what is saved in the workspace is built and told by itself', async (t) => {
  const panels = new Panels(t, true);
  await panels.workspace.seed();
  await panels.extensions.start();
  t.after(() => panels.extensions.dispose());
  const told = async (change: () => void) => {
    const { promise, resolve } = Promise.withResolvers<readonly PersonalExtensionView[]>();
    // Subscribed before the change is made, so that a quick build can't be missed. Snapshots
    // without a page are passed over.
    const end = panels.extensions.subscribe(
      ({ extensions }) => extensions.some(({ frame }) => frame) && resolve(extensions),
    );
    change();
    return (await promise.finally(end))[0]?.frame?.version;
  };
  // Nobody calls `refresh` here: the watch has to notice the file.
  const first = await told(() => panels.write({ 'clock/panel.tsx': PAGE('one') }));
  const second = await told(() => panels.write({ 'clock/panel.tsx': PAGE('two') }));
  assert.ok(first && second && first !== second);
});
