/*
 * Tests TaskProtocol and the way a page applies its pushes, with a real task service and test
 * cards. One long random run compares the board that is updated step by step with one read from
 * nothing, and with pages that know the pushes alone. Shorter tests pin down reading in slices,
 * bursts and holds, gaps between pushes, and what a row shows. The clock is set by hand through
 * tasks.now, whereas pushes run on real timers and have to be awaited.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as delay, setImmediate as nextTurn } from 'node:timers/promises';
import { QUIET_CREW } from '../../../test/standins/quietOwners.ts';
import { randomFrom, randomTasks } from '../../../test/standins/randomTasks.ts';
import { TestCards } from '../../../test/standins/testCards.ts';
import type { Card } from '../../shared/cards/card.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import {
  applyTaskBoardPush,
  BOARD_RECENT_MS,
  type TaskBoard,
  type TaskBoardPush,
  type TaskView,
} from '../../shared/records/taskBoard.ts';
import type { TaskDetail } from '../../shared/records/taskDetail.ts';
import type { WorkPosture } from '../../shared/records/workPosture.ts';
import { recordBarOf } from '../../shared/taskWords/recordBar.ts';
import type { TaskMove } from '../../shared/taskWords/taskMoves.ts';
import { taskStatusOf } from '../../shared/taskWords/taskPresentation.ts';
import { presentTask } from '../../shared/taskWords/taskWaits.ts';
import { TaskGraphRefusal } from '../tasks/refusals.ts';
import { composeDetail } from './composeDetail.ts';
import { TaskProtocol, type TaskProtocolOptions } from './taskProtocol.ts';

/**
 * Sets up one world per test. Every protocol that `start` makes writes to the same `pushes` and
 * `told`, so a second one has to be disposed before it can push.
 */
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
      crew: () => QUIET_CREW,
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
    // With coalesceMs at 0 the push is on a timer of about a millisecond, so a wait of two lets it
    // fire first.
    await delay(2);
    await nextTurn();
  };
  return { world, tasks, pushes, told, start, pushed };
}

/** Checks that what a record says above its buttons, and the buttons themselves, are what its row stands for. */
function checkRecord(detail: TaskDetail, row: TaskView, cards: readonly Card[]): void {
  // The detail and the row are composed by different code, yet have to lead to the same status
  // words.
  assert.deepEqual(taskStatusOf(presentTask(detail, cards)), taskStatusOf(presentTask(row, cards)));
  const { end, next, blocked } = recordBarOf(detail) ?? {};
  const { moves } = detail;
  const mayRun = (move: TaskMove) => moves?.[move]?.ok === true;
  const said = `${detail.key} ${JSON.stringify({ end, next, blocked, moves })}`;
  if (end === 'drop-task' || end === 'stop-task') assert.ok(mayRun(end), said);
  // Goes both ways: the start has to be possible when nothing blocks it, and impossible when
  // something does.
  if (next === 'start' || next === 'try-again') assert.equal(mayRun('start-task'), !blocked, said);
  if (next === 'continue') assert.ok(mayRun('continue-task'), said);
}

