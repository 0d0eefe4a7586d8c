import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as delay, setImmediate as nextTurn } from 'node:timers/promises';
import { randomFrom, randomTasks } from '../../../test/standins/randomTasks.ts';
import { TestCards } from '../../../test/standins/testCards.ts';
import {
  applyTaskBoardPush,
  BOARD_RECENT_MS,
  type TaskBoard,
  type TaskBoardPush,
} from '../../shared/records/taskBoard.ts';
import type { WorkPosture } from '../../shared/records/workPosture.ts';
import { TaskGraphRefusal } from '../tasks/refusals.ts';
import { TaskProtocol, type TaskProtocolOptions } from './taskProtocol.ts';

function home(t: TestContext) {
  const world = new TestCards(t);
  const { tasks } = world;
  const pushes: TaskBoardPush[] = [];
  const told: string[] = [];
  const start = (more: Partial<TaskProtocolOptions> = {}) => {
    const protocol = new TaskProtocol({
      tasks: tasks.service,
      projects: () =>
        tasks.service.projects
          .list()
          .map(({ id, key, name }) => ({ id, key, name, repos: [], archived: false, tags: [] })),
      cards: world.cards,
      owners: {},
      broadcastEvent: (event) => event.type === 'task_changed' && told.push(event.taskId),
      emit: (push) => pushes.push(push),
      now: () => tasks.now,
      coalesceMs: 0,
      ...more,
    });
    t.after(() => protocol.dispose());
    return protocol;
  };
  /** The pushes' timer has run. */
  const pushed = async () => {
    await delay(2);
    await nextTurn();
  };
  return { world, tasks, pushes, told, start, pushed };
}

test('whatever is done to tasks, the board and a page that follows it are what a fresh reading finds', async (t) => {
  const seed = Number(process.env.AMBROVEX_TEST_SEED ?? Date.now() % 1_000_000);
  const { tasks, pushes, start, pushed } = home(t);
  const { acts, pick, file } = randomTasks(tasks, randomFrom(seed));
  const protocol = start({ deltaTrigger: 5 });
  let page: TaskBoard | undefined;
  try {
    file();
    for (let round = 0; round < 60; round += 1) {
      for (let step = 0; step < 6; step += 1) {
        tasks.now += 1;
        try {
          pick(acts)();
        } catch (error) {
          if (!(error instanceof TaskGraphRefusal)) throw error;
        }
      }
      if (round % 20 === 19) tasks.now += BOARD_RECENT_MS / 2;
      const fresh = start();
      assert.deepEqual(protocol.board(), fresh.board());
      fresh.dispose();
      // Another page joins in the middle of a burst.
      if (round === 10) page = await protocol.read();
      tasks.service.note(tasks.service.list()[0]?.id ?? '', 'One more');
      await pushed();
      for (const push of pushes.splice(0)) if (page) page = applyTaskBoardPush(page, push);
      if (page) assert.deepEqual({ ...page, at: 0 }, { ...protocol.board(), at: 0 });
    }
    assert.ok(page && page.tasks.length > 20 && page.links.length > 0);
  } catch (error) {
    throw new Error(`AMBROVEX_TEST_SEED=${seed} repeats this run`, { cause: error });
  }
});

test('a burst is one push, which waits while pushes are held', async (t) => {
  const { tasks, pushes, start, pushed } = home(t);
  const protocol = start();
  await protocol.read();
  tasks.file('t1');
  tasks.service.note('t1', 'a');
  tasks.service.note('t1', 'b');
  await pushed();
  assert.deepEqual(
    pushes.map(({ seq }) => seq),
    [3],
  );
  const [first, second] = [protocol.holdPushes(), protocol.holdPushes()];
  tasks.service.note('t1', 'c');
  first();
  first();
  await pushed();
  assert.equal(pushes.length, 1);
  second();
  await pushed();
  assert.deepEqual([pushes.length, pushes[1]], [2, protocol.board()]);
  const last = protocol.holdPushes();
  tasks.service.note('t1', 'd');
  protocol.dispose();
  last();
  await pushed();
  assert.equal(pushes.length, 2);
});

test('a page takes pushes from between two changes, drops older ones, and knows when some are missing', () => {
  const board: TaskBoard = { seq: 5, at: 0, projects: [], tasks: [], links: [] };
  const delta = { at: 1, tasks: [], gone: [], links: [] };
  const seqAfter = (from: number, seq: number) => applyTaskBoardPush(board, { ...delta, from, seq })?.seq;
  assert.deepEqual([seqAfter(3, 7), seqAfter(5, 7), seqAfter(2, 4), seqAfter(6, 7)], [7, 7, 5, undefined]);
  assert.equal(applyTaskBoardPush(board, { ...board, seq: 4 }), board);
});

test('a row shows what waits for the captain, what its parts do and where its work stands', async (t) => {
  const { world, tasks, told, start, pushed } = home(t);
  let posture: WorkPosture = { state: 'active', reason: 'turn' };
  const protocol = start({ owners: { workPosture: () => posture } });
  tasks.file('t1', { status: 'active' });
  for (const id of ['a', 'b', 'c']) tasks.file(id, { parentId: 't1' });
  for (const id of ['c', 'a']) {
    tasks.now += 1;
    tasks.close(id);
  }
  const row = () => protocol.board().tasks.find(({ id }) => id === 't1');
  assert.deepEqual(row()?.children, { total: 3, closed: 2, closedIds: ['c', 'a'] });
  world.emit();
  assert.equal(row()?.waitingCardId, null, 'it is shown once the turn of its author ends');
  world.closeOut();
  assert.deepEqual([row()?.waitingCardId, row()?.flags.needsYou], ['card-t1-1', true]);
  await pushed();
  told.length = 0;
  assert.equal(protocol.refreshPresentation(), false);
  posture = { state: 'idle', reason: 'captain' };
  assert.equal(protocol.refreshPresentation(), true);
  assert.deepEqual([row()?.workPosture, told.includes('t1')], [posture, true]);
});
