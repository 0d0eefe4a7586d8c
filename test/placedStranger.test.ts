import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { crewmateEvidenceDir } from '../src/core/common/paths.ts';
import { errorWords } from '../src/shared/common/errorWords.ts';
import { serveModels } from './standins/crewHome.ts';
import { CrewSessionFactory, settled } from './standins/crewSession.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { LAPTOP, PlacedCrew } from './standins/placedCrew.ts';
import { testFolder } from './standins/testCore.ts';

const MINUTE_MS = 60_000;

test('another computer changes nothing here but by the tools of its own tasks, and nobody is nudged while it is away', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const crew = new PlacedCrew(t);
  serveModels(crew.homeFolder, { url: 'http://127.0.0.1:9' });
  const home = await crew.startHome();
  const factory = new CrewSessionFactory();
  await crew.startSessions(factory);
  crew.link.join();
  const { services } = home.core;
  const { repos, repoRegistry, supervisor, tasks, cards, inbox, paths, workComputers } = services;
  const project = repository(join(repositoriesFolder('', t), 'shop'));
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path: project });
  repos.update(repo.id, { origin: project, runsOn: LAPTOP });
  const { intake, ladder, starting, sessions, watchdog } = supervisor.members;
  const commission = (title: string) =>
    intake.commission({ title, repoId: repo.id, shape: {}, intent: { goal: title, userWords: '' } });
  await workComputers.settled(LAPTOP);
  const { taskId: id, started } = await commission('Sell lamps');
  await started;
  await home.until(() => home.activity(id) === 'running');
  tasks.create({ id: 'own', title: 'Theirs', prompt: '', repoId: repo.id, startPolicy: 'on-request' });

  let calls = 0;
  const ask = (name: string, fields: object, callId = `c${++calls}`, task = id): Promise<string> =>
    crew.link.device
      .invoke(`amx:work:${name}`, [{ task, callId, ...fields }])
      .then((answer) => JSON.stringify(answer), errorWords);
  const yes = { id: 'yes', label: 'Yes' };
  const card = (more: object) => ({
    card: { title: 'May I?', body: '<p>May I?</p>', actions: [yes], ...more },
  });
  assert.match(await ask('progress', { text: 'It goes on.' }, 'once'), /Noted/);
  const standing = () => [tasks.timeline(id).length, tasks.timeline('own').length, cards.snapshot().length];
  const before = standing();
  const refused: readonly (readonly [answer: Promise<string>, why: RegExp])[] = [
    [ask('report', { text: 'Done.' }, 'r1', 'own'), /^No task of this home runs on that computer\.$/],
    [ask('report', { text: 'Done.' }, 'r2', 'nobody'), /^No task of this home runs on that computer\.$/],
    [ask('report', { text: 'Done.' }, 'r3', '../own'), /malformed request/],
    [ask('progress', { text: 'Something else.' }, 'once'), /made before with other words/],
    [
      ask(
        'card',
        card({
          actions: [yes, { id: 'no', label: 'No', declines: true }],
          allows: { action: 'no', covers: 'All' },
        }),
      ),
      /must be the action of this card that says yes/,
    ],
    [
      ask('card', card({ actions: [{ ...yes, effect: { kind: 'host', op: 'retry-steerwright' } }] })),
      /effect/,
    ],
    [ask('card', card({ body: '<img src="../../key.png" alt="A key">' })), /refused/],
    [ask('github-write', { input: { method: ['DELETE'], path: {} } }), /./],
  ];
  for (const [answer, why] of refused) assert.match(await answer, why);
  assert.deepEqual(standing(), before);

  const outside = testFolder(t);
  const evidence = crewmateEvidenceDir(paths, id);
  mkdirSync(evidence, { recursive: true });
  symlinkSync(outside, join(evidence, 'out'));
  const { bringTurnHome } = services;
  const orders = crew.answers;
  const data = Buffer.from('evil').toString('base64');
  const errors = t.mock.method(console, 'error', () => {});
  for (const name of ['../own', 'out/own', '/own', 'a/../../own']) {
    const file = { name, offset: 0, size: 4, data };
    crew.link.device.answerOrders(async (channel, args) =>
      channel === 'amx:session:copy' ? { files: [file], more: false } : orders(channel, args),
    );
    const said = ask('report', { text: 'Look.', files: ['own'], copied: { own: 'own' } });
    assert.match(await said, name === 'out/own' ? /leads out of the folder/ : /doesn't fit/, name);
    await bringTurnHome(id);
  }
  errors.mock.restore();
  crew.link.device.answerOrders(orders);

  // The line breaks while the home still brings what a report rests on: the report arrives all the same.
  let reads = 0;
  crew.link.device.answerOrders(async (channel, args) => {
    if (channel === 'amx:working-copy:read') reads += 1;
    if (channel === 'amx:working-copy:read' && reads === 1) {
      crew.link.cut();
      void settled().then(() => crew.link.join());
    }
    return orders(channel, args);
  });
  assert.match(await ask('report', { text: 'Through a broken line.' }), /"ok":true/);
  const reported = tasks.timeline(id).filter(({ text }) => text === 'Through a broken line.');
  assert.equal(reported.length, 1);
  crew.link.device.answerOrders(orders);
  assert.deepEqual([readdirSync(outside), readdirSync(evidence)], [[], ['out']]);

  const told = () => [inbox.allFor(id).length, inbox.allFor('steerwright').length];
  const stayAway = async () => {
    const quiet = told();
    for (let minute = 0; minute < 180; minute += 1) {
      t.mock.timers.tick(MINUTE_MS);
      watchdog.checkQuietTasks(Date.now());
      ladder.reconcileIdle(Date.now());
      starting.sweepGates(Date.now());
      await settled();
    }
    assert.deepEqual([told(), tasks.get(id)?.recoveryRung], [quiet, 0]);
  };
  crew.link.cut();
  await stayAway();
  crew.link.join();
  await factory.last.answer('So far.');
  await home.until(() => home.activity(id) === 'idle');
  crew.link.cut();
  const { taskId: queued } = await commission('Sell shades');
  await stayAway();
  assert.equal(tasks.get(queued)?.status, 'open');
  const source = { actor: 'captain', via: 'test', decision: null } as const;
  await sessions.interruptCrewmate(id, 'cancel', source);
  crew.link.join();
  await home.until(() => tasks.get(queued)?.status === 'active');
  const isClosed = async () => {
    const { tasks: rows } = await workComputers.ask(LAPTOP, 'amx:session:roster');
    return rows.find(({ task }) => task === id)?.closed === true;
  };
  while (!(await isClosed())) await settled();

  // What a crewmate waited for wakes it, though nobody holds its conversation any more.
  await home.until(() => home.activity(queued) === 'running');
  await sessions.releaseConversation(queued);
  const exit = { jobId: 'j1', command: 'npm test', exitCode: 0, durationMs: 1, tail: 'All passed.' };
  assert.equal(await ask('job-exit', { exit }, 'job:j1', queued), '{"ok":true}');
  while (!factory.last.prompts.join().includes('All passed.')) {
    void supervisor.members.watch.sweepInbox();
    await settled();
  }

  // Where its computer is removed, work goes on here.
  const own = new CrewSessionFactory();
  Object.assign(services.sessions, { pi: own });
  await home.until(() => home.activity(queued) === 'running');
  // Two clicks at once bring its work home once.
  await Promise.all([services.devices.remove(LAPTOP), services.devices.remove(LAPTOP)]);
  const left = tasks.get(queued) ?? assert.fail();
  const notes = tasks.timeline(queued).filter(({ text }) => text.startsWith('its computer was removed'));
  assert.equal(notes.length, 1);
  assert.deepEqual([left.deviceId, existsSync(left.worktreeDir)], [null, true]);
  await supervisor.members.steer.steerCrewmate(queued, 'Go on.', 'captain');
  await home.until(() => own.opened.length > 0 && home.activity(queued) === 'running');
  assert.match(own.last.prompts.join(), /Your earlier conversation .* could not be carried on.*Go on\./s);
});
