/*
 * Checks the usage ledger from the saved row up to the summaries, on a fresh in-memory database
 * for each test. `ledger` supplies the helpers that add tasks and records, and the tests then
 * compare sums by period, scope, day, model and place. A thread through them is that an unreported
 * amount stays null or marks a sum as partial, and never turns into a zero.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addUsageAmounts, EMPTY_USAGE_AMOUNT, usageValue } from '../../../shared/records/usageAmount.ts';
import {
  DEFAULT_USAGE_QUERY,
  type UsageAmount,
  type UsageQuery,
  usageSummarySchema,
} from '../../../shared/records/usageSummary.ts';
import { openInMemoryDatabase } from '../database.ts';
import { usageSummary, usageTaskCosts, usageTasks } from './usageReads.ts';
import { type RecordedUsage, UsageStore } from './usageStore.ts';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/** Noon, so that an hour more or less stays on the day. */
const NOW = new Date(2030, 4, 20, 12).getTime();
const grok = { provider: 'xai', id: 'grok-5' };

/**
 * Each call opens its own database, so no test sees the rows of another.
 */
function ledger() {
  const db = openInMemoryDatabase();
  const store = new UsageStore(db);
  const addTask = (
    id: string,
    fields: { project?: string; shape?: [string, string]; closed?: string } = {},
  ) => {
    const { project = 'scratch', shape, closed } = fields;
    // Every task gets the same creation and start times, so order by time can't tell them apart. A
    // closed one was closed a day before `NOW`, inside both the 7 and the 30 days.
    db.prepare(
      `INSERT INTO tasks (id, key, title, project_id, status, created_at, started_at, closed_at)
      VALUES (?, upper(?), 'Work ' || ?, ?, ?, 5, 6, ?)`,
    ).run(id, id, id, project, closed ?? 'active', closed === undefined ? null : NOW - DAY);
    // Without a shape neither table gets a row. With one, its first word is the deliverable and
    // its second the kind of work asked for.
    if (shape === undefined) return;
    db.prepare('INSERT INTO task_contracts VALUES (?, ?)').run(id, `{"deliverable":"${shape[0]}"}`);
    db.prepare('INSERT INTO task_routing_requests VALUES (?, ?)').run(id, `{"kind":"${shape[1]}"}`);
  };
  // `more` is spread last and replaces whole fields: a given `usage` drops the default tokens and
  // cost, and `model: undefined` takes the model away.
  const record = (taskId: string, at = NOW - HOUR, more: Partial<RecordedUsage> = {}) =>
    store.record({ taskId, model: grok, at, usage: { input: 10, output: 2, cost: 0.5 }, ...more });
  return { db, store, addTask, record };
}

test('a row keeps what was reported and nothing else, one for each model of a turn', () => {
  const { store } = ledger();
  const base = { taskId: 't1', accountId: 'a1', model: grok, at: 7 };
  store.record({ ...base, usage: {} });
  // The breakdown by model takes the place of the turn's own sum: input 12 and cost 3 are saved as
  // 10 and 2 for one model, 2 and 1 for the other, and 'grok-5' gets no second row.
  store.record({
    ...base,
    usage: {
      input: 12,
      cost: 3,
      costSource: 'claude',
      models: [
        { model: 'opus', input: 10, cost: 2, costSource: 'claude' },
        { model: 'haiku', input: 2, cost: 1 },
      ],
    },
  });
  store.record({ taskId: 't2', at: 8, usage: { output: 5 } });
  const rows = store.byTask('t1').map(({ model, input, output, cost }) => [model, input, output, cost]);
  assert.deepEqual(rows, [
    ['grok-5', null, null, null],
    ['opus', 10, null, 2],
    ['haiku', 2, null, 1],
  ]);
  // A task without records gives an empty list, not an error.
  assert.deepEqual(store.byTask('never ran'), []);
});

