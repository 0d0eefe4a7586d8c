import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { test } from 'node:test';
import { commit, git, repositoriesFolder, repository, write } from '../../../test/standins/gitRepos.ts';
import { testCore, testFolder, testHost } from '../../../test/standins/testCore.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { RepoSetupSpec } from '../../shared/records/repo.ts';
import { startCore } from '../index.ts';
import { openInMemoryDatabase } from '../storage/database.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import { RepoStore } from '../storage/repoStore.ts';
import { SettingsStore } from '../storage/settings/settingsStore.ts';
import { TaskService } from '../tasks/taskService.ts';
import { renderWake } from '../wakes/renderWake.ts';
import type { TypedWake } from '../wakes/wake.ts';
import { ProjectChanges } from './projectChanges.ts';
import { RepoRegistry } from './repoRegistry.ts';

const folder = repositoriesFolder();
const source = repository(join(folder, 'from', 'web.git'));
const FILED = { prompt: '', title: 'Fix it' };

/** A registry over a record of its own. */
function projects(name: string) {
  const root = join(folder, name);
  const code = join(root, 'code');
  const fleetDir = join(root, 'fleet');
  mkdirSync(code, { recursive: true });
  const db = openInMemoryDatabase();
  const repos = new RepoStore(db);
  const tasks = new TaskService({ db, repos, now: () => 5 });
  const events: ZwEvent[] = [];
  /** The repositories whose open changes were settled first. */
  const settled: string[] = [];
  const wakes: TypedWake[] = [];
  const emit = (event: ZwEvent) => events.push(event);
  const open = () =>
    new RepoRegistry({
      repos,
      tasks,
      settings: new SettingsStore(db),
      fleetDir,
      worktreesDir: join(root, 'worktrees'),
      emit,
      now: () => 5,
      signal: new AbortController().signal,
      beforeDelivery: async ({ id }) => void settled.push(id),
      knownHosts: () => [],
      freshSignIn: async () => {},
    });
  const registry = open();
  const changes = new ProjectChanges({
    registry,
    repos,
    tasks,
    emit,
    raiseCard: () => {},
    tell: (wake) => wakes.push(wake),
  });
  const keyOf = (id: string) => tasks.projects.forRepo(id)?.key;
  return { settled, code, fleetDir, registry, open, tasks, changes, events, wakes, keyOf };
}

const isLink = (path: string) => lstatSync(path).isSymbolicLink();

