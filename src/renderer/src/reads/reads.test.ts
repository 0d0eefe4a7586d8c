import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { standInHome } from '../../../../test/standins/standInHome.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { sameValue } from '../../../shared/common/sameValue.ts';
import type { ReadGrant } from '../../../shared/reads/namedRead.ts';
import { receiveReadValue, transferReadValue } from '../../../shared/reads/readTransfer.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import type { TaskBoard, TaskView } from '../../../shared/records/taskBoard.ts';
import type { BoardFacts } from './boardWithCards.ts';
import { COALESCE_MS, type ReadApi, ReadExecutor } from './readExecutor.ts';
import { sharedSubscription } from './sharedSubscription.ts';

const COUNTS = { type: 'crew_counts', working: 1, idle: 0, queued: 0 } as const;
/**
 * `setImmediate` is not among the mocked timers, so this resolves by itself, after the promise
 * callbacks that are already queued.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

/** An executor over answers that the test gives, on a clock that it turns. */
function home(t: TestContext, answer: (channel: string) => unknown = () => ({ n: 1 })) {
  // Must come before the executor holds anything, or its timers would run on the real clock.
  // `performance.now` stays real.
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const listeners = { events: new Set<(event: ZwEvent) => void>(), pushes: new Set<() => void>() };
  const resyncs = new Set<() => void>();
  const boards = new Set<(value: unknown) => void>();
  const asked: (readonly [string, ...unknown[]])[] = [];
  // Registers a listener and returns its removal, which is what lets `open` count the
  // subscriptions left over.
  const into = <Each>(set: Set<Each>, each: Each) => {
    set.add(each);
    return () => set.delete(each);
  };
  const api: ReadApi = {
    ask: async (channel, request) => {
      asked.push([channel, ...request]);
      return answer(channel);
    },
    on: (listener) => into(listeners.events, listener),
    onPush: (_, listener) => into(listeners.pushes, listener),
    onPushed: (_, listener) => into(boards, listener),
    onResync: (listener) => into(resyncs, listener),
  };
  const executor = new ReadExecutor(api);
  const hold = (name: string, args: unknown = {}, grant: ReadGrant = {}) => {
    const heard: unknown[] = [];
    const listener = {
      onValue: (value: unknown) => heard.push(value),
      onError: (error: unknown) => heard.push(error),
    };
    return { heard, end: executor.subscribe(name, args, listener, grant) };
  };
  // Turning the clock merely starts the read. Its answer arrives through promises, hence the wait
  // after the tick.
  const pass = async (ms = COALESCE_MS) => {
    t.mock.timers.tick(ms);
    await settled();
  };
  const emit = (event: ZwEvent) => {
    for (const listener of listeners.events) listener(event);
  };
  // Zero means that the last reader's end has taken down every subscription to the API.
  const open = () => listeners.events.size + listeners.pushes.size + resyncs.size + boards.size;
  return { hold, asked, emit, pass, open, boards, resyncs, pushes: listeners.pushes };
}

test('a read runs at once, and again once for a burst of what may have changed it', async (t) => {
  let n = 0;
  const { hold, asked, emit, pass, open } = home(t, () => {
    n += 1;
    return { n };
  });
  const { heard, end } = hold('crew.counts');
  await settled();
  assert.deepEqual(heard, [{ n: 1 }]);
  // This event says nothing about the counts, so no timer is set and the number of asks stays at
  // 1.
  emit({ type: 'steerwright_note', text: 'x' });
  await pass();
  assert.equal(asked.length, 1);
  // The first of the five sets the timer and the other four find it set, so one tick of 40 ms
  // brings one more read.
  for (let each = 0; each < 5; each += 1) emit(COUNTS);
  await pass();
  assert.deepEqual(heard, [{ n: 1 }, { n: 2 }]);
  end();
  emit(COUNTS);
  await pass();
  assert.deepEqual([asked.length, open()], [2, 0]);
});

test('what changes while a read runs is read once more, after it', async (t) => {
  // Each ask leaves a promise here that the test resolves by hand, which keeps a read running as
  // long as it likes.
  const answers: PromiseWithResolvers<unknown>[] = [];
  const { hold, emit, pass } = home(t, () => {
    const answer = Promise.withResolvers<unknown>();
    answers.push(answer);
    return answer.promise;
  });
  const { heard } = hold('crew.counts');
  await settled();
  // Both rounds let the timer run out while the first read is still waiting. Each marks the read
  // as dirty, and neither asks.
  for (let each = 0; each < 2; each += 1) {
    emit(COUNTS);
    await pass();
  }
  assert.equal(answers.length, 1);
  answers[0]?.resolve('first');
  await settled();
  // The repeat is not made the moment the first answer is in: it goes through the gathering wait
  // again, so the clock has to turn once more.
  await pass();
  answers[1]?.resolve('second');
  await settled();
  // Another turn of the clock shows that no third read was waiting: the two changes were worth one
  // repeat.
  await pass();
  assert.deepEqual([heard, answers.length], [['first', 'second'], 2]);
});

