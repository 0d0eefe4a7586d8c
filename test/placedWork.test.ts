import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { startConnection } from '../src/main/link/startConnection.ts';
import { taskStatusOf } from '../src/shared/taskWords/taskPresentation.ts';
import { GitHub } from './standins/github/github.ts';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { harbourHome } from './standins/harbourHome.ts';
import type { ModelAnswer, ModelRequest, ModelServer } from './standins/modelServer.ts';
import { passGrace } from './standins/passGrace.ts';
import { saveAccounts } from './standins/savedAccounts.ts';
import { testFolder } from './standins/testCore.ts';
import { WorkComputer } from './standins/workComputer.ts';

const PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==';

/** Another computer, with an account of its own at the same model server, whose user has signed in to GitHub with git. */
function computer(t: TestContext, server: ModelServer, key: string): WorkComputer {
  const own = testFolder(t);
  const there = new WorkComputer(t, own);
  const signIns = join(own, '.git-credentials');
  writeFileSync(signIns, `https://ada:${key}@github.com\n`);
  git(own, 'config', '--global', 'credential.helper', `store --file=${signIns}`);
  mkdirSync(join(there.dir, 'auth'), { recursive: true });
  const providers = { xai: { baseUrl: `${server.url}/v1` } };
  writeFileSync(join(there.dir, 'auth', 'models.json'), JSON.stringify({ providers }));
  saveAccounts(there.dir, [{ id: 'There', providerId: 'xai', key: 'key-there' }]);
  return there;
}

