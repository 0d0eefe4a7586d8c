/*
 * Tests the task tools against a delegate that does nothing but note its calls. Each test builds
 * its tools with a helper, runs them as a caller would, and compares both the words that come back
 * and the calls that got through. The list of calls matters most: an empty one proves that a
 * refusal came before anything was written. The last test builds its own delegate, with a single
 * operation, to show how the tools shrink with it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { longDescriptions } from '../../../test/suites/longDescriptions.ts';
import type { TaskToolDelegate } from './taskToolDelegate.ts';
import { createTaskTools } from './taskTools.ts';

/**
 * The tools take any type of call and only pass it along, so a plain string will do to recognise
 * it by.
 */
const CALL = 'the call';

/** The tools over operations that note, by their names, what reaches them. */
function tasks(over: Partial<TaskToolDelegate<string>> = {}) {
  // One list for all operations of this set, so it also shows the order in which they were called.
  const calls: unknown[][] = [];
  const noting =
    <Answer>(name: string, answer: Answer) =>
    async (...args: readonly unknown[]) => {
      assert.equal(args.at(-1), CALL, 'every operation is told its call');
      // The call has just been checked, so it is cut off and the expected lists needn't repeat it:
      // pin('A-1', false, CALL) is noted as ['pin', 'A-1', false].
      calls.push([name, ...args.slice(0, -1)]);
      return answer;
    };
  // The overrides are spread last and replace a noting operation, so what they receive isn't in
  // calls. There is no query here, hence no tool for it either.
  const tools = createTaskTools<string>({
    plan: noting('plan', { id: 't1', key: 'A-1' }),
    update: noting('update', { ok: true, text: 'Edited.' }),
    drop: noting('drop', 'Dropped.'),
    withdrawMerge: noting('withdrawMerge', 'Withdrawn.'),
    pin: noting('pin', 'Pinned.'),
    override: noting('override', 'Recorded.'),
    withdrawOverride: noting('withdrawOverride', 'Taken back.'),
    withdrawAllowance: noting('withdrawAllowance', 'Taken back.'),
    hold: noting('hold', 'Held.'),
    link: noting('link', 'Linked.'),
    startAgain: noting('startAgain', 'A-2 replaces A-1.'),
    startNow: noting('startNow', 'Starting.'),
    ...over,
  });
  const run = async (name: string, args: object) => {
    // A missing tool fails the test under its name, not with a type error on undefined.
    const tool = tools.find((each) => each.name === name) ?? assert.fail(name);
    return tool.run(args, CALL);
  };
  // Every edit is aimed at A-1 unless args name another task, and only the answer's text is
  // returned.
  const update = async (args: object) => (await run('update_task', { task: 'A-1', ...args })).text;
  return { tools, calls, run, update };
}

test('a task is planned as it was declared, and one that starts by itself says what it waits for', async () => {
  const { run, calls, tools } = tasks();
  assert.deepEqual(longDescriptions(tools), []);
  const plain = { title: 'Mend', goal: 'Mend the cart' };
  // blocked_by is left out here and is an empty list further down. That difference alone decides
  // between a refusal and a plan.
  const { refusal } = await run('create_task', { ...plain, start_policy: 'when-ready' });
  assert.equal(refusal?.kind, 'undeclared-prerequisites');
  await assert.rejects(run('create_task', { title: 'x', goal: '' }), /goal is required/);
  // Neither the refused call nor the one with an empty goal reached plan.
  assert.deepEqual(calls, []);
  assert.equal(
    (await run('create_task', { ...plain, start_policy: 'when-ready', blocked_by: [] })).text,
    'Planned A-1',
  );
  await run('create_task', {
    ...plain,
    user_words: 'it squeaks',
    parent: 'A-7',
    priority: 1,
    constraints: [{ kind: 'tests-required' }],
    delivery_note: 'After the release.',
    basis: 'A-6',
    result_schema: { type: 'object' },
    ask_id: 'm1',
  });
  const goal = 'Mend the cart';
  // The empty blockedBy is kept, since "waits for none" is something that was said, while fields
  // not given are absent. basis and result_schema end up in shape, the delivery note in intent,
  // and ask_id nowhere.
  assert.deepEqual(calls, [
    ['plan', { title: 'Mend', intent: { goal, userWords: '' }, blockedBy: [], startPolicy: 'when-ready' }],
    [
      'plan',
      {
        title: 'Mend',
        intent: {
          goal,
          userWords: 'it squeaks',
          constraints: [{ kind: 'tests-required' }],
          deliveryNote: 'After the release.',
        },
        shape: { basis: 'A-6', result_schema: { type: 'object' } },
        parent: 'A-7',
        priority: 1,
      },
    ],
  ]);
});

test('an act that goes alone does nothing beside another', async () => {
  // Beside each call stands the act that the answer must name. Where two acts meet, as in the
  // first row, it also fixes which of them is named.
  const cases: readonly (readonly [object, string])[] = [
    [{ start_again: true, start_now: true }, 'start_again'],
    [{ start_again: true, title: 'x' }, 'start_again'],
    [{ start_again: true, drop: true, reason: 'y' }, 'start_again'],
    [{ start_again: true, autonomy: 'off' }, 'start_again'],
    [{ pinned: false, priority: 1 }, 'pinned'],
    [{ hold: null, withdraw_merge: true }, 'hold'],
    [{ drop: true, reason: 'y', title: 'x' }, 'drop'],
  ];
  // One set of tools serves all rows, so the empty list at the end covers every one of them.
  const { update, calls } = tasks();
  for (const [args, name] of cases)
    assert.match(await update(args), new RegExp(`^Pass only task and ${name}`));
  assert.deepEqual(calls, []);
});