test('whatever is done to tasks and cards, the board, two pages and each record are what a fresh reading finds', async (t) => {
  // A fixed seed from the environment repeats a run; otherwise the time picks one, and a failure
  // names it.
  const seed = Number(process.env.AMBROVEX_TEST_SEED ?? Date.now() % 1_000_000);
  const { world, tasks, pushes, start, pushed } = home(t);
  const random = randomFrom(seed);
  const { acts, pick, task, file } = randomTasks(tasks, random);
  const anyCard = () => pick(world.cards.snapshot()).id;
  const cardActs = [
    () => world.emit({ id: `card-${tasks.now}`, taskId: task() }),
    () => world.emit({ id: `note-${tasks.now}`, taskId: task(), actions: [] }),
    () => world.closeOut(task()),
    () => world.cards.minimize(anyCard(), random() < 0.5),
    () => world.cards.close(anyCard(), { actor: 'steerwright' }),
  ];
  // The low trigger makes the board send deltas from five rows on, so that both forms of push
  // reach the pages.
  let protocol = start({ deltaTrigger: 5 });
  const pages: TaskBoard[] = [await protocol.read()];
  try {
    file();
    world.emit({ id: 'card-first', taskId: task() });
    world.closeOut(task());
    for (let round = 0; round < 60; round += 1) {
      for (let step = 0; step < 6; step += 1) {
        tasks.now += 1;
        try {
          const isOfCards = random() < 0.3 && world.cards.snapshot().length > 0;
          pick(isOfCards ? cardActs : acts)();
        } catch (error) {
          // A random act may ask for something that the graph refuses, which is a proper outcome.
          // Any other error ends the run.
          if (!(error instanceof TaskGraphRefusal)) throw error;
        }
      }
      // The clock jumps in rounds 19, 39 and 59. After two jumps of half the window, whatever
      // closed before the first is older than BOARD_RECENT_MS and has to leave the board.
      if (round % 20 === 19) tasks.now += BOARD_RECENT_MS / 2;
      // Rounds 24 and 49 start over. The new protocol has sent nothing yet, so its first push is a
      // whole board, which the old pages have to accept.
      if (round % 25 === 24) {
        protocol.dispose();
        world.restart();
        protocol = start({ deltaTrigger: 5 });
      }
      const fresh = start();
      // The fresh protocol composes its rows from nothing, so a difference means that the running
      // one failed to touch a row.
      assert.deepEqual(protocol.board(), fresh.board());
      fresh.dispose();
      // Another page joins in the middle of a burst.
      if (round === 10) pages.push(await protocol.read());
      // The note is a change of a task; cardsChanged stands for changes of cards that write no
      // task. Either one asks for a push.
      tasks.service.note(tasks.service.list()[0]?.id ?? '', 'One more');
      protocol.cardsChanged();
      await pushed();
      const now = protocol.board();
      for (const push of pushes.splice(0)) {
        for (const [place, page] of pages.entries()) {
          // An undefined answer means that the push starts after what the page knows, so a change
          // was lost between them.
          pages[place] = applyTaskBoardPush(page, push) ?? assert.fail('a page missed a change');
        }
      }
      // The time of reading is levelled on both sides, since it may differ without the content
      // being different.
      for (const page of pages) assert.deepEqual({ ...page, at: 0 }, { ...now, at: 0 });
      const row = pick(now.tasks);
      const viewOf = (one: TaskRecord) => protocol.viewOf(one);
      checkRecord(detailOf(world, row, viewOf), row, world.cards.snapshot());
    }
    // Guards against a run that filed too little to prove anything.
    assert.ok(protocol.board().tasks.length > 20 && protocol.board().links.length > 0);
  } catch (error) {
    throw new Error(`AMBROVEX_TEST_SEED=${seed} repeats this run`, { cause: error });
  }
});

function detailOf(
  { tasks, store, cards }: TestCards,
  row: TaskView,
  viewOf: (task: TaskRecord) => TaskView,
): TaskDetail {
  return composeDetail(tasks.task(row.id), row, [], {
    tasks: tasks.service,
    cardStore: store,
    isOpenCard: (cardId) => cards.has(cardId),
    labels: { model: (model) => model },
    modelReason: () => undefined,
    browserOf: () => undefined,
    crew: () => QUIET_CREW,
    viewOf,
  });
}

test('a board that could not be read is read anew, and one that is read misses no card that leaves meanwhile', async (t) => {
  const { world, tasks, start } = home(t);
  // Sixty rows need two slices of at most fifty, so the build lets go of the thread while t1 is
  // already composed.
  for (let place = 1; place <= 60; place += 1) tasks.file(`t${place}`, { status: 'active' });
  world.emit();
  world.closeOut();
  const broken = t.mock.method(tasks.service, 'readProjection', () => {
    throw new Error('The disk is gone.');
  });
  let up: readonly Card[] = world.cards.snapshot();
  const protocol = start({ cards: { snapshot: () => up } });
  // The failed build must not be kept, or the second read would be given the same rejection.
  await assert.rejects(protocol.read(), /The disk is gone/);
  broken.mock.restore();
  const reading = protocol.read();
  // The first slice ran before read() returned, so t1 was composed with its card. Now the card is
  // gone, and the finished board has to show that.
  up = [];
  const { tasks: rows } = await reading;
  assert.equal(rows.find(({ id }) => id === 't1')?.waitingCardId, null);
});