test("an account's estimate is that of its own provider and calendar month", () => {
  const { store } = ledger();
  const estimate = () => store.monthlyAccountEstimate('a1', 'amazon-bedrock', NOW);
  const call = (fields: Partial<RecordedUsage>) =>
    store.record({
      taskId: 't1',
      accountId: 'a1',
      model: { provider: 'amazon-bedrock', id: 'm' },
      at: NOW,
      usage: { cost: 9 },
      ...fields,
    });
  // The four calls that follow each miss by one thing: another account, another provider, a
  // millisecond before May, and the first moment of June. None may reach the estimate.
  call({ accountId: 'a2' });
  call({ model: grok });
  call({ at: new Date(2030, 4, 1).getTime() - 1 });
  call({ at: new Date(2030, 5, 1).getTime() });
  assert.deepEqual(estimate(), { cost: null, partial: false });
  // A record in the right month without a cost leaves the sum null but marks it partial, which
  // tells it from having no records at all.
  call({ usage: {} });
  assert.deepEqual(estimate(), { cost: null, partial: true });
  // The first moment of May belongs to the month. The estimate stays partial, since the record
  // without a cost is still there.
  call({ usage: { cost: 0.17 }, at: new Date(2030, 4, 1).getTime() });
  assert.deepEqual(estimate(), { cost: 0.17, partial: true });
});

test('an empty ledger never reads as a measured zero', () => {
  const { db } = ledger();
  // With no record there is no first day to count from, so the list of days is empty. A period of
  // 30 days has fixed ends and lists every day, even without usage.
  const all = usageSummary(db, { period: 'all', scope: 'all' }, NOW);
  assert.deepEqual([all.since, all.days, all.models, all.places, all.finished], [null, [], [], [], 0]);
  assert.deepEqual(all.total, EMPTY_USAGE_AMOUNT);
  assert.deepEqual([usageValue(all.total, 'tokens'), usageValue(all.total, 'usd')], [null, null]);
  const recent = usageSummary(db, DEFAULT_USAGE_QUERY, NOW);
  assert.deepEqual(
    [recent.days.length, recent.days[0], recent.days.at(-1)],
    [
      30,
      { date: '2030-04-21', amount: EMPTY_USAGE_AMOUNT },
      { date: '2030-05-20', amount: EMPTY_USAGE_AMOUNT },
    ],
  );
  assert.deepEqual(recent.where, {
    steerwright: EMPTY_USAGE_AMOUNT,
    projects: [],
    other: EMPTY_USAGE_AMOUNT,
  });
  const tasks = usageTasks(db, { ...DEFAULT_USAGE_QUERY, limit: 5 }, NOW);
  assert.deepEqual([tasks.tasks, tasks.matching], [[], 0]);
});

