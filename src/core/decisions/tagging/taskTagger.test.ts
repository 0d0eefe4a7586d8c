/*
 * Runs TaskTagger and TagChecks on the task service of TestTasks and a SettingsStore over its
 * database, with a model whose answers the tests set. The tagger's tests file tasks, call wake or
 * retry, await idle and then compare what was asked and which tags came of it. The clock stands
 * still unless a test or file moves it, so each wait is passed on purpose.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import { SettingsStore } from '../../storage/settings/settingsStore.ts';
import type { DecisionAnswer, Decisions } from '../decision.ts';
import { TagChecks } from './tagChecks.ts';
import { TAG_RETRY_MS, TaskTagger } from './taskTagger.ts';

type Asked = Parameters<Decisions['decide']>;

/** A project with the tags "bug" and "docs", and a model that the test answers for. */
function tagging() {
  const tasks = new TestTasks();
  const { service, db } = tasks;
  tasks.addRepo('r1', 'PRJ', {});
  const projectId = service.projects.forRepo('r1')?.id ?? '';
  for (const name of ['bug', 'docs']) service.changeProjectTags({ op: 'add', projectId, name });
  const asked: { readonly title: unknown; readonly state: Asked[1]; readonly questions: Asked[2] }[] = [];
  // Read at each call, so a test can turn the switch or change the answer while a question is
  // open.
  const model = { isOn: true, answer: async (_: string): Promise<string | undefined> => 'yes' };
  const decisions = {
    allowsUse: () => model.isOn,
    outsideName: () => undefined,
    async decide(...[, state, questions]: Asked) {
      const title = String(state.facts.title);
      asked.push({ title, state, questions });
      const said = await model.answer(title);
      const answers = Object.entries(questions).map(([name, { instruction }]): [string, DecisionAnswer] => {
        // Only the question about "bug" gets the test's answer and "docs" stays unsure, so no test
        // sees a docs tag. The match relies on the quotes that the instruction puts around the
        // tag's name.
        const value = instruction.includes('"bug"') ? said : 'unsure';
        const by = { source: 'adapted/v1', version: 'q1-0' };
        return [
          name,
          said === undefined
            ? { value: 'unsure', outcome: 'failed', ...by }
            : { value: value ?? '', outcome: 'answered', ...by },
        ];
      });
      return Object.fromEntries(answers);
    },
  };
  // Handed out as well, so that a second tagger on the same store can play a restart.
  const options = {
    decisions: decisions as never,
    tasks: service,
    settings: new SettingsStore(db),
    now: () => tasks.now,
  };
  const file = (id: string, title = id) => {
    // Each task gets a later time than the one before it.
    tasks.now += 1_000;
    tasks.file(id, { repoId: 'r1', title });
  };
  const titles = () => asked.map(({ title }) => title);
  // Gives the tag and who put it there, such as "bug decision".
  const tags = (id: string) => service.tagsOf(id).map(({ name, by }) => `${name} ${by}`);
  return { tasks, projectId, asked, model, options, tagger: new TaskTagger(options), file, titles, tags };
}

test('a new task is asked about once, with every tag of its project', async () => {
  const { tasks, tagger, file, titles, tags, asked } = tagging();
  tagger.wake();
  file('t1', 'It crashes');
  // Filed without a repo, so it has no tags to be asked about.
  tasks.file('elsewhere', { title: 'No tags here' });
  tagger.wake();
  await tagger.idle();
  assert.deepEqual([titles(), tags('t1')], [['It crashes'], ['bug decision']]);
  const [{ state, questions } = { state: undefined, questions: {} }] = asked;
  assert.deepEqual([state?.facts.project, Object.keys(questions).length], ['Project r1', 2]);
  // Well past the retry time, and still nothing is asked: a task that got its answer is done with.
  tasks.now += 3 * TAG_RETRY_MS;
  tagger.retry();
  await tagger.idle();
  assert.equal(titles().length, 1);
});

test('an answer about an old title counts for nothing, and the task is asked about again', async () => {
  const { tasks, tagger, file, titles, tags, model } = tagging();
  tagger.wake();
  file('t1', 'Old');
  // The rename happens while the question about "Old" is open. That "yes" must not count, and the
  // question about "New" gets a "no", so the task ends without tags.
  model.answer = async (title) => {
    if (title !== 'Old') return 'no';
    tasks.service.updateFields('t1', { title: 'New' }, 'captain');
    return 'yes';
  };
  tagger.wake();
  await tagger.idle();
  assert.deepEqual([titles(), tags('t1')], [['Old', 'New'], []]);
});