test('work on another computer comes home as if it had been done here, also when that one goes down', async (t) => {
  const { home, server, folder } = await harbourHome(t);
  const { tasks, repoRegistry, supervisor, deviceLink, cards, forgeSignIns } = home.core.services;
  const connection = await startConnection(home.core, { userDataDir: folder, packaged: false });
  t.after(() => connection.close());
  const projects = repositoriesFolder('', t);
  const github = await GitHub.start(t);
  const key = github.account('ada');
  const there = computer(t, server, key);
  const { device, run: first } = await there.join(home.core);
  await home.until(() => deviceLink.inReach(device.id));

  const origin = repository(join(projects, 'origin'), { 'light.txt': 'It stands still.\n' });
  const path = join(projects, 'harbour');
  git(projects, 'clone', '-q', origin, path);
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  await repoRegistry.configure(repo.id, { delivery: 'local-only' });
  await home.core.dispatch('amx:devices:runs-on', [repo.id, device.id]);

  const use = (name: string, args: object): ModelAnswer => ({ calls: [{ name, args: { ...args } }] });
  const bash = (command: string) => use('bash', { command });
  const read: string[] = [];
  const [began, steered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const land = { id: 'land', label: 'Put it in', default: true, effect: { kind: 'settle', mode: 'land' } };
  const body = '<p>It turns.</p><img src="light.png" alt="The light">';
  const answers: ((request: ModelRequest) => ModelAnswer | Promise<ModelAnswer>)[] = [
    () =>
      bash(`echo It turns. > light.txt; echo ${PNG} | base64 -d > light.png; git add .; git commit -qm Turn`),
    async () => {
      began.resolve();
      await steered.promise;
      return use('note_progress', { text: 'The light turns.' });
    },
    () => use('report', { text: 'The light turns now.', finished: true }),
    () => use('emit_card', { id: 'done', title: 'The light turns', body, actions: [land] }),
    () => 'It turns.',
  ];
  server.otherwise = async (request) => {
    if (!request.tools.includes('bash')) return 'Noted.';
    read.push(request.turns.findLast(({ role }) => role === 'user')?.text ?? '');
    return (await answers.shift()?.(request)) ?? 'Done.';
  };
  const commission = (title: string, more: object) =>
    supervisor.members.intake.commission({ title, intent: { goal: title, userWords: '' }, ...more });

  const { taskId } = await commission('Turn the light', { repoId: repo.id });
  const task = () => tasks.get(taskId) ?? assert.fail();
  await began.promise;
  assert.deepEqual([task().deviceId, task().worktreeDir, task().activity], [device.id, '', 'running']);
  await supervisor.members.steer.steerCrewmate(taskId, 'Keep it dim.', 'captain');
  steered.resolve();
  const cardId = `card-${taskId}-done`;
  await home.until(() => cards.shown(cardId) !== undefined && task().activity === 'idle');
  assert(read.some((text) => text.includes('Keep it dim.')));
  const reports = tasks.timeline(taskId).filter(({ kind }) => kind === 'report');
  assert.deepEqual(
    reports.map(({ text }) => text),
    ['The light turns now.'],
  );
  const [picture = assert.fail()] = cards.shown(cardId)?.pictures ?? [];
  const kept = join(folder, 'crewmates', taskId);
  assert(existsSync(join(kept, 'card-pictures', `${picture.id}.png`)));
  await home.press(cardId, 'land');
  await home.until(() => task().status === 'done');
  assert.equal(readFileSync(join(path, 'light.txt'), 'utf8'), 'It turns.\n');
  assert.match(readFileSync(task().sessionFile ?? '', 'utf8'), /Keep it dim/);
  await home.until(() => !existsSync(join(there.dir, 'worktrees', taskId)));

  const web = github.make('acme/web', { private: true, members: { ada: 'write' } });
  await forgeSignIns.signInWithKey({ kind: 'github', address: 'github.com', key });
  const hosted = await repoRegistry.setup({ kind: 'clone', origin: 'https://github.com/acme/web.git' });
  await repoRegistry.configure(hosted.repo.id, { delivery: 'direct-pr' });
  await home.core.dispatch('amx:devices:runs-on', [hosted.repo.id, device.id]);
  const story = {
    ...{ title: 'fix: steady the meter', why: ['It jumped.'], whatChanged: ['It is averaged.'] },
    ...{ before: ['It showed 12.48, then 12.91.'], after: ['It shows 12.6.'] },
    views: [{ file: 'meter.png', caption: 'The meter at rest', side: 'after' }],
  };
  answers.push(
    () =>
      bash(
        `echo Steady > meter.txt; git add .; git commit -qm Steady; echo ${PNG} | base64 -d > meter.png; git push -q origin HEAD`,
      ),
    () => use('open_change', { title: story.title, body: '' }),
    () => {
      web.check(web.pulls[0]?.headSha ?? '', { name: 'test', conclusion: 'success' });
      return use('show_merge_card', { id: 'meter', story });
    },
  );
  const { taskId: meterId } = await commission('Steady the meter', { repoId: hosted.repo.id });
  const meterCard = `card-${meterId}-meter`;
  const isShown = () => cards.shown(meterCard)?.actions[0]?.id === 'merge';
  await home.until(() => isShown() && tasks.get(meterId)?.activity === 'idle');
  assert.match(web.pulls[0]?.body ?? '', /!\[The meter at rest\]/);
  await home.press(meterCard, 'merge');
  await home.until(() => tasks.get(meterId)?.status === 'done');
  assert.equal(git(web.dir, 'show', 'main:meter.txt'), 'Steady');

  const down = Promise.withResolvers<void>();
  answers.push(
    () => bash('echo Dark > night.txt; git add .; git commit -qm Night'),
    () => {
      down.resolve();
      return new Promise(() => {});
    },
    () => 'The night is dark.',
  );
  const shape = { runs_on_ask: device.id };
  const { taskId: nightId } = await commission('Write of the night', { shape });
  const night = () => tasks.get(nightId) ?? assert.fail();
  await down.promise;
  passGrace(folder);
  first.child.kill('SIGKILL');
  await first.ended;
  await home.until(() => !deviceLink.inReach(device.id));
  const board = await home.core.dispatch('amx:tasks:board', []);
  const [row = assert.fail()] = board.tasks.filter(({ id }) => id === nightId);
  const away = taskStatusOf(row);
  assert.deepEqual([away.outOfReach, row.place?.name], [true, device.name]);
  const second = there.work('run');
  await home.until(() => night().outcome === 'The night is dark.' && night().activity === 'idle');
  assert.match(read.at(-1) ?? '', /^The app restarted while a turn was reading what follows/);

  await home.core.dispatch('amx:devices:remove', [device.id]);
  const [end, words] = await second.ended;
  assert.equal(end, 0);
  assert.match(words, /is in reach.* removed this computer/s);
  assert.equal(git(night().repoDir, 'show', `${night().branch}:night.txt`), 'Dark');
  assert.equal(existsSync(there.dir), false);
});