test('after a failure the next value always comes, even the one that was there before', async (t) => {
  const rows = { columns: ['a'], rows: [[1]], truncated: false };
  let answer: () => unknown = () => rows;
  const { hold, resyncs, pass, asked } = home(t, () => answer());
  const { heard } = hold('sql', { sql: 'SELECT 1' }, { sql: ['v_tasks_v1'] });
  // The wait is worked out from `performance.now`, which hardly moves here. A read that keeps a
  // distance between its runs would thus wait for nearly all of it on the mocked clock, and 40 ms
  // might not be enough.
  const again = async () => {
    for (const resync of resyncs) resync();
    await pass(5_000);
  };
  await settled();
  await again();
  assert.equal(heard.length, 1, 'an equal answer tells nothing');
  answer = () => {
    throw new Error('away');
  };
  await again();
  answer = () => rows;
  await again();
  // The last `rows` equals the value held before the failure. It is told all the same, because the
  // readers last heard an error.
  assert.deepEqual(heard, [rows, { code: 'read_failed', message: 'away' }, rows]);
  // The views in the request come from the grant. The arguments held the statement alone.
  assert.deepEqual(asked[0], ['amx:plugins:sql', { sql: 'SELECT 1', views: ['v_tasks_v1'] }]);
});

test('a value that the home pushes is newer than one that was asked for before', async (t) => {
  const answer = Promise.withResolvers<unknown>();
  const { hold, boards, asked } = home(t, () => answer.promise);
  const { heard } = hold('tasks.board');
  // The board's listener is registered while `hold` runs, so the push can come at once, before the
  // answer that was asked for. That answer is then dropped.
  for (const push of boards) push('pushed');
  answer.resolve('asked');
  await settled();
  // Joins the read that is already running: it gets the held value immediately, and the number of
  // asks stays at 1.
  const second = hold('tasks.board');
  assert.deepEqual([heard, second.heard, asked.length], [['pushed'], ['pushed'], 1]);
});

test('a read that is not there, or takes other arguments, is refused before anything is asked', async (t) => {
  const { hold, asked } = home(t);
  // `toString` stands for names that each object inherits: the catalog is searched by own keys, so
  // it is as unknown as `cards.list`.
  const refused: readonly (readonly [string, unknown, string])[] = [
    ['cards.list', {}, 'read_unknown'],
    ['toString', {}, 'read_unknown'],
    ['crew.counts', { more: 1 }, 'bad_args'],
    ['tasks.search', {}, 'bad_args'],
    ['sql', { sql: 'SELECT 1', views: ['v_usage_v1'] }, 'bad_args'],
    ['sql', { sql: 'x'.repeat(4_097) }, 'bad_args'],
    ['sql', { sql: '', params: Array(33).fill(1) }, 'bad_args'],
    ['settings.current', { names: ['secrets'] }, 'bad_args'],
  ];
  // The refusal is thrown by `subscribe` itself and does not reach `onError`. The name at the end
  // is what a failing assertion prints.
  for (const [name, args, code] of refused) assert.throws(() => hold(name, args), { code }, name);
  assert.throws(() => hold('cards.list'), { message: 'no read named "cards.list"' });
  await settled();
  assert.deepEqual(asked, []);
});

test('only the items that a frame lacks cross into it, and it keeps the others as they are', () => {
  const row = (id: string, title: string) => ({ id, title });
  const board = (tasks: readonly object[], seq: number) => ({ seq, tasks, links: [{ from: 'a', to: 'b' }] });
  const values: readonly unknown[] = [
    board([row('a', 'A'), row('b', 'B'), row('c', 'C')], 1),
    board([row('c', 'C'), row('a', 'A!'), row('d', 'D'), row('b', 'B')], 2),
    board([], 3),
    [1, 2, 3],
    [3, 4, 1],
    null,
  ];
  // `sent` is the sender's last value and `held` the receiver's. The two must move on together,
  // since each message is made against the one and applied to the other.
  let sent: unknown;
  let held: unknown;
  for (const value of values) {
    // The round trip through JSON cuts all shared references, as crossing into a frame would.
    const message = JSON.parse(JSON.stringify(transferReadValue(sent, value)));
    const before: unknown = held;
    held = receiveReadValue(before, message);
    sent = value;
    assert.ok(sameValue(held, value), JSON.stringify(message));
    if (value !== values[1]) continue;
    // From the first board to the second, `b` and `c` merely change places. The changed `a` and
    // the new `d` are the two rows that travel.
    assert.deepEqual(message.value.tasks, [row('a', 'A!'), row('d', 'D')]);
    // Row `c` was third and is now first, and it is still the very same object.
    assert.equal(Reflect.get(Object(held), 'tasks')[0], Reflect.get(Object(before), 'tasks')[2]);
  }
  // With nothing in common the message is the plain value.
  assert.deepEqual(transferReadValue([1], [2]), { value: [2] });
});