test('each act reaches its own operation', async () => {
  const until = '2030-01-31T09:00:00Z';
  const event = { integration: 'mail', event: 'arrived', filter: { task: 'A-2' } };
  // False and null carry meaning for some acts: pinned: false unpins and hold: null lifts the
  // hold. For start_now, false is the same as not given, so it may stand beside withdraw_merge.
  const cases: readonly (readonly [object, readonly unknown[]])[] = [
    [{ start_again: true }, ['startAgain', 'A-1']],
    [{ start_now: true }, ['startNow', 'A-1']],
    [{ pinned: false }, ['pin', 'A-1', false]],
    [{ hold: null }, ['hold', 'A-1', null]],
    [{ hold: { until, reason: 'r' } }, ['hold', 'A-1', { until, reason: 'r' }]],
    [
      { hold: { until, reason: 'r', on_event: event } },
      ['hold', 'A-1', { until, reason: 'r', onEvent: event }],
    ],
    [{ drop: true, reason: 'old', confirm: true }, ['drop', 'A-1', { reason: 'old', confirm: true }]],
    [{ withdraw_merge: true, start_now: false }, ['withdrawMerge', 'A-1']],
    [
      { override: { holds: ['checks'], until: 'task' } },
      ['override', 'A-1', { holds: ['checks'], until: 'task' }],
    ],
    [{ withdraw_override: true }, ['withdrawOverride', 'A-1']],
    [{ withdraw_allowance: 'card-1' }, ['withdrawAllowance', 'A-1', 'card-1']],
  ];
  // New tools for each row, so the comparison proves that the act made exactly one call and no
  // other.
  for (const [args, call] of cases) {
    const { update, calls } = tasks();
    await update(args);
    assert.deepEqual(calls, [call]);
  }
  const { update, calls, run } = tasks();
  // A drop without a reason, or a reason without a drop, throws. The two calls after these get an
  // answer in words.
  await assert.rejects(update({ drop: true }), /reason is required/);
  await assert.rejects(update({ title: 'x', reason: 'y' }), /go with drop/);
  assert.match(await update({}), /say what to change/);
  // withdraw_merge is carried out even with an edit beside it, and the answer says that the rest
  // was left. The list below confirms it: no update was noted.
  assert.match(await update({ withdraw_merge: true, title: 'x' }), /^Withdrawn\. Nothing else/);
  await run('link_tasks', { from: 'A-1', to: 'A-2', type: 'blocks', remove: true });
  assert.deepEqual(calls, [
    ['withdrawMerge', 'A-1'],
    ['link', { from: 'A-1', to: 'A-2', type: 'blocks', remove: true }],
  ]);
});

test('edits send what was given, and are made before a start, which a refused edit stops', async () => {
  const { update, calls } = tasks();
  assert.equal(await update({ reasoning: 'high', start_now: true }), 'Edited.\nStarting.');
  await update({ reasoning: null, parent: '', start_policy: 'on-request', result_schema: null, branch: '' });
  await update({ autonomy: 'off', rigor: 'reviewed', runs_on: 'this-mac', confirm: false });
  await update({ delivery: 'project', autonomy: 'project', rigor: 'project', runs_on: 'project' });
  // Only the last noted argument is compared. For an update that is its edits, and for a start it
  // is the task, which is why 'A-1' stands second. "project" arrives as null and "off" as false,
  // while confirm: false leaves no trace.
  assert.deepEqual(
    calls.map((call) => call.at(-1)),
    [
      { reasoning: 'high' },
      'A-1',
      { reasoning: null, parent: '', startPolicy: 'on-request', resultSchema: null, branch: '' },
      { policies: { autonomy: false, rigor: 'reviewed' }, runsOn: 'this-mac' },
      { policies: { autonomy: null, rigor: null, delivery: null }, runsOn: null },
    ],
  );
  // This update isn't a noting one, so the empty list below speaks for startNow: the refused edit
  // kept it from being called.
  const refused = tasks({ update: async () => ({ ok: false, text: 'Unknown project "OTHER".' }) });
  assert.equal(await refused.update({ project: 'OTHER', start_now: true }), 'Unknown project "OTHER".');
  assert.deepEqual(refused.calls, []);
});

test('a tool is there with its operation, and what it can not do yet fails before anything is written', async () => {
  const edits: unknown[] = [];
  // The default runs only if the list is empty, and then fails the test at once.
  const [tool = assert.fail(), ...others] = createTaskTools<string>({
    update: async (_, edit) => {
      edits.push(edit);
      return { ok: true, text: '' };
    },
  });
  assert.deepEqual([tool.name, others], ['update_task', []]);
  // A field whose operation is missing isn't in the schema at all, so only title is left of the
  // three.
  assert.deepEqual(
    ['title', 'start_now', 'pinned'].filter((field) => field in tool.parameters.shape),
    ['title'],
  );
  // The title alone would be a valid edit. That it isn't written either shows that the check comes
  // before the update.
  await assert.rejects(
    tool.run({ task: 'A-1', title: 'x', start_now: true }, CALL),
    /start_now is not available yet/,
  );
  await assert.rejects(tool.run({ task: 'A-1', pinned: true }, CALL), /pinned is not available yet/);
  assert.deepEqual(edits, []);
});