test('a plain folder becomes a repository whose files nobody touched, and comes back as it was after a removal', async () => {
  const { code, fleetDir, registry, tasks, changes, events, keyOf } = projects('adopt');
  const path = join(code, 'Web Shop');
  write(join(path, 'notes.txt'), 'mine');
  const { repo, ...answer } = await registry.setup({ kind: 'adopt', path });
  assert.deepEqual(answer, { created: true, initializedGit: true, createdInitialCommit: true });
  assert.deepEqual(
    [repo.name, repo.path, repo.delivery, repo.autonomy, repo.host, keyOf(repo.id)],
    ['Web Shop', path, 'local-only', false, null, 'WS'],
  );
  assert.equal(git(path, 'status', '--short'), '?? notes.txt');
  assert.equal(git(path, 'show', '--stat', '--format=%an <%ae>'), 'Ambrovex <app@ambrovex.invalid>');
  assert.equal(realpathSync(join(fleetDir, 'Web Shop')), path);
  assert.equal((await registry.setup({ kind: 'adopt', path: join(path, '.') })).created, false);

  const task = tasks.create({ id: 't1', repoId: repo.id, ...FILED });
  await assert.rejects(changes.remove(repo.id), /Web Shop still has a task that isn't closed: .*WS-1/);
  tasks.close(task.id, { status: 'done', reason: 'finished', actor: 'captain' });
  assert.deepEqual(await changes.remove(repo.id), { id: repo.id, name: 'Web Shop' });
  assert.deepEqual(
    [registry.list(), readdirSync(fleetDir), readdirSync(path)],
    [[], [], ['.git', 'notes.txt']],
  );
  assert.notEqual(tasks.projects.byKey('WS')?.archivedAt, null);
  await assert.rejects(changes.remove(repo.id), /That project is not here\. It may already be removed\./);

  const again = await registry.setup({ kind: 'adopt', path });
  assert.deepEqual([again.created, again.repo.id, keyOf(again.repo.id)], [true, repo.id, 'WS']);
  assert.equal(tasks.projects.byKey('WS')?.archivedAt, null);
  assert.deepEqual(
    events.flatMap((event) => (event.type === 'repo_setup' ? event.kind : [])),
    ['adopt', 'remove', 'adopt'],
  );
});

test('what can’t be set up is refused before anything is made, by the check as by the setup', async () => {
  const { code, fleetDir, registry } = projects('refused');
  const { repo } = await registry.setup({ kind: 'init', name: 'Alpha' });
  assert.equal(isLink(repo.path), false);
  const outside = repository(join(code, 'outside'), { 'part/file': 'x' });
  await registry.setup({ kind: 'adopt', path: join(code, 'outside'), name: 'linked' });
  const outer = repository(join(code, 'outer'), { 'part/file': 'x' });
  git(folder, 'init', '-q', '--bare', join(code, 'bare'));
  mkdirSync(join(repo.path, 'src'));
  const fleet = /is already inside the fleet root; it needs no adoption\.$/;
  const name = /can't be a project's name/;
  const cases: readonly [RepoSetupSpec, RegExp][] = [
    [{ kind: 'init', name: 'B', project: 'ALP', key: 'B' }, /gets a task key of its own, never both\.$/],
    [{ kind: 'init', name: 'B', project: 'XYZ' }, /^Error: No project has the task key XYZ\.$/],
    [{ kind: 'init', name: 'B', project: 'scr' }, /Scratch takes no repository\./],
    [{ kind: 'init', name: 'B', key: 'alp' }, /Alpha has the task key ALP already/],
    [{ kind: 'init', name: 'alpha' }, /named alpha already/],
    [{ kind: 'init', name: '../up' }, name],
    [{ kind: 'init', name: '..' }, name],
    [{ kind: 'clone', origin: source, name: 'a/b' }, name],
    [{ kind: 'clone', origin: 'https://host.test/x/..' }, name],
    [
      { kind: 'clone', origin: 'https://me:pass@github.com/a/b' },
      /holds a password or a key.*sign in to GitHub/,
    ],
    [{ kind: 'adopt', path: fleetDir }, fleet],
    [{ kind: 'adopt', path: join(fleetDir, 'linked') }, fleet],
    [{ kind: 'adopt', path: join(repo.path, 'src') }, fleet],
    [{ kind: 'adopt', path: join(outside, 'part') }, fleet],
    [{ kind: 'adopt', path: join(fleetDir, 'personal') }, /There is no folder/],
    [
      { kind: 'adopt', path: join(outer, 'part') },
      /is a part of the repository in .*outer\. Add that folder/,
    ],
    [{ kind: 'adopt', path: join(code, 'bare') }, /without files to work on/],
    [{ kind: 'adopt', path: 'relative' }, /There is no folder relative/],
  ];
  const before = [readdirSync(fleetDir), readdirSync(code)];
  for (const [spec, words] of cases) {
    await assert.rejects(registry.check(spec), words, JSON.stringify(spec));
    await assert.rejects(registry.setup(spec), words, JSON.stringify(spec));
  }
  assert.deepEqual([readdirSync(fleetDir), readdirSync(code)], before);
  const personal = await registry.ensurePersonal();
  assert.deepEqual(
    [personal.kind, personal.autonomy, await registry.ensurePersonal()],
    ['personal', true, personal],
  );
  await assert.rejects(registry.setup({ kind: 'adopt', path: personal.path }), fleet);
  await assert.rejects(registry.unregister(personal.id), /neither changed, moved nor removed/);
  assert.equal(registry.list().length, 3);
});

test('a clone takes back the folder that a removed project left, and passes over everybody else’s', async () => {
  const { settled, code, fleetDir, registry, changes } = projects('clone');
  write(join(fleetDir, 'web', 'mine.txt'), 'mine');
  const [first, second] = await Promise.all([
    registry.setup({ kind: 'clone', origin: source }),
    registry.setup({ kind: 'clone', origin: `file://${source}/` }),
  ]);
  assert.deepEqual([first.created, second.created, first.leftFolder], [true, false, undefined]);
  assert.equal(first.repo.path, join(fleetDir, 'web-2'));
  assert.equal(git(first.repo.path, 'log', '--format=%s'), 'Change files');
  await registry.configure(first.repo.id, { name: 'Renamed' });
  assert.deepEqual(await registry.check({ kind: 'clone', origin: source }), { existing: registry.list()[0] });
  assert.equal((await registry.setup({ kind: 'adopt', path: first.repo.path })).created, false);
  await changes.remove(first.repo.id);
  assert.deepEqual(settled, [first.repo.id], 'what is open of it on its host ends first');
  write(join(fleetDir, '.other.ambrovex-clone', 'part'), '');
  await registry.clearCutOffClones();
  assert.deepEqual(readdirSync(fleetDir), ['web', 'web-2']);

  await registry.setProjectsFolder(code);
  const spec = { kind: 'clone', origin: source } as const;
  const left = { name: 'web-2', origin: source, leftFolder: first.repo.path };
  assert.deepEqual(await registry.check(spec), left);
  assert.equal((await registry.setup(spec)).leftFolder, first.repo.path);
  assert.equal(isLink(first.repo.path), false);
  await assert.rejects(
    registry.setup({ kind: 'clone', origin: join(folder, 'nowhere') }),
    /nowhere could not be cloned\. repository '.*' does not exist/,
  );
  assert.deepEqual([registry.list().length, readdirSync(code)], [1, []]);
});

test('a host that hides a repository is told apart from an address that leads nowhere', async (t) => {
  const { registry, fleetDir } = projects('hidden');
  const server = createServer((request, response) => {
    const status = request.url?.startsWith('/acme/private') ? 401 : 500;
    response.writeHead(status, { 'www-authenticate': 'Basic' }).end();
  }).listen(0, '127.0.0.1');
  t.after(() => server.close());
  await once(server, 'listening');
  const address = server.address();
  assert(typeof address === 'object' && address !== null);
  const host = `http://127.0.0.1:${address.port}`;
  const clone = (path: string) => registry.setup({ kind: 'clone', origin: `${host}/${path}` });
  await assert.rejects(
    clone('acme/private'),
    /127\.0\.0\.1 did not let the app read this repository.*sign in/,
  );
  await assert.rejects(clone('acme/broken'), /acme\/broken could not be cloned\..*500/);
  assert.deepEqual([registry.list(), readdirSync(fleetDir)], [[], []]);
});

test('a folder that is added twice at once, by two of its paths, is one project', async () => {
  const { code, registry } = projects('twice');
  mkdirSync(join(code, 'shop '));
  symlinkSync(join(code, 'shop '), join(code, 'link'));
  const added = await Promise.all(
    ['shop ', 'link', 'shop /'].map((path) => registry.setup({ kind: 'adopt', path: `${code}/${path}` })),
  );
  assert.deepEqual(added.map(({ created }) => created).toSorted(), [false, false, true]);
  assert.equal(registry.list().length, 1);
});

test('new projects go in the chosen folder, which is never made anew', async () => {
  const { code, fleetDir, registry, open } = projects('chosen');
  assert.deepEqual(registry.projectsFolder(), { path: fleetDir, custom: false });
  write(join(code, 'web', 'mine.txt'), 'mine');
  await registry.setProjectsFolder(code);
  await assert.rejects(registry.setup({ kind: 'init', name: 'web' }), /code\/web already exists/);
  const { repo } = await registry.setup({ kind: 'clone', origin: source, name: 'web' });
  assert.deepEqual([repo.name, repo.path], ['web-2', join(code, 'web-2')]);
  assert.equal(realpathSync(join(fleetDir, 'web-2')), repo.path);
  const renamed = await registry.configure(repo.id, { name: 'Shop', scope: 'The shop.\nNot the blog.' });
  assert.deepEqual([renamed.path, readdirSync(fleetDir)], [repo.path, ['Shop']]);
  await registry.configure(repo.id, { name: 'SHOP' });
  assert.deepEqual(readdirSync(fleetDir), ['SHOP']);
  await registry.configure(repo.id, { autonomy: true, requireChecks: false });
  const reopened = open().get(repo.id);
  assert.deepEqual([reopened?.scope, reopened?.noChecks], ['The shop.\nNot the blog.', { at: 5 }]);
  const cleared = await registry.configure(repo.id, { scope: null, requireChecks: true });
  assert.deepEqual([cleared.scope, cleared.noChecks], [null, undefined]);

  // What a change that was cut off leaves in the app's own folder takes nobody's name.
  symlinkSync(join(code, 'gone'), join(fleetDir, 'next'));
  assert.equal((await registry.setup({ kind: 'init', name: 'next' })).repo.path, join(code, 'next'));
  rmSync(code, { recursive: true });
  const gone = `The folder chosen for new projects, ${code}, is not there.`;
  await assert.rejects(registry.setup({ kind: 'init', name: 'lost' }), { message: gone });
  assert.equal(existsSync(code), false);
  await registry.setProjectsFolder(null);
  assert.equal((await registry.setup({ kind: 'init', name: 'lost' })).repo.path, join(fleetDir, 'lost'));
});

test('another address leads new work there, and a task’s copy goes on pushing where it did', async () => {
  const { registry, fleetDir } = projects('address');
  const { repo } = await registry.setup({ kind: 'clone', origin: source });
  const copy = join(fleetDir, '..', 'worktrees', 't1');
  git(repo.path, 'worktree', 'add', '-q', '-b', 'zw/task-t1', copy, 'main');
  const address = 'https://captain@bitbucket.org/acme/web.git';
  const moved = await registry.configure(repo.id, { origin: address });
  assert.deepEqual(
    [moved.origin, moved.host],
    ['https://bitbucket.org/acme/web.git', { kind: 'bitbucket', name: 'bitbucket.org' }],
  );
  assert.equal(git(repo.path, 'remote', 'get-url', 'origin'), address);
  const remote = git(copy, 'config', 'branch.zw/task-t1.remote');
  assert.equal(git(copy, 'remote', 'get-url', remote), source);
  assert.throws(() => registry.setRunsOn('nobody', null), /not here/);
  const withKey = { name: 'Renamed', origin: 'https://me:pass@github.com/a/b' };
  await assert.rejects(registry.configure(repo.id, withKey), /holds a password/);
  assert.equal(registry.get(repo.id)?.name, 'web', 'a refusal changes nothing');
  const local = await registry.setup({ kind: 'init', name: 'Local' });
  assert.throws(() => registry.setRunsOn(local.repo.id, 'mini'), /^Error: Local: Kept on this computer only/);
  rmSync(local.repo.path, { recursive: true });
  await assert.rejects(registry.configure(local.repo.id, { origin: address }), /There is no folder/);
});

test('repositories share a project, leave it with their open tasks, and find their own again', async () => {
  const { registry, tasks, changes, keyOf } = projects('several');
  const { repo: web } = await registry.setup({ kind: 'init', name: 'Web' });
  const { repo: api } = await registry.setup({ kind: 'init', name: 'Api', project: 'web' });
  const { repo: docs } = await registry.setup({ kind: 'init', name: 'Docs' });
  assert.deepEqual([keyOf(api.id), keyOf(docs.id)], ['WEB', 'DOC']);
  const shared = await registry.renameProject(web.projectId, 'Platform');
  assert.deepEqual(shared, { id: web.projectId, name: 'Platform', was: 'Web' });

  const task = (id: string) => tasks.get(id);
  tasks.create({ id: 'a', repoId: api.id, ...FILED });
  tasks.create({ id: 'd', repoId: docs.id, ...FILED });
  assert.throws(
    () => tasks.moves.toProject('d', web.projectId, 'captain'),
    /several repositories.*\(Web\).*\(Api\)/,
  );
  tasks.moves.toProject('d', api.id, 'captain');
  assert.deepEqual([task('d')?.key, task('d')?.repoId], ['WEB-2', api.id]);
  tasks.setParent('d', 'a', 'captain');

  // A part whose repository stays behind would be split from its parent.
  tasks.moves.toProject('d', web.id, 'captain');
  assert.deepEqual([task('d')?.key, task('d')?.repoId], ['WEB-2', web.id]);
  assert.throws(() => changes.move({ repoIds: [api.id] }), /would stay behind/);
  assert.equal(registry.get(api.id)?.projectId, web.projectId);
  tasks.setParent('d', null, 'captain');

  changes.move({ repoIds: [api.id] });
  assert.deepEqual([keyOf(api.id), task('a')?.key, task('d')?.key], ['API', 'API-1', 'WEB-2']);
  assert.equal(
    tasks.projects.get(web.projectId)?.name,
    'Web',
    'one that is alone gives the project its name',
  );
  changes.move({ repoIds: [api.id], projectId: docs.projectId });
  assert.deepEqual([task('a')?.key, tasks.projects.byKey('API')?.archivedAt], ['DOC-2', 5]);
  assert.throws(() => changes.move({ repoIds: [api.id], projectId: 'scratch' }), /takes no repository/);
});

test('a move that the steerwright proposes waits for the captain’s click, also over a restart', async (t) => {
  const host = testHost(testFolder(t));
  const before = await startCore(host);
  const { repoRegistry, projectChanges, tasks } = before.services;
  const { repo: web } = await repoRegistry.setup({ kind: 'init', name: 'Web' });
  const { repo: api } = await repoRegistry.setup({ kind: 'init', name: 'Api' });
  tasks.create({ id: 'a', repoId: api.id, ...FILED });
  const joined = projectChanges.proposeMove({ repoIds: [api.id], projectId: web.projectId }).cardId ?? '';
  await before.dispose();

  const core = await testCore(t, host);
  const shown = (await core.dispatch('amx:cards:list', [])).find(({ id }) => id === joined);
  assert.match(shown?.body ?? '', /Api: Api → Web.*1 task moves along and gets a new key: .*API-1/);
  await core.dispatch('amx:cards:act', [joined, 'apply-move', 'chrome']);
  assert.equal(core.services.tasks.get('a')?.key, 'WEB-1');
  const back = core.services.projectChanges.proposeMove({ repoIds: [api.id] }).cardId ?? '';
  const [card] = await core.dispatch('amx:cards:list', []);
  assert.match(card?.body ?? '', /Api: Web → Its own project again \(API\)/);
  await core.dispatch('amx:cards:act', [back, 'decline', 'chrome']);
  assert.equal(core.services.tasks.get('a')?.key, 'WEB-1');
  const told = core.services.inbox.allFor(STEERWRIGHT_RECIPIENT).map(renderWake);
  assert.deepEqual(told, [
    '[zw-op] Api moved to the project "Web". Its open tasks have keys of that project now.',
    '[zw-op] the captain chose not to move Api to a project of its own now.',
  ]);
});

test('the steerwright hears how a setup ended that it asked for', async () => {
  const { code, changes, wakes } = projects('wakes');
  commit(repository(join(code, 'here')), {});
  const heard = async () => {
    while (wakes.length === 0) await new Promise(setImmediate);
    return renderWake(wakes.splice(0)[0] ?? { text: '' });
  };
  await changes.beginSetup({ kind: 'adopt', path: join(code, 'here') });
  assert.equal(await heard(), '[zw-op] the project "here" was added.');
  await changes.beginSetup({ kind: 'clone', origin: join(folder, 'nowhere') });
  assert.match(await heard(), /"nowhere" could not be added, and nothing was registered: .*does not exist/s);
});
