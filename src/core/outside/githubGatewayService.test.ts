import assert from 'node:assert/strict';
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { GitHub } from '../../../test/standins/github/github.ts';
import { repositoriesFolder } from '../../../test/standins/gitRepos.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { fencedSpans } from '../../shared/outsideWords.ts';
import type { WorkShape } from '../../shared/records/workShape.ts';
import { GitHubForge } from '../forge/github/githubForge.ts';
import { IntegrationOutcomeUnknown } from '../integrations/integrationBinding.ts';
import { type GatewayHost, GithubGatewayService } from './githubGatewayService.ts';
import { waitingCalls } from './heldCalls.ts';

repositoriesFolder();

const COMMENT = { method: 'POST', path: '/repos/acme/web/issues/1/comments', body: '{"body":"Hi"}' };
const ELSEWHERE = { ...COMMENT, path: '/repos/other/app/issues/1/comments' };

async function gatewayHome(t: TestContext, around: Partial<GatewayHost> = {}) {
  const github = await GitHub.start(t);
  const token = github.account('ada');
  github.make('acme/web', { members: { ada: 'write' } });
  github.make('other/app', { members: { ada: 'write' } });
  const forgeAt = (owner: string, name: string, signIn: string | undefined = token) =>
    new GitHubForge(
      { kind: 'github', owner, name, dir: '' },
      { token: async () => signIn || undefined, onSignInRejected() {} },
    );
  const tasks = new TestTasks();
  tasks.addRepo('web', 'WEB');
  const presented: string[] = [];
  const gateway = new GithubGatewayService({
    tasks: tasks.service,
    taskCopies: tasks.copies,
    forgeFor: ({ repoId }) => (repoId === null ? undefined : forgeAt('acme', 'web')),
    forges: {
      accountForge: () => forgeAt('', ''),
      forgeAt: ({ owner = '', name = '' }) => forgeAt(owner, name),
    },
    checks: {
      checkForCrew: async () => 'pending',
      reading: () => ({ overall: 'pending', at: 1 }),
      rerunAccepted: () => undefined,
      watchRun: (_, run) => `Watches run ${run}.`,
    },
    beforeValidationWrite: () => assert.fail('No write carries a validation out'),
    presentAsks: (taskId) => void presented.push(taskId),
    now: () => tasks.now,
    sleep: async () => {},
    ...around,
  });
  const file = (id: string, shape: WorkShape = {}, repoId: string | null = 'web') =>
    tasks.file(id, { repoId, shape });
  /** What left for GitHub since the last look, without reads. */
  const sent = () => {
    const writes = github.requests.map(({ asked }) => asked).filter((asked) => !/^(?:GET|HEAD)/.test(asked));
    github.requests.length = 0;
    return writes;
  };
  return { github, tasks, gateway, file, presented, sent };
}