test('a task that got no answer is asked about after an hour, also after a restart and a newer task', async () => {
  const { tasks, tagger, file, titles, tags, model, options } = tagging();
  tagger.wake();
  file('t1');
  model.answer = async (title) => (title === 't1' ? undefined : 'yes');
  tagger.wake();
  await tagger.idle();
  file('t2');
  tagger.wake();
  await tagger.idle();
  // The clock has moved by only one second since t1 went unanswered, so this retry asks nothing.
  tagger.retry();
  await tagger.idle();
  assert.deepEqual(titles(), ['t1', 't2']);
  model.answer = async () => 'yes';
  // The new tagger asks about t1 on its first wake, without waiting out the hour, and leaves t2
  // alone, which has its answer.
  const restarted = new TaskTagger(options);
  restarted.wake();
  await restarted.idle();
  assert.deepEqual([titles(), tags('t1')], [['t1', 't2', 't1'], ['bug decision']]);
  tasks.now += TAG_RETRY_MS;
  // The hour is over for the first tagger too, but t1 was answered through the other one, so the
  // count stays at 3.
  tagger.retry();
  await tagger.idle();
  assert.equal(titles().length, 3);
});

test('what is filed while the captain wants no tags is never asked about', async () => {
  const { tagger, file, titles, tags, model } = tagging();
  tagger.wake();
  file('t1');
  // Keeps the question about t1 open until the switch is off, so that its "yes" comes too late to
  // count.
  const { promise, resolve } = Promise.withResolvers<string>();
  model.answer = () => promise;
  tagger.wake();
  model.isOn = false;
  tagger.wake();
  resolve('yes');
  await tagger.idle();
  file('t2');
  // This wake finds the switch off and passes t2 over; turning it on again does not bring t2 back,
  // while t3, filed afterwards, is asked about.
  tagger.wake();
  model.isOn = true;
  tagger.wake();
  file('t3');
  tagger.wake();
  await tagger.idle();
  assert.deepEqual([titles(), tags('t1'), tags('t3')], [['t1', 't3'], [], ['bug decision']]);
});

test('tasks from before their project had tags are left to a check', async () => {
  const { tasks, tagger, file, titles } = tagging();
  tagger.wake();
  tasks.addRepo('r2', 'OTH', {});
  tasks.now += 1_000;
  // Filed while its project has no tags. Adding one later does not make it a new task, and neither
  // does a retry.
  tasks.file('early', { repoId: 'r2', title: 'early' });
  file('t1');
  tagger.wake();
  await tagger.idle();
  const projectId = tasks.service.projects.forRepo('r2')?.id ?? '';
  tasks.service.changeProjectTags({ op: 'add', projectId, name: 'bug' });
  tagger.retry();
  await tagger.idle();
  assert.deepEqual(titles(), ['t1']);
  // Puts the next task later than the moment at which the project got its tag.
  tasks.now += 1_000;
  tasks.file('late', { repoId: 'r2', title: 'late' });
  tagger.wake();
  await tagger.idle();
  assert.deepEqual(titles(), ['t1', 'late']);
});

test('a check judges the older tasks within its reach, and can be stopped', async () => {
  const { tasks, projectId, options, file, titles, tags } = tagging();
  const told: string[] = [];
  const checks = new TagChecks({ ...options, changed: () => {}, tell: (line) => told.push(line) });
  for (const id of ['t1', 't2', 't3']) file(id);
  // Closing t1 takes it out of the open reach but not out of every, hence 2 and 3.
  tasks.service.close('t1', { status: 'dropped', reason: 'no', actor: 'captain' } as never);
  assert.deepEqual(checks.view(projectId).requests, { open: 2, every: 3 });
  checks.change({ op: 'start', projectId, reach: 'open' });
  while (checks.view(projectId).running) await new Promise(setImmediate);
  assert.deepEqual(
    [titles(), tags('t2'), told],
    [['t2', 't3'], ['bug decision'], ['Project r1: 2 tasks were checked for tags.']],
  );
  checks.change({ op: 'start', projectId, reach: 'every' });
  // Comes in the same turn as the start, before the model's first answer. That answer is dropped,
  // so the count is 0, and stop waits until the run has ended.
  checks.change({ op: 'stop', projectId });
  await checks.stop();
  assert.equal(checks.view(projectId).checked, 0);
});

test('a write that fails ends neither the tagging of new tasks nor a later check', async (t) => {
  const { tasks, projectId, options, tagger, file, tags } = tagging();
  t.mock.method(console, 'error', () => {});
  // Makes each write of judgments fail until the mock is restored.
  const judge = t.mock.method(tasks.service.tags, 'judge', () => {
    throw new Error('database or disk is full');
  });
  tagger.wake();
  file('t1');
  tagger.wake();
  await tagger.idle();
  const checks = new TagChecks({ ...options, changed: () => {}, tell: () => {} });
  const check = async () => {
    checks.change({ op: 'start', projectId, reach: 'open' });
    // A fixed number of turns instead of a wait for the end: a check that never ended would fail
    // the assertion and not hang the test.
    for (let turn = 0; turn < 20; turn += 1) await new Promise(setImmediate);
    return checks.view(projectId).running;
  };
  assert.equal(await check(), undefined);
  judge.mock.restore();
  file('t2');
  tagger.wake();
  await tagger.idle();
  // The wake for t2 also brought t1 its tag, whose write had failed before.
  assert.deepEqual([tags('t1'), tags('t2')], [['bug decision'], ['bug decision']]);
  assert.equal(await check(), undefined);
  // Both tasks count, though the tagger had already given them the tag.
  assert.equal(checks.view(projectId).checked, 2);
});
