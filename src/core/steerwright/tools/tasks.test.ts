/*
 * Runs the task tools against a working task service, cost store, hold rules and overrides, with
 * fakes where a crew or a merge would be acted on. `call` plays one tool call and hands back its
 * answer, what it tied and what it said took effect, so a test can tell a refusal from a change.
 * The tests share one home and its arrays, and nothing resets them in between: the first test
 * counts on an empty task list, and later ones must file ids that are still free. Calls go
 * straight to a tool's `run`, so the checks of `bindSteerwrightTools` play no part.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { ONLY_HERE } from '../../../../test/standins/onlyHere.ts';
import { NO_HOLD_EVENTS } from '../../../../test/standins/quietOwners.ts';
import { StartingCrew } from '../../../../test/standins/startingCrew.ts';
import type { Card } from '../../../shared/cards/card.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import { CostLimits, type CostLimitsHost } from '../../crew/holds/costs.ts';
import { HoldRules } from '../../crew/holds/holds.ts';
import { CaptainOverrides, type OverridesHost } from '../../crew/holds/overrides.ts';
import { CostStore } from '../../storage/costStore.ts';
import type { ToolEffect } from './callSteps.ts';
import type { SteerwrightCall } from './steerwrightTool.ts';
import { type TaskToolOwners, taskTools } from './tasks.ts';

const intent = { goal: 'Mend it', userWords: '' };
const home = new StartingCrew(join(repositoriesFolder(), 'home'));
const { service } = home.tasks;
const costs = new CostStore(home.tasks.db, () => home.tasks.now);
/**
 * `snapshot` hands out this very array, so a card that one test pushes is there for the tests
 * after it too.
 */
const stack: Card[] = [];
const aside: string[] = [];
const kept: string[] = [];
const events: ZwEvent[] = [];
/**
 * Holds what the tested paths reach, and the cast keeps the type checker quiet about the rest.
 * `approvals` is empty, for one: a test that withdraws a kept merge approval must first give it a
 * `revokeMergeAuthorization`, or the call fails on a missing function.
 */
const owners = {
  tasks: service,
  workPlaces: { ...ONLY_HERE, nameOf: (computer: string) => computer },
  broadcastEvent: (event: ZwEvent) => void events.push(event),
  cards: { snapshot: () => stack },
  settling: {
    approvals: {},
    exclusion: { mergeWasSent: () => false },
    kept: { runMergeAuthorization: async (id: string) => void kept.push(id) },
    drops: {
      // Closes the task in the service itself, so that a later `start_again` finds a dropped task
      // and not just words that say so.
      drop: async (id: string) => {
        service.close(id, { status: 'dropped', reason: 'cancelled', actor: 'steerwright' });
        return { ok: true, text: `Dropped ${home.tasks.task(id).key}.` };
      },
    },
  },
  supervisor: {
    members: {
      ...home.members,
      costLimits: new CostLimits({
        tasks: service,
        costs,
        repos: { get: () => undefined },
        asksByDefault: () => true,
        runtimes: new Map(),
      } as unknown as CostLimitsHost),
      holdRules: new HoldRules({ tasks: service, events: () => NO_HOLD_EVENTS, now: () => home.tasks.now }),
      overrides: new CaptainOverrides({
        tasks: service,
        inbox: home.inbox,
        cards: { stored: (id: string) => home.cards.get(id), past: () => undefined },
        cardStore: home.cards,
        steer: { keep: () => async () => 'recorded-queued' },
        now: () => home.tasks.now,
      } as unknown as OverridesHost),
      sessions: { conversationHeld: (id: string) => id === 'p' },
      operations: {
        // Writes to the service as well as noting the id, because `update` goes by the task's
        // record, not by `aside`, when it decides whether `takeUpAgain` is due.
        async moveToBacklog(id: string) {
          aside.push(id);
          service.starts.setQueued(id, 'unqueue-task', { actor: 'steerwright' });
        },
        takeUpAgain: async (id: string) => void aside.splice(aside.indexOf(id), 1),
      },
    },
  },
} as unknown as TaskToolOwners;
const tools = taskTools(owners);

/** Calls a tool in a turn with the captain's words, or in one that only wakes drive. */
async function call(name: string, args: object, isAsked = true) {
  const tied: string[] = [];
  const effects: ToolEffect[] = [];
  // With `isAsked` false the captain has said nothing in the turn, which is the case that the
  // rules on costs, program bounds and overrides refuse.
  const said = isAsked ? ['Rerun them, and merge if they pass.'] : [];
  const turn = { typedByNow: isAsked ? ['a1'] : [], heardByNow: said, decision: 'd1' };
  const steps = {
    tie: (id: string) => void tied.push(id),
    took: (effect: ToolEffect) => void effects.push(effect),
  };
  // A name that no tool has fails here with that name, rather than below as a call on undefined.
  const tool = tools.find((one) => one.name === name) ?? assert.fail(name);
  const { text } = await tool.run(args, {
    ...steps,
    turn,
    origin: () => undefined,
  } as unknown as SteerwrightCall);
  return { text, tied, effects };
}

