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

/** A pull request and a computer's leaving take twice as long again, so they are tried where `AMBROVEX_TEST_KILLS` asks for the long hunt. */
const IS_LONG = process.env.AMBROVEX_TEST_KILLS !== undefined;

type Answer = (request: ModelRequest) => ModelAnswer | Promise<ModelAnswer>;
const use = (name: string, args: object): ModelAnswer => ({ calls: [{ name, args: { ...args } }] });
const bash = (command: string) => use('bash', { command });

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

/** A home, another computer that runs its work, and a way to give it tasks; each model's answers go by a task's title. */
async function twoComputers(t: TestContext) {
  const { home, server, folder } = await harbourHome(t);
  const { tasks, supervisor, deviceLink } = home.core.services;
  const connection = await startConnection(home.core, { userDataDir: folder, packaged: false });
  t.after(() => connection.close());
  const projects = repositoriesFolder('', t);
  const github = await GitHub.start(t);
  const key = github.account('ada');
  const there = computer(t, server, key);
  const { device, run } = await there.join(home.core);
  await home.until(() => deviceLink.inReach(device.id));

  const read: string[] = [];
  const answers = new Map<string, Answer[]>();
  server.otherwise = async (request) => {
    if (!request.tools.includes('bash')) return 'Noted.';
    read.push(request.turns.findLast(({ role }) => role === 'user')?.text ?? '');
    const [title = ''] = [...answers.keys()].filter((one) =>
      request.turns.some(({ text }) => text.includes(one)),
    );
    return (await answers.get(title)?.shift()?.(request)) ?? 'Done.';
  };
  const commission = async (title: string, more: object, ...its: Answer[]) => {
    answers.set(title, its);
    const intent = { goal: title, userWords: '' };
    const { taskId } = await supervisor.members.intake.commission({ title, intent, ...more });
    return () => tasks.get(taskId) ?? assert.fail();
  };
  return { home, folder, projects, github, key, there, device, run, read, commission };
}

test('work on another computer comes home as if it had been done here, also when that one is killed', async (t) => {
  const { home, folder, projects, there, device, run, read, commission } = await twoComputers(t);
  const { tasks, repoRegistry, supervisor, deviceLink, cards } = home.core.services;
  const origin = repository(join(projects, 'origin'), { 'light.txt': 'It stands still.\n' });
  const path = join(projects, 'harbour');
  git(projects, 'clone', '-q', origin, path);
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  await repoRegistry.configure(repo.id, { delivery: 'local-only' });
  await home.core.dispatch('amx:devices:runs-on', [repo.id, device.id]);

  const [began, steered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const down = Promise.withResolvers<void>();
  const land = { id: 'land', label: 'Put it in', default: true, effect: { kind: 'settle', mode: 'land' } };
  const body = '<p>It turns.</p><img src="light.png" alt="The light">';
  const light = await commission(
    'Turn the light',
    { repoId: repo.id },
    () =>
      bash(`echo It turns. > light.txt; echo ${PNG} | base64 -d > light.png; git add .; git commit -qm Turn`),
    async () => {
      began.resolve();
      await steered.promise;
      return use('note_progress', { text: 'The light turns.' });
    },
    () => {
      down.resolve();
      return new Promise(() => {});
    },
    () => use('report', { text: 'The light turns now.', finished: true }),
    () => use('emit_card', { id: 'done', title: 'The light turns', body, actions: [land] }),
    () => 'It turns.',
  );
  const { id } = light();
  await began.promise;
  assert.deepEqual([light().deviceId, light().worktreeDir, light().activity], [device.id, '', 'running']);
  await supervisor.members.steer.steerCrewmate(id, 'Keep it dim.', 'captain');
  steered.resolve();
  await down.promise;

  passGrace(folder);
  run.child.kill('SIGKILL');
  await run.ended;
  await home.until(() => !deviceLink.inReach(device.id));
  const board = await home.core.dispatch('amx:tasks:board', []);
  const [row = assert.fail()] = board.tasks.filter((task) => task.id === id);
  assert.deepEqual([taskStatusOf(row).outOfReach, row.place?.name], [true, device.name]);
  there.work('run');
  const cardId = `card-${id}-done`;
  await home.until(() => cards.shown(cardId) !== undefined && light().activity === 'idle');
  assert(read.some((text) => text.includes('Keep it dim.')));
  assert(read.some((text) => text.startsWith('The app restarted while a turn was reading what follows')));
  const reports = tasks.timeline(id).filter(({ kind }) => kind === 'report');
  assert.deepEqual(
    reports.map(({ text }) => text),
    ['The light turns now.'],
  );
  const [picture = assert.fail()] = cards.shown(cardId)?.pictures ?? [];
  assert(existsSync(join(folder, 'crewmates', id, 'card-pictures', `${picture.id}.png`)));
  await home.press(cardId, 'land');
  await home.until(() => light().status === 'done');
  assert.equal(readFileSync(join(path, 'light.txt'), 'utf8'), 'It turns.\n');
  assert.match(readFileSync(light().sessionFile ?? '', 'utf8'), /Keep it dim/);
});

test('a pull request from another computer is merged from here, and what else it holds comes home before it leaves', {
  skip: !IS_LONG,
}, async (t) => {
  const { home, github, key, there, device, run, commission } = await twoComputers(t);
  const { repoRegistry, forgeSignIns, cards } = home.core.services;
  const web = github.make('acme/web', { private: true, members: { ada: 'write' } });
  await forgeSignIns.signInWithKey({ kind: 'github', address: 'github.com', key });
  const { repo } = await repoRegistry.setup({ kind: 'clone', origin: 'https://github.com/acme/web.git' });
  await repoRegistry.configure(repo.id, { delivery: 'direct-pr' });
  await home.core.dispatch('amx:devices:runs-on', [repo.id, device.id]);
  const story = {
    ...{ title: 'fix: steady the meter', why: ['It jumped.'], whatChanged: ['It is averaged.'] },
    ...{ before: ['It showed 12.48, then 12.91.'], after: ['It shows 12.6.'] },
    views: [{ file: 'meter.png', caption: 'The meter at rest', side: 'after' }],
  };
  const meter = await commission(
    'Steady the meter',
    { repoId: repo.id },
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
  const card = `card-${meter().id}-meter`;
  await home.until(() => cards.shown(card)?.actions[0]?.id === 'merge' && meter().activity === 'idle');
  assert.match(web.pulls[0]?.body ?? '', /!\[The meter at rest\]/);
  await home.press(card, 'merge');
  await home.until(() => meter().status === 'done');
  assert.equal(git(web.dir, 'show', 'main:meter.txt'), 'Steady');
  await home.until(() => !existsSync(join(there.dir, 'worktrees', meter().id)));

  const night = await commission(
    'Write of the night',
    { shape: { runs_on_ask: device.id } },
    () => bash('echo Dark > night.txt; git add .; git commit -qm Night'),
    () => 'The night is dark.',
  );
  await home.until(() => night().outcome === 'The night is dark.' && night().activity === 'idle');
  await home.core.dispatch('amx:devices:remove', [device.id]);
  const [end, words] = await run.ended;
  assert.equal(end, 0);
  assert.match(words, /is in reach.* removed this computer/s);
  assert.equal(git(night().repoDir, 'show', `${night().branch}:night.txt`), 'Dark');
  assert.equal(existsSync(there.dir), false);
});