test('a burst is one push, which waits while pushes are held', async (t) => {
  const { tasks, pushes, start, pushed } = home(t);
  const protocol = start();
  await protocol.read();
  tasks.file('t1');
  tasks.service.note('t1', 'a');
  tasks.service.note('t1', 'b');
  await pushed();
  // One filing and two notes raise the sequence to 3, and the single push carries the last number.
  assert.deepEqual(
    pushes.map(({ seq }) => seq),
    [3],
  );
  // Holds are counted, so both have to be let go before anything is sent.
  const [first, second] = [protocol.holdPushes(), protocol.holdPushes()];
  tasks.service.note('t1', 'c');
  first();
  // Calling the same release again must not use up the other hold: the count stays at 1 and no
  // push leaves.
  first();
  await pushed();
  assert.equal(pushes.length, 1);
  second();
  await pushed();
  // The board has fewer rows than the trigger, so the push is the whole board and can be compared
  // with it directly.
  assert.deepEqual([pushes.length, pushes[1]], [2, protocol.board()]);
  const last = protocol.holdPushes();
  tasks.service.note('t1', 'd');
  protocol.dispose();
  // Letting go after disposal owes a push but starts no timer, so the count stays at 2.
  last();
  await pushed();
  assert.equal(pushes.length, 2);
});

test('a page takes pushes from between two changes, drops older ones, and knows when some are missing', () => {
  const board: TaskBoard = { seq: 5, at: 0, projects: [], tasks: [], links: [] };
  const delta = { at: 1, tasks: [], gone: [], links: [] };
  const seqAfter = (from: number, seq: number) => applyTaskBoardPush(board, { ...delta, from, seq })?.seq;
  // The page stands at 5. A push from 3 to 7 overlaps and one from 5 to 7 fits, so both lead to 7.
  // One from 2 to 4 is old and leaves 5. One from 6 to 7 lacks what came between 5 and 6.
  assert.deepEqual([seqAfter(3, 7), seqAfter(5, 7), seqAfter(2, 4), seqAfter(6, 7)], [7, 7, 5, undefined]);
  // An older whole board is dropped too, and the page gets back the very same object.
  assert.equal(applyTaskBoardPush(board, { ...board, seq: 4 }), board);
});

test('a row shows what waits for the captain, what its parts do and where its work stands', async (t) => {
  const { world, tasks, told, start, pushed } = home(t);
  // Changed further down without any write to a task, which is the case that refreshPresentation
  // is there for.
  let posture: WorkPosture = { state: 'active', reason: 'turn' };
  const protocol = start({ crew: () => ({ ...QUIET_CREW, workPosture: () => posture }) });
  tasks.file('t1', { status: 'active' });
  for (const id of ['a', 'b', 'c']) tasks.file(id, { parentId: 't1' });
  for (const id of ['c', 'a']) {
    tasks.now += 1;
    tasks.close(id);
  }
  const row = () => protocol.board().tasks.find(({ id }) => id === 't1');
  // closedIds follows the order of closing, c before a, and not that of filing.
  assert.deepEqual(row()?.children, { total: 3, closed: 2, closedIds: ['c', 'a'] });
  world.emit();
  assert.equal(row()?.waitingCardId, null, 'it is shown once the turn of its author ends');
  world.closeOut();
  assert.deepEqual([row()?.waitingCardId, row()?.flags.needsYou], ['card-t1-1', true]);
  // The app's own card has a row that was filed for it.
  const offer = { cardId: 'host:offer', title: 'Add it?' };
  const { id: offered } = tasks.service.capture.fileCardOperation(offer);
  // The card belongs to no task. The board finds its row through the gate, whose ref is the card's
  // id.
  world.emit({ id: offer.cardId, taskId: undefined, author: 'host' });
  const asks = () => protocol.board().tasks.find(({ id }) => id === offered);
  assert.deepEqual([asks()?.waitingCardId, asks()?.minimizedCardId], [offer.cardId, undefined]);
  world.cards.minimize(offer.cardId, true);
  assert.equal(asks()?.minimizedCardId, offer.cardId);
  await pushed();
  // Forgets what was told so far, so that a later 't1' can come from the refresh alone.
  told.length = 0;
  // With the same posture the rows are composed again but stay the same objects, so nothing counts
  // as published.
  assert.equal(protocol.refreshPresentation(), false);
  posture = { state: 'idle', reason: 'captain' };
  assert.equal(protocol.refreshPresentation(), true);
  assert.deepEqual([row()?.workPosture, told.includes('t1')], [posture, true]);
});