test('an edit changes what it names, says so, and counts for the message only when it took effect', async () => {
  const { text } = await call('create_task', { title: 'Mend it', goal: 'Mend it' });
  assert.equal(text, 'Planned SCR-1');
  // One task is filed so far, so the first of the list is SCR-1. An empty list would fail at the
  // default.
  const [{ id } = assert.fail()] = service.list();
  home.tasks.file('first', { startPolicy: 'on-request' });
  const edited = await call('update_task', {
    task: 'SCR-1',
    title: 'Mend all',
    blocked_by: ['first'],
    runs_on: 'this-mac',
    result_schema: { type: 'object' },
  });
  assert.match(
    edited.text,
    /^Updated SCR-1: title "Mend all", Runs on: this computer, result_schema, waits for SCR-2\.$/,
  );
  // One tie and one effect for four edits: a call counts once, however many fields it changes.
  assert.deepEqual([edited.tied, edited.effects.length], [[id], 1]);
  // Each row asks for a new title beside one field that is refused, so an edit made by halves
  // would show as the title "X" after the loop.
  const refusals: readonly (readonly [object, RegExp])[] = [
    [{ title: 'X', runs_on: 'mini' }, /No computer that runs work has that deviceId/],
    [{ title: 'X', result_schema: { type: 'array' } }, /must have an object at its root/],
    [{ title: 'X', branch_from: 'nobody' }, /Unknown task "nobody" in branch_from/],
    [{ title: 'X', parent: 'nobody' }, /Unknown parent "nobody"/],
    [{ title: 'X', blocked_by: ['nobody'] }, /nobody/],
  ];
  for (const [edits, reason] of refusals) {
    const refused = await call('update_task', { task: 'SCR-1', ...edits });
    assert.match(refused.text, reason);
    // Tied, since the task was found before the refusal, but without an effect, since nothing
    // changed.
    assert.deepEqual([refused.tied, refused.effects], [[id], []]);
  }
  assert.equal(service.get(id)?.title, 'Mend all');
  assert.match((await call('update_task', { task: 'SCR-1', start_now: true })).text, /it waits on SCR-2/);
  // An empty list is an edit of its own that takes every wait away. Leaving `blocked_by` out would
  // keep the wait on SCR-2.
  await call('update_task', { task: 'SCR-1', blocked_by: [] });
  assert.deepEqual(service.graph.waitingOn(id), []);
});

test('only the captain has a program file more, and work cost more', async () => {
  home.tasks.file('program', { shape: { program: { script: 'return 1', bound: 2 } } });
  const edit = { task: 'program', program_bound: 3 };
  // The same edit is made twice, first in a turn without the captain's words and then in one with
  // them. Only the second takes the bound from 2 to 3.
  assert.match((await call('update_task', edit, false)).text, /only the captain says how many tasks/);
  assert.match((await call('update_task', edit)).text, /^Updated SCR-\d+: bound 3\.$/);
  const limit = { task: 'program', cost_limit: 75 };
  assert.match((await call('update_task', limit, false)).text, /only the captain says what SCR-\d+ may cost/);
  // The refusal came before the store was written to.
  assert.equal(costs.limitOf('task', 'program'), undefined);
  assert.match((await call('update_task', limit)).text, /^Updated SCR-\d+: a cost limit of \$75\.$/);
  assert.deepEqual(costs.limitOf('task', 'program'), { usd: 75 });
  // Having no limit is a choice that is stored: `none: true` is not the same as the undefined that
  // was read before a limit was set.
  await call('update_task', { ...limit, cost_limit: 'none' });
  assert.deepEqual(costs.limitOf('task', 'program'), { none: true });
});

test('work that the captain wants left alone keeps still with its parts, until it is to start', async () => {
  home.tasks.file('whole', { startPolicy: 'on-request' });
  home.tasks.file('part', { parentId: 'whole' });
  // The turn has no words of the captain in it. Unlike a cost limit, a stop is taken without them.
  const stop = (task: string) => call('update_task', { task, captain_stop: true }, false);
  const isStopped = () => ['whole', 'part'].map((id) => service.starts.stoppedByCaptain(home.tasks.task(id)));
  assert.match((await stop('whole')).text, /stays as it is, with every part/);
  assert.deepEqual([isStopped(), home.tasks.task('part').startPolicy], [[true, true], 'on-request']);
  assert.match((await stop('whole')).text, /stands on SCR-\d+ already/);
  // Setting the policy again ends the stop for the part alone, so [true, true] becomes [true,
  // false] and the whole stays stopped.
  await call('update_task', { task: 'part', start_policy: 'when-ready' });
  assert.deepEqual(isStopped(), [true, false]);
  // A claim counts as a start, and from then on a stop is refused.
  service.starts.claimForDispatch('part');
  assert.match((await stop('part')).text, /^Nothing was changed: SCR-\d+ has started/);
});

