/*
 * Drives a whole core through its dispatch calls and checks what comes back when one task's record
 * is asked for. The tests write state through the task and decision services, then read it again
 * as a client would, so they cover the composed answer and not only the stored fields. Several
 * tasks are read more than once, because the answer has to follow what was written in between.
 * Each test starts its own core, so the short ids can repeat from test to test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testCore } from '../../../test/standins/testCore.ts';
import { recordValidation } from '../tasks/validation/recordValidation.ts';

test("a task's record tells what a drop takes along, why it was filed and how it stands", async (t) => {
  const core = await testCore(t);
  const { tasks } = core.services;
  // The spread comes last, so whatever a caller passes in `more` wins over these defaults.
  const file = (id: string, more = {}) =>
    tasks.create({ id, title: `Task ${id}`, prompt: '', repoId: null, startPolicy: 'on-request', ...more });
  // A null answer fails the test with the id as its message, so the callers can take fields out
  // without checking.
  const detail = async (id: string) => (await core.dispatch('amx:tasks:detail', [id])) ?? assert.fail(id);
  file('t1');
  assert.deepEqual((await detail('t1')).dropEffects, { parts: [], waiting: [], underway: [] });
  file('part', { parentId: 't1' });
  file('later', { blockedBy: ['t1'] });
  // The shape's keys come back under other names: skipped_plan_because as noPlan and
  // override_reasoning as reasoning.
  const shape = { skipped_plan_because: 'One line.', override_reasoning: 'xhigh', issue: { number: 65 } };
  file('asked', { difficulty: 'high', shape });
  const { difficulty, reasoning, noPlan, issue } = await detail('asked');
  assert.equal(await core.dispatch('amx:tasks:origin', ['t1']), null);
  // The ask is attached to t1 alone, yet the origin is read for its part, which has to find it
  // through the parent. One level up gives through: 1.
  tasks.capture.openAsk({ id: 'message', text: 'Mend it' });
  tasks.capture.attachAsk('message', 't1', { via: 'tool:commission', started: true });
  assert.partialDeepStrictEqual(await core.dispatch('amx:tasks:origin', ['part']), {
    ...{ kind: 'asked', text: 'Mend it', through: 1 },
  });
  assert.deepEqual([difficulty, reasoning, noPlan, issue?.number], ['high', 'xhigh', 'One line.', 65]);
  tasks.fileFollowup({
    id: 'found',
    originId: 't1',
    title: 'Found',
    goal: 'g',
    why: 'It leaks.',
    prompt: '',
  });
  const { dropEffects, moves, key, parts, ...asks } = await detail('t1');
  assert.deepEqual([asks.deliverable, asks.merging, asks.care], ['change', 'alone', 'standard']);
  assert.deepEqual(
    parts.map(({ id, status }) => [id, status]),
    [['part', 'open']],
  );
  // Relations are told by key, not by the id that the tasks were filed with.
  assert.equal((await detail('part')).parent?.key, key);
  // The follow-up already exists here and names t1 as its origin, but it is neither a part nor
  // waiting, so it belongs in neither list.
  assert.deepEqual(
    [dropEffects?.parts, dropEffects?.waiting].map((list) => list?.map(({ id }) => id)),
    [['part'], ['later']],
  );
  assert.deepEqual(moves?.['start-task'], { ok: false, text: 'Its parts do the work.' });
  const { waits = [], waitChain } = await detail('later');
  assert.deepEqual(
    [waits.map(({ kind, label }) => [kind, label]), waitChain?.on],
    [[['dependency', key]], key],
  );

  // The inner read uses the id and the outer one the key, so both kinds of reference have to lead
  // to the same task.
  const found = await detail((await detail('found')).key);
  assert.deepEqual(
    [found.filing, found.foundOn, found.filingNew],
    [{ why: 'It leaks.', originKey: key, verdict: null }, key, true],
  );
  await core.dispatch('amx:tasks:opened', ['found']);
  tasks.filings.setVerdict('found', 'Worth doing.');
  // Counted after the opening and the verdict, so that the comparison below covers only the read:
  // asking for the detail must add no line to the timeline.
  const lines = tasks.timeline('found').length;
  const opened = await detail('found');
  assert.deepEqual([opened.filing?.verdict, opened.filingNew], ['Worth doing.', undefined]);
  assert.equal(tasks.timeline('found').length, lines);
  // Dispatched directly, because the helper above would turn this expected null into a failure.
  assert.equal(await core.dispatch('amx:tasks:detail', ['nobody']), null);
});

test("a task's record tells how its change did in the product, as it stands now", async (t) => {
  const core = await testCore(t);
  const { tasks } = core.services;
  tasks.create({ id: 'fix', title: 'Mend it', prompt: '', repoId: null, startPolicy: 'on-request' });
  const proof = async () => (await core.dispatch('amx:tasks:detail', ['fix']))?.liveValidation;
  assert.equal(await proof(), undefined);
  const scenarios = [{ id: 'a', drives: 'Signs in.' }];
  const run = { id: 'one', head: 'v1', scenarioRevision: 1, completion: 'complete', verdict: 'passed' };
  const observations = [{ scenario: 'a', result: 'passed' }];
  // The plan has to come first, since the run builds on it: from previousRevision 0 it becomes
  // revision 1, which the run names as its scenarioRevision.
  const planned = recordValidation(
    undefined,
    { kind: 'plan', previousRevision: 0, reason: 'It shows.', scenarios },
    { head: 'v1', now: 1 },
  );
  const evidence = [{ path: 'log.txt', text: 'it works' }];
  const liveValidation = recordValidation(
    planned,
    { kind: 'run', ...run, observations, evidence },
    { head: 'v1', now: 1 },
  );
  const results = ['Driven live, not reviewed yet', 'Driven at an earlier version only'];
  // The same run is recorded under two heads. It drove v1, so place 0 reads as driven live, while
  // at v2 the unchanged evidence counts only for an earlier version.
  for (const [place, headSha] of ['v1', 'v2'].entries()) {
    tasks.delivery.recordCheckFacts('fix', { headSha, liveValidation });
    assert.deepEqual((await proof())?.rows, [{ id: 'a', drives: 'Signs in.', result: results[place] }]);
  }
});

test("a task's record says why it runs on its model, as long as that was what chose it", async (t) => {
  const core = await testCore(t);
  const { tasks, decisions } = core.services;
  const reason = async () => (await core.dispatch('amx:tasks:detail', ['fix']))?.modelReason;
  tasks.create({ id: 'found', title: 'Find it', prompt: '', repoId: null, startPolicy: 'on-request' });
  const shape = { basis: 'found', basis_verified: true };
  tasks.create({ id: 'fix', title: 'Mend it', prompt: '', repoId: null, shape, startPolicy: 'on-request' });
  const runsOn = (model: string) => tasks.turns.goOnWith('fix', { model, accountId: 'a1' });
  runsOn('xai/grok-9');
  assert.equal(await reason(), undefined);
  const level = { bucket: 'medium', served: 'medium' } as const;
  const choice = { provider: 'xai', id: 'grok-9' };
  // The decision matches the running model once provider and id are joined: xai and grok-9 give
  // xai/grok-9. Its bucket comes back as `asked`, and the basis as the key of the task that the
  // shape names by id.
  decisions.recordRouting({ taskId: 'fix', choice, ...level, rule: 'R6', reasons: [] });
  const { key = '' } = tasks.get('found') ?? {};
  assert.deepEqual(await reason(), { rule: 'R6', asked: 'medium', served: 'medium', basis: key });
  // The routing decision is still on record, but it chose grok-9, so it no longer explains a task
  // that goes on with grok-8.
  runsOn('xai/grok-8');
  assert.equal(await reason(), undefined);
});