test('the ledger is summed by scope, day, model and place, and all of it adds up', () => {
  const { db, addTask, record } = ledger();
  addTask('t1', { shape: ['operation', 'fix'], closed: 'done' });
  addTask('t2', { shape: ['change', 'implement'], closed: 'dropped' });
  addTask('t3', { project: 'gone', shape: ['change', 'unclear'] });
  // These four records fall on the day of `NOW`; the later ones are spread so that each period
  // cuts off different rows. 'fleet-sort' has no task and isn't the steerwright, so it counts as
  // other.
  for (const id of ['t1', 't1', 't2', 't3']) record(id);
  record('t2', NOW - 10 * DAY, { model: { provider: 'openai-codex', id: 'gpt' }, usage: { cacheRead: 100 } });
  record('steerwright', NOW - 2 * DAY);
  record('fleet-sort', NOW - 3 * DAY, { usage: {} });
  record('fleet-sort', NOW - 20 * DAY, { model: undefined });
  record('steerwright', NOW - 100 * DAY);

  const read = (query: UsageQuery) => usageSummarySchema.parse(usageSummary(db, query, NOW));
  const records = (period: UsageQuery['period']) =>
    (['task', 'steerwright', 'other', 'all'] as const).map((scope) => read({ period, scope }).total.records);
  // Columns are task, steerwright, other and all, and the first three add up to the last. From 30
  // to 7 days the records of 10 and 20 days ago drop out: 8 becomes 6. The whole ledger adds the
  // one of 100 days ago: 9.
  assert.deepEqual(
    [records('30d'), records('7d'), records('all')],
    [
      [5, 1, 2, 8],
      [4, 1, 1, 6],
      [5, 2, 2, 9],
    ],
  );

  const all = read({ period: 'all', scope: 'all' });
  assert.equal(all.since, NOW - 100 * DAY);
  // A hundred days back and today itself make 101 entries.
  assert.deepEqual([all.days.length, all.days.at(-1)?.amount.records], [101, 4]);
  const add = (amounts: readonly { readonly amount: UsageAmount }[]) =>
    amounts.reduce((sum, { amount }) => addUsageAmounts(sum, amount), EMPTY_USAGE_AMOUNT);
  // Days, places and the split by project each divide the same nine records, so each must add up
  // to the total with nothing lost or counted twice.
  assert.deepEqual(add(all.days), all.total);
  assert.deepEqual(add(all.places), all.total);
  const { steerwright, projects, other } = all.where;
  assert.deepEqual(add([{ amount: steerwright }, ...projects, { amount: other }]), all.total);
  for (const project of projects) assert.deepEqual(add(project.kinds), project.amount);
  // The deliverable 'operation' wins over the kind 'fix' for 't1', while 't2' goes by its kind. An
  // 'unclear' kind is listed as null, and the project 'gone' has no name to show.
  assert.deepEqual(
    projects.map(({ project, kinds }) => [project?.name, kinds.map(({ kind }) => kind)]),
    [
      ['Scratch', ['implement', 'operation']],
      [undefined, [null]],
    ],
  );
  // Seven and one make eight of nine records: the one without a model is in the total but in no
  // model's row.
  assert.deepEqual(
    all.models.map(({ id, amount }) => [id, amount.records]),
    [
      ['xai/grok-5', 7],
      ['openai-codex/gpt', 1],
    ],
  );
  assert.equal(
    all.models[0]?.where.projects[0]?.kinds.some(({ kind }) => kind === 'operation'),
    true,
  );

  const task = read({ period: '30d', scope: 'task' });
  assert.deepEqual([task.where.steerwright, task.where.other], [EMPTY_USAGE_AMOUNT, EMPTY_USAGE_AMOUNT]);
  // 't1' was done and 't2' dropped, so one task counts as finished.
  assert.deepEqual([task.finished, task.finishedEver], [1, 1]);
  const own = read({ period: '30d', scope: 'steerwright' });
  assert.deepEqual([own.where.projects, own.finished, own.finishedEver], [[], 0, 0]);
});

test('charged tasks are listed newest first, and a longer page goes on where a shorter one ended', () => {
  const { db, addTask, record } = ledger();
  for (const id of ['b', 'c', 'a', 'idle']) addTask(id);
  for (const id of ['b', 'c', 'a']) record(id);
  // A second record for 'a' without a cost; it makes the cost of 'a' partial further down.
  record('a', NOW - HOUR, { usage: {} });
  const ids = (limit: number) => {
    const { tasks, matching } = usageTasks(db, { period: '7d', scope: 'all', limit }, NOW);
    return [tasks.map(({ id }) => id).join(''), matching];
  };
  // With equal times the letters decide, in falling order and not in that of filing. 'idle' was
  // never charged and isn't counted. The number of matches stays 3 when the page holds two.
  assert.deepEqual(
    [ids(5), ids(2)],
    [
      ['cba', 3],
      ['cb', 3],
    ],
  );
  assert.deepEqual(usageTaskCosts(db, { period: '7d', scope: 'task' }, NOW).tasks, [
    { id: 'c', key: 'C', cost: 0.5, partial: false },
    { id: 'b', key: 'B', cost: 0.5, partial: false },
    { id: 'a', key: 'A', cost: 0.5, partial: true },
  ]);
});

test('a record that names its model loosely says so', () => {
  const { db } = ledger();
  // Written by SQL directly to get a row with a provider but no model. The provider then serves as
  // the id, and the attribution is 'recorded'.
  db.exec(
    `INSERT INTO usage_records (task_id, at, provider, input) VALUES ('t1', ${NOW}, 'openai-codex', 5)`,
  );
  const [model] = usageSummary(db, DEFAULT_USAGE_QUERY, NOW).models;
  assert.deepEqual([model?.id, model?.attribution], ['openai-codex', 'recorded']);
});