test('links are made and removed, and a circle is refused in words', async () => {
  home.tasks.file('a', { startPolicy: 'on-request' });
  home.tasks.file('b', { startPolicy: 'on-request' });
  const [a, b] = ['a', 'b'].map((id) => home.tasks.task(id).key);
  const link = { from: 'a', to: 'b', type: 'blocks' };
  assert.equal((await call('link_tasks', link)).text, `Linked: ${a} blocks ${b}.`);
  // With "a blocks b" recorded, "b blocks a" would leave each waiting for the other.
  assert.match((await call('link_tasks', { ...link, from: 'b', to: 'a' })).text, /would close a cycle/);
  assert.equal(
    (await call('link_tasks', { ...link, remove: true })).text,
    `Removed the link: ${a} blocks ${b}.`,
  );
  // The second removal finds no link, which is answered as no change and not as an error.
  assert.match((await call('link_tasks', { ...link, remove: true })).text, /^Nothing changed/);
});

test('work that an open card asks about starts only when the captain says so', async () => {
  home.tasks.file('held', { intent, startPolicy: 'on-request' });
  home.tasks.file('before', { startPolicy: 'on-request' });
  home.tasks.file('waits', { intent, blockedBy: ['before'] });
  // The card is about `held` and names `waits` only as related, yet it holds both of them.
  stack.push({
    id: 'card-zw-ask',
    title: 'Which store?',
    author: 'steerwright',
    actions: [{ id: 'sqlite', label: 'SQLite' }],
    taskId: 'held',
    relatedTaskIds: ['waits'],
  } as unknown as Card);
  // Four ways to let work go: start it, let it start by itself, or take its last wait away by an
  // edit or by a link. `waits` has the single wait `before`, so either removal would free it.
  const calls = [
    [
      'update_task',
      { task: 'held', start_now: true },
      /^Not started: your open card "Which store\?" \(card-zw-ask\)/,
    ],
    [
      'update_task',
      { task: 'held', start_policy: 'when-ready' },
      /^Not set to start when ready: .*Soft hold card-question/,
    ],
    ['update_task', { task: 'waits', blocked_by: [] }, /^Wait not removed: your open card/],
    [
      'link_tasks',
      { from: 'before', to: 'waits', type: 'blocks', remove: true },
      /^Wait not removed: your open card/,
    ],
  ] as const;
  for (const [name, args, refusal] of calls) assert.match((await call(name, args, false)).text, refusal);
  const { status, startPolicy } = home.tasks.task('held');
  assert.deepEqual([status, startPolicy, service.graph.waitingOn('waits').length], ['open', 'on-request', 1]);
  // The same start as in the first row, now in a turn with the captain's words. It goes through
  // with the card still on the stack.
  const { text, effects } = await call('update_task', { task: 'held', start_now: true });
  assert.match(text, /"Task held" is starting\.$/);
  assert.equal(effects.length, 1);
});

test('a dropped task is started again as another one', async () => {
  home.tasks.file('gone', { intent });
  const old = home.tasks.task('gone').key;
  const dropped = await call('update_task', { task: 'gone', drop: true, reason: 'Not now' });
  assert.equal(dropped.text, `Dropped ${old}.`);
  const { text, effects } = await call('update_task', { task: 'gone', start_again: true });
  const replacement = service.graph.replacementOf('gone');
  assert.equal(text, `${replacement} replaces ${old}. ${replacement} "Task gone" is starting.`);
  // The effect names both the dropped task and its replacement as its work.
  assert.equal(effects[0]?.work?.length, 2);
  assert.equal(effects[0]?.line, `Started ${old} again as ${replacement}: Task gone`);
});