test('a write to the own project is sent, and any other waits for the captain', async (t) => {
  const { github, tasks, gateway, file, sent } = await gatewayHome(t);
  const created = () => ({ status: 201, body: { id: 77 } });
  file('own');
  github.meet(/comments/, created);
  const answer = JSON.parse(await gateway.writeForCrew('own', COMMENT));
  assert.deepEqual([answer.status, answer.ok, tasks.task('own').delivery?.sentComments], [201, true, [77]]);
  assert.equal(sent().length, 1);
  github.meet(/reviews/, () => ({ status: 200, body: { id: 76 } }));
  const review = { method: 'POST', path: '/repos/acme/web/pulls/1/reviews', body: '{"event":"COMMENT"}' };
  await gateway.writeForCrew('own', review);
  assert.deepEqual(tasks.task('own').delivery?.sentComments, [77, 76]);
  assert.equal(sent().length, 1);

  file('none', {}, null);
  file('effect', { side_effect: true });
  const held: readonly (readonly [task: string, write: typeof COMMENT, words: RegExp])[] = [
    ['own', ELSEWHERE, /^Not sent: it goes outside this task's own project/],
    ['none', COMMENT, /^Not sent: this task has no project/],
    [
      'effect',
      COMMENT,
      /^Not sent: this task does an outside action, so every write it makes but a run start/,
    ],
  ];
  for (const [task, write, words] of held) {
    assert.match(await gateway.writeForCrew(task, write), words);
    // The same call isn't asked for twice.
    await gateway.writeForCrew(task, write);
    const [ask, ...more] = waitingCalls(tasks.service, task);
    assert.deepEqual([ask?.call, more], [`POST ${write.path}`, []]);
  }
  assert.deepEqual(sent(), []);

  // What only sets a run of the own project going needs no yes.
  github.meet(/dispatches/, () => ({ status: 204, body: undefined }));
  const dispatch = { method: 'POST', path: '/repos/acme/web/actions/workflows/3/dispatches', body: '{}' };
  assert.equal(JSON.parse(await gateway.writeForCrew('effect', dispatch)).status, 204);
  assert.equal(sent().length, 1);

  const [ask] = waitingCalls(tasks.service, 'own');
  github.meet(/other\/app/, () => ({ status: 201, body: { id: 78 } }));
  const clicked = await gateway.sendAsk('own', ask?.id ?? '');
  assert.deepEqual([clicked.ok, clicked.outcome.kind], [true, 'answered']);
  assert.equal(fencedSpans(clicked.answer ?? '')[0]?.label, 'github-data');
  assert.deepEqual(tasks.task('own').delivery?.sentComments, [77, 76, 78]);
  assert.equal((await gateway.sendAsk('own', ask?.id ?? '')).outcome.kind, 'refused');
  assert.equal(sent().length, 1);
});

test('a yes of the captain sends a write once, and one that does not stand sends and keeps nothing', async (t) => {
  const heard: { readonly id: string }[] = [];
  const { tasks, gateway, file, sent } = await gatewayHome(t, { heardDirections: () => heard });
  file('before');
  file('t', { side_effect: true, escalate_from: 'before' });
  for (const allowance of ['standing', 'card-1', 'd:1']) {
    const refused = await gateway.writeForCrew('t', { ...COMMENT, allowance });
    assert.match(
      refused,
      new RegExp(`^Refused: nothing was kept or sent. ${allowance} is no yes that still`),
    );
  }
  assert.deepEqual([sent(), waitingCalls(tasks.service, 't')], [[], []]);
  tasks.service.delivery.recordAllowance('before', {
    words: 'Tell them',
    covers: 'comments',
    card: 'card-1',
  });
  heard.push({ id: '1' });
  for (const allowance of ['card-1', 'd:1']) {
    const answer = await gateway.writeForCrew('t', { ...COMMENT, allowance });
    assert.match(answer, new RegExp(`Sent once on ${allowance}, which still stands, with no card`));
    assert.equal(sent().length, 1);
  }
});

test('a yes that is taken back while its write is looked at sends nothing, and none merges by another path', async (t) => {
  const { github, tasks, gateway, file, sent } = await gatewayHome(t);
  file('t');
  const standing = { words: 'Go on', holds: ['checks'], until: 'task' } as const;
  const { delivery } = tasks.service;
  delivery.recordPermissionRecords('t', { override: standing });
  const allowance = 'standing';
  for (const [path, words] of [
    ['/repositories/1/pulls/7/merge', /requires the merge card/],
    ['/repos/other/app/pulls/7/merge', /requires the merge card/],
    ['/repositories/1/git/refs/heads/main', /not by a number/],
  ] as const) {
    assert.match(await gateway.writeForCrew('t', { method: 'PUT', path, body: '{}', allowance }), words);
  }
  // The default branch is read before a write that moves a branch.
  github.meet(/^GET \/repos\/acme\/web$/, (carryOut) => {
    delivery.recordPermissionRecords('t', { override: undefined });
    return carryOut();
  });
  const write = { method: 'PUT', path: '/repos/acme/web/contents/a.txt', body: '{"branch":"zw/one"}' };
  assert.match(await gateway.writeForCrew('t', { ...write, allowance }), /standing is no yes that still/);
  assert.deepEqual(sent(), []);
});

test('what may not leave is refused in words, and nothing leaves', async (t) => {
  const { tasks, gateway, sent } = await gatewayHome(t);
  const [copy, away] = [testFolder(t), testFolder(t)];
  writeFileSync(join(copy, 'app.zip'), 'zip');
  writeFileSync(join(away, 'secret'), 'secret');
  symlinkSync(join(away, 'secret'), join(copy, 'link'));
  tasks.file('t', { repoId: 'web' });
  tasks.service.starts.claimForDispatch('t');
  const on = { accountId: null, model: { provider: 'p', id: 'm' }, assignee: 'crewmate 1', branch: 'b' };
  tasks.service.starts.dispatch('t', { repoDir: copy, worktreeDir: copy, ...on });
  const asset = { method: 'POST', path: '/repos/acme/web/releases/5/assets?name=app.zip' };
  const cases: readonly (readonly [write: Parameters<typeof gateway.writeForCrew>[1], words: RegExp])[] = [
    [{ method: 'PUT', path: '/repos/acme/web/pulls/1/merge' }, /requires the merge card.*recorded-path/],
    [{ ...asset, file: 'app.zip', body: '{}' }, /leave body out/],
    [{ ...asset, file: 'app.zip', validationEffect: 'e' }, /not a release file/],
    [{ ...asset, file: 'link' }, /is a link/],
    [{ ...asset, file: '../x' }, /inside the working copy, never a link/],
    [{ ...asset, file: 'none.zip' }, /There is no none.zip/],
    [{ ...COMMENT, file: 'app.zip', body: undefined }, /only to a release/],
    [{ ...COMMENT, path: 'https://evil.test/x' }, /relative/],
  ];
  for (const [write, words] of cases) assert.match(await gateway.writeForCrew('t', write), words);
  assert.deepEqual([sent(), waitingCalls(tasks.service, 't')], [[], []]);
  assert.equal(JSON.parse(await gateway.writeForCrew('t', { ...asset, file: 'app.zip' })).status, 201);
});

test('a task reads at most 200 times, and the steerwright has an allowance of its own', async (t) => {
  const { github, gateway, file } = await gatewayHome(t);
  file('t');
  const path = '/repos/acme/web';
  for (let call = 0; call < 200; call += 1) await gateway.readForCrew('t', { path });
  const before = github.requests.length;
  assert.match(await gateway.readForCrew('t', { path }), /200 GitHub calls/);
  assert.equal(github.requests.length, before);
  assert.equal(JSON.parse(await gateway.readAccount({ path })).status, 200);
  for (let look = 0; look < 200; look += 1) await gateway.readForLook(path);
  assert.equal(JSON.parse(await gateway.readForLook(path)).status, 200);
  const merge = { method: 'PUT', path: `${path}/pulls/1/merge` };
  const { ok, text } = await gateway.writeAccount(merge);
  assert.match(text, /requires the merge card/);
  assert.equal(ok, false);
});

test('a rule’s look follows a project that was renamed, and a crewmate is told of the redirect', async (t) => {
  const { github, gateway, file } = await gatewayHome(t);
  file('t');
  github.all[0]?.rename('acme/site');
  const path = '/repos/acme/web/actions/runs';
  assert.equal(JSON.parse(await gateway.readForLook(path)).status, 200);
  assert.match(await gateway.readForCrew('t', { path }), /^Cannot call GitHub \(refused\): .*redirect/);
});

test('a write whose answer is lost is never sent again', async (t) => {
  const { github, tasks, gateway, file, sent } = await gatewayHome(t);
  file('t');
  await gateway.writeForCrew('t', ELSEWHERE);
  const [ask] = waitingCalls(tasks.service, 't');
  github.meet(/other\/app/, (carryOut) => void carryOut());
  const { outcome } = await gateway.sendAsk('t', ask?.id ?? '');
  assert.equal(outcome.kind, 'unknown');
  await gateway.sendAsk('t', ask?.id ?? '');
  assert.equal(sent().length, 1);
  github.meet(/acme\/web/, (carryOut) => void carryOut());
  assert.match(await gateway.writeForCrew('t', COMMENT), /may have taken effect/);
  github.meet(/other\/app/, (carryOut) => void carryOut());
  await assert.rejects(gateway.writeAccount(ELSEWHERE, 't'), IntegrationOutcomeUnknown);
});

test('a rerun is followed until it runs', async (t) => {
  let readings = 0;
  const reruns: string[] = [];
  const { github, gateway, file } = await gatewayHome(t, {
    checks: {
      checkForCrew: async () => `Reading ${++readings}`,
      reading: () => ({ overall: readings < 3 ? 'red' : 'pending', at: 1 }),
      rerunAccepted: (_, path) => void reruns.push(path),
      watchRun: (_, run) => `Watches run ${run}.`,
    },
  });
  file('t');
  github.meet(/rerun/, () => ({ status: 201, body: {} }));
  const path = '/repos/acme/web/actions/runs/9/rerun-failed-jobs';
  const answer = await gateway.writeForCrew('t', { method: 'POST', path });
  assert.match(answer, /Watches run 9\..*reading 3:\nReading 3/s);
  assert.deepEqual(reruns, ['actions/runs/9/rerun-failed-jobs']);
});

test('a reader of strangers’ words sends nothing by itself, whatever yes it names', async (t) => {
  const { tasks, gateway, file, presented, sent } = await gatewayHome(t);
  file('lost', { unsafe_data_reader: true }, null);
  for (const path of ['/repos/acme/web', '/user', '/search/issues?q=x']) {
    assert.match(
      await gateway.readForCrew('lost', { path }),
      /^Refused: this unsafe data reader has no project/,
    );
  }
  assert.match(await gateway.writeForCrew('lost', COMMENT), /has no project/);

  file('r', { unsafe_data_reader: true });
  tasks.service.delivery.recordPermissionRecords('r', {
    override: { words: 'Go on', holds: ['checks'], until: 'task' },
  });
  const held = await gateway.writeForCrew('r', { ...COMMENT, allowance: 'standing' });
  assert.match(held, /^Not sent: .*Kept as ask/s);
  assert.deepEqual([sent(), presented, waitingCalls(tasks.service, 'r').length], [[], ['r'], 1]);

  const read = (rest: string) => gateway.readForCrew('r', { path: `/repos/acme/web/${rest}` });
  const [pulls] = fencedSpans(await read('pulls'));
  assert.deepEqual([pulls?.label, JSON.parse(pulls?.words ?? '').status], ['github-data', 200]);
  for (const rest of ['issues/1/comments', 'actions/runs', 'contents/README.md', 'branches/a/b'])
    await read(rest);
  assert.equal(tasks.task('r').delivery?.readerHolds, undefined);
  await read('actions/secrets');
  const [hold] = tasks.task('r').delivery?.readerHolds ?? [];
  assert.equal(hold?.what, "its project's actions/secrets, which the public may not see");
  assert.match(await gateway.readForCrew('r', { path: '/repos/other/app' }), /^Refused/);
});
