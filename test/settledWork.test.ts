import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { commit, git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { harbourHome } from './standins/harbourHome.ts';
import { mergingHome } from './standins/mergingHome.ts';

const projects = repositoriesFolder();

test("a click on a crewmate's card lands its work once its turn is over, and closes its task", async (t) => {
  const { home, server } = await harbourHome(t);
  const { tasks, repoRegistry, supervisor, settling, workspace } = home.core.services;
  const path = repository(join(projects, 'harbour'), { a: 'a' });
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  const land = { id: 'land', label: 'Put it in', default: true, effect: { kind: 'settle', mode: 'land' } };
  const card = { id: 'done', title: 'The light turns', body: '<p>It turns.</p>', actions: [land] };
  // Inside this test the name hides the imported commit: it makes a model answer that commits
  // through bash.
  const commit = (name: string) => ({
    calls: [{ name: 'bash', args: { command: `echo 1 > ${name} && git add . && git commit -qm ${name}` } }],
  });
  // asked resolves once the model is asked for the held answer, and more lets that answer go.
  // Between the two the crewmate is surely at work, which is when the click has to come.
  const more = Promise.withResolvers<void>();
  const asked = Promise.withResolvers<void>();
  const answers = [
    () => commit('lamp'),
    () => ({ calls: [{ name: 'emit_card', args: card }] }),
    () => 'It turns.',
    async () => {
      asked.resolve();
      await more.promise;
      return commit('lens');
    },
  ];
  // Requests that offer bash take the next scripted answer, in order. Others, and those after the
  // list has run out, get Done.
  server.otherwise = ({ tools }) => (tools.includes('bash') && answers.shift()?.()) || 'Done.';
  const intent = { goal: 'Turn the light', userWords: '' };
  const work = { title: 'Turn the light', intent, repoId: repo.id };
  const { taskId } = await supervisor.members.intake.commission(work);
  await home.until(() => tasks.get(taskId)?.activity === 'idle');
  const { worktreeDir = '' } = tasks.get(taskId) ?? {};
  assert(existsSync(worktreeDir));

  // The crewmate is at work again, and the click waits for it.
  await supervisor.members.steer.steerCrewmate(taskId, 'Clean the lens as well.', 'captain');
  await asked.promise;
  await home.press(`card-${taskId}-done`, 'land');
  assert.equal(tasks.get(taskId)?.pendingSettle?.mode, 'land');
  // The landing that waits already owns the end of this task, so even a confirmed discard is
  // turned away.
  const second = await settling.settles.settleTask(taskId, 'discard', { confirm: true });
  assert.match(second.text, /another settle of it is already in progress/);
  more.resolve();
  await home.until(() => !existsSync(worktreeDir));
  const { status, closedReason, pendingSettle } = tasks.get(taskId) ?? {};
  assert.deepEqual([status, closedReason, pendingSettle], ['done', 'landed', null]);
  // a was there from the start, lamp comes from the first turn and lens from the held one. lens in
  // main shows that the landing waited for the turn to end.
  assert.equal(git(path, 'ls-tree', '--name-only', 'main'), 'a\nlamp\nlens');
  await home.until(() => JSON.stringify(server.requests).includes('into main.'));
  await workspace.poolSettled();
});

test('work that went on after its merge card went up is merged only once the card shows that too', async (t) => {
  const { home, server } = await harbourHome(t);
  const { cards, tasks, repoRegistry, supervisor } = home.core.services;
  const path = repository(join(projects, 'beacon'), { a: 'a' });
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  const story = {
    ...{ title: 'feat: turn the light', why: ['It stood still.'], whatChanged: ['It turns.'] },
    ...{ before: ['It stood.'], after: ['It turns.'], views: [], noPicture: 'It is a lamp.' },
  };
  const run = (command: string) => ({ calls: [{ name: 'bash', args: { command } }] });
  const more = Promise.withResolvers<void>();
  const asked = Promise.withResolvers<void>();
  const shows = () => ({ calls: [{ name: 'show_merge_card', args: { id: 'light', story } }] });
  // The order matters: the first three answers bring up the card with lamp, the fourth is held and
  // commits lens, and the last shows the card again with both.
  const answers = [
    () => run('echo 1 > lamp && git add . && git commit -qm lamp'),
    shows,
    () => 'It turns.',
    async () => {
      asked.resolve();
      await more.promise;
      return run('echo 1 > lens && git add . && git commit -qm lens');
    },
    () => 'The lens is clean.',
    // It hears that its card is behind.
    shows,
  ];
  server.otherwise = ({ tools }) => (tools.includes('bash') && answers.shift()?.()) || 'Done.';
  const intent = { goal: 'Turn the light', userWords: '' };
  const { taskId } = await supervisor.members.intake.commission({
    ...{ title: 'Turn the light', intent, repoId: repo.id },
  });
  const cardId = `card-${taskId}-light`;
  await home.until(() => cards.shown(cardId)?.actions[0]?.id === 'merge' && !cards.shown(cardId)?.awaiting);
  const first = cards.shown(cardId)?.headSha;

  await supervisor.members.steer.steerCrewmate(taskId, 'Go on.', 'steerwright');
  await asked.promise;
  // This click is for a card that shows lamp alone, while lens is on its way. It must merge
  // nothing: main still has only a, and the card comes back with another headSha. The second click
  // then merges both.
  await home.press(cardId, 'merge');
  more.resolve();
  await home.until(() => cards.shown(cardId)?.actions[0]?.id === 'merge');
  assert.notEqual(cards.shown(cardId)?.headSha, first);
  assert.equal(git(path, 'ls-tree', '--name-only', 'main'), 'a');
  await home.press(cardId, 'merge');
  await home.until(() => tasks.get(taskId)?.status === 'done');
  assert.equal(git(path, 'ls-tree', '--name-only', 'main'), 'a\nlamp\nlens');
});

test('work ends with what its code host says of it, and a landing that the end of the app cut goes on', async (t) => {
  const world = await mergingHome(t);
  const { web, repo } = world;
  const pull = (number: number) => web.pulls.find((one) => one.number === number) ?? assert.fail();
  // settling and state read world.services at each call, since the restart further down puts a new
  // app in place of the one that a kept reference would belong to.
  const settling = () => world.services.settling;
  const state = (id: string) => {
    const { status, closedReason } = world.services.tasks.graph.mustResolve(id);
    return [status, closedReason];
  };
  const dropped = await world.delivers('dropped', { a: '1' });
  // Without an actor the unmerged commit stops the discard. The captain's word is enough to go
  // ahead, and it closes the pull request too.
  const refused = await settling().settles.settleTask('dropped', 'discard');
  assert.match(refused.text, /1 commit not on the main branch/);
  const { text } = await settling().settles.settleTask('dropped', 'discard', { actor: 'captain' });
  assert.match(text, /^Discarded\. Closed PR #1 on GitHub\. https:/);
  assert.equal(pull(dropped.number).state, 'closed');
  await world.home.until(() => !existsSync(dropped.task.worktreeDir));

  const merged = await world.delivers('merged', { b: '1' });
  const done = { why: 'merged' } as const;
  // The task can't be closed as merged on somebody's word: the pull request is still open at the
  // host. After web.merge the same call goes through.
  const open = await settling().doneCloses.close('merged', done);
  assert.match(open.text, /its own pull request #2 is still open/);
  web.merge(pull(merged.number), { method: 'squash' });
  assert.equal((await settling().doneCloses.close('merged', done)).text, 'Merged in pull request #2.');
  assert.deepEqual(state('merged'), ['done', 'merged']);

  const { repoRegistry } = world.services;
  await repoRegistry.configure(repo.id, { autonomy: false, requireChecks: false });
  const put = await world.delivers('put', { d: '1' });
  assert.match(
    (await settling().settles.settleTask('put', 'merge-pr')).text,
    /autonomy is off for this task/,
  );
  const merges = () => settling().settles.settleTask('put', 'merge-pr', { actor: 'captain' });
  // The captain gets past the autonomy setting but not past the title, which lacks a type. The
  // crewmate hears of it as well, and with fix: in front the same call merges.
  pull(put.number).title = 'Work of put';
  assert.match(
    (await merges()).text,
    /"Work of put" does not follow the naming runbook\. It begins with its type/,
  );
  await world.home.until(() => JSON.stringify(world.server.requests).includes("can't merge. The title"));
  pull(put.number).title = 'fix: work of put';
  const { text: said } = await merges();
  assert.match(said, /^Merged #3 on GitHub\./);
  assert.equal(pull(put.number).state, 'closed');
  assert.deepEqual(state('put'), ['done', 'merged']);

  // The click waits for a turn that the app's end cuts.
  await repoRegistry.configure(repo.id, { delivery: 'local-only' });
  const aside = await world.delivers('aside', { e: '1' });
  // The worktree now stands on another branch with a commit that the task's own branch lacks. The
  // landing is refused, and the task stays active.
  git(aside.task.worktreeDir, 'switch', '-qc', 'other');
  commit(aside.task.worktreeDir, { e: '2' });
  const left = await settling().settles.settleTask('aside', 'land', { actor: 'captain' });
  assert.match(left.text, /^Cannot merge: .* other than its branch/);
  assert.deepEqual(state('aside'), ['active', null]);

  const landing = await world.delivers('landing', { c: '1' });
  // hold keeps the model's next answer back, so the turn can't end and the landing has to wait for
  // it. Neither call is awaited, because the restart cuts both short. The new app must finish the
  // landing by itself, as nobody clicks again.
  const turn = world.server.hold();
  void world.services.supervisor.members.steer.steerCrewmate('landing', 'Look again.', 'captain');
  await turn.asked;
  void settling().settles.reportCardSettle('landing', 'land', { actor: 'captain' });
  await world.restart();
  await world.home.until(() => state('landing')[0] === 'done');
  assert.deepEqual(state('landing'), ['done', 'landed']);
  // main must point at the very commit that was delivered, not at a merge or a copy of it.
  assert.equal(git(repo.path, 'rev-parse', 'main'), landing.head);
});