test('a task is pinned, judged and put aside, and own words of the captain pass what would hold it', async () => {
  home.tasks.file('p', { intent, status: 'active' });
  // `update` calls `moveToBacklog` only for a task that has started, so the steps on the backlog
  // below need this dispatch.
  service.starts.dispatch('p', {
    ...{ repoDir: '', worktreeDir: '', branch: '', accountId: null, assignee: 'crewmate 9' },
  });
  const update = async (edits: object, isAsked = true) =>
    (await call('update_task', { task: 'p', ...edits }, isAsked)).text;
  assert.match(await update({ pinned: true }), /stands at the top of Tasks\.$/);
  assert.notEqual(home.tasks.task('p').pinnedAt, null);
  assert.match(await update({ verdict: 'Worth it' }), /verdict "Worth it"\.$/);
  assert.equal(service.filings.factsOf('p').verdict, 'Worth it');
  // One event for two calls. The verdict went through `update`, which broadcasts for a task whose
  // conversation is held, while `pin` broadcasts nothing.
  assert.deepEqual(
    events.map((event) => event.type === 'task_event' && event.reached && event.taskId),
    ['p'],
  );
  assert.match(await update({ start_policy: 'on-request' }), /back in the backlog\.$/);
  assert.deepEqual(aside, ['p']);
  assert.match(await update({ start_policy: 'when-ready' }), /its crewmate goes on\.$/);
  assert.deepEqual(aside, []);

  const override = (holds: readonly string[], until = 'task') => ({ override: { holds, until } });
  // `checks` can be overridden, as the end of the test shows, but beside a hold that can't be,
  // nothing of the call is recorded. A row without a third entry passes undefined, so `update`
  // falls back on its default and the turn has the captain's words.
  const refusals: readonly (readonly [object, RegExp, boolean?])[] = [
    [override(['checks', 'review']), /review is a retired hold: nothing holds on it now, so leave it out\./],
    [override(['checks', 'kept-write']), /Soft hold kept-write: it passes when the captain clicks/],
    [override(['weather']), /weather is no hold/],
    [override(['checks'], 'version'), /no version yet/],
    [override(['checks']), /no words of the captain/, false],
  ];
  for (const [edit, reason, isAsked] of refusals) {
    const text = await update(edit, isAsked);
    assert.match(text, /^Override refused: nothing was recorded\. /);
    assert.match(text, reason);
  }
  assert.deepEqual([home.tasks.task('p').delivery?.override, kept], [undefined, []]);
  assert.match(await update(override(['checks'])), /^Recorded the captain's override/);
  // The tool doesn't wait for this run. The fake notes the id before it gives up control, so it is
  // there by the time the answer is.
  assert.deepEqual(kept, ['p'], 'a merge that waited for it goes on');
  const { words, holds, until } = home.tasks.task('p').delivery?.override ?? {};
  // The words are the turn's own, from `heardByNow`; the call itself passed only the holds and how
  // long they last.
  assert.deepEqual([words, holds, until], ['Rerun them, and merge if they pass.', ['checks'], 'task']);
  const asked = {
    id: 'card-zw-go',
    taskId: 'p',
    author: 'steerwright',
    title: 'Go?',
    meta: '',
    body: '',
  } as const;
  // This card goes into the store in which the overrides look up a cited card, not onto `stack`.
  home.cards.upsert({ ...asked, priority: 30, actions: [], status: 'ready', createdAt: 1 });
  home.cards.appendMessage({ cardId: asked.id, who: 'captain', text: 'All of it' });
  home.tasks.file('part-of-p', { parentId: 'p' });
  // The card is about `p` and the override is for a part of it: words said on the parent's card
  // can be cited for the part.
  const cited = { holds: ['waits'], until: 'task', from: asked.id };
  const { text: said } = await call('update_task', { task: 'part-of-p', override: cited });
  assert.match(said, /^Recorded the captain's override: "All of it" passes the waits/);
  await update({ withdraw_override: true });
  assert.equal(home.tasks.task('p').delivery?.override, undefined);
});

test('a hold until a time and its lift count for the message, and a refused one changes nothing', async () => {
  home.tasks.file('h', { intent });
  const { key } = home.tasks.task('h');
  // Counted from the home's clock, which `HoldRules` is given too, and not from the machine's.
  // 3,600,000 ms make one hour.
  const until = new Date(home.tasks.now + 3_600_000).toISOString();
  const hold = (task: string, more: object = {}) =>
    call('update_task', { task, hold: { until, reason: 'after lunch', ...more } });
  const held = await hold('h');
  assert.match(held.text, new RegExp(`^Held ${key} until`));
  assert.deepEqual([held.tied, held.effects[0]?.line], [['h'], `Held ${key} until its wait ends: Task h`]);
  assert.equal(home.tasks.task('h').gate?.kind, 'at-time');
  const lifted = await call('update_task', { task: 'h', hold: null });
  assert.equal(lifted.effects[0]?.line, `Lifted the hold on ${key}: Task h`);
  assert.equal(home.tasks.task('h').gate, null);
  // This refusal is an answer, not an exception. The gate stays null, as the lift left it.
  const told = await hold('h', { on_event: { integration: 'mail', event: 'arrived' } });
  assert.match(told.text, /^Nothing connected tells/);
  // An unknown task throws within the tool, and its words come back as text all the same.
  assert.match((await hold('nobody')).text, /nobody/);
  assert.deepEqual([told.effects, home.tasks.task('h').gate], [[], null]);
});