test('the value of a shared subscription is made once, and nobody can write to it', () => {
  let tell: (raw: string) => void = () => {};
  let open = 0;
  let decoded = 0;
  const subscribe = sharedSubscription<string, { rows: number[] }>(
    (listener) => {
      tell = listener;
      open += 1;
      return () => {
        open -= 1;
      };
    },
    (raw) => {
      decoded += 1;
      return JSON.parse(raw);
    },
  );
  const heard: { rows: number[] }[] = [];
  const ends = [1, 2].map(() => subscribe((value) => heard.push(value)));
  tell('{"rows":[1]}');
  // Comes after the value was told, so it hears the held one. That makes three values heard from
  // one decoding, all of them the same object.
  ends.push(subscribe((value) => heard.push(value)));
  assert.deepEqual([open, decoded, heard.length, new Set(heard).size], [1, 1, 3, 1]);
  // The array inside is frozen too, not just the object around it.
  assert.throws(() => heard[0]?.rows.push(2), TypeError);
  for (const end of ends) end();
  assert.equal(open, 0);
});

test("the window's reads go through its page API, and its board is the one that it holds", async () => {
  // The globals have to be there before the import below. A static import would run the modules it
  // loads ahead of these lines.
  Reflect.set(globalThis, 'ambrovex', standInHome({}).api);
  Reflect.set(globalThis, 'localStorage', { getItem: () => null, setItem() {} });
  const { steerwrightReadApi } = await import('./appReadExecutor.ts');
  const home = standInHome({ 'amx:quota:snapshot': () => null });
  const board: TaskBoard = { seq: 1, at: 0, projects: [], tasks: [], links: [] };
  const card: Card = {
    ...{
      id: 'host:hello',
      author: 'host',
      priority: 40,
      title: 'Hello',
      meta: '',
      body: '',
      status: 'ready',
    },
    ...{ actions: [{ id: 'ok', label: 'OK', variant: 'primary' }], createdAt: 1 },
  };
  const facts = (cards: readonly Card[]): BoardFacts => ({ board, cards, heldBackCardIds: [] });
  let change: (now: BoardFacts) => void = () => {};
  const store = {
    // The adapter reads this state as soon as the board is subscribed to. The board is thus held
    // before the executor decides whether to ask.
    getState: () => facts([]),
    subscribe(listener: (now: BoardFacts) => void) {
      change = listener;
      return () => {};
    },
  };
  const executor = new ReadExecutor(steerwrightReadApi(home.api, store));
  const heard: unknown[] = [];
  const listener = { onValue: (value: unknown) => heard.push(value), onError: () => assert.fail() };
  executor.subscribe('tasks.board', {}, listener);
  executor.subscribe('quota.snapshot', {}, listener);
  await settled();
  home.push('amx:quota', { generatedAt: '', fetchedAt: 1, providers: [] });
  // The clock is real in this test, so it waits for twice the gathering time to let the repeated
  // read finish.
  await new Promise((resolve) => setTimeout(resolve, 2 * COALESCE_MS));
  assert.deepEqual(heard, [board, null, null]);
  // Two asks for the quota, one at the start and one after its push, and none for the board.
  assert.deepEqual(home.asked, [['amx:quota:snapshot'], ['amx:quota:snapshot']]);

  heard.length = 0;
  // No row comes of this: the first card was not put aside, and the second belongs to a task.
  change(facts([card, { ...card, id: 'host:task', taskId: 't', minimized: true }]));
  change(facts([{ ...card, minimized: true }]));
  // Makes the same row as the change before, so nothing is told. Four changes give two values.
  change(facts([{ ...card, minimized: true, seen: true }]));
  change(facts([]));
  const rows = heard.map((each) => Object(each).tasks.map((row: TaskView) => [row.id, row.key, row.title]));
  assert.deepEqual(
    rows,
    [[['card:host:hello', '', 'Hello']], []],
    'a card put aside without a task is a row',
  );
});
