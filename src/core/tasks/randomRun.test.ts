/*
 * Does 1,500 random acts on a task store and checks its rules after each of them. A
 * `FollowingView` listens to the changes and must end up with the same records as a fresh reading,
 * also across restarts. Keys are remembered for the whole run to catch one that is given to two
 * tasks. The random numbers come from one seed, and a failure names it so that the run can be
 * repeated.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { randomFrom, randomTasks } from '../../../test/standins/randomTasks.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import { openDatabase } from '../storage/database.ts';
import { TaskGraphRefusal } from './refusals.ts';
import type { TaskService } from './taskService.ts';
import type { TaskChange } from './taskWriter.ts';

const STEPS = 1_500;

/** What a view holds that reads everything once and from then on follows the changes. */
class FollowingView {
  readonly #service: TaskService;
  readonly #records: Map<string, TaskRecord>;
  /**
   * Holds only the lines told since this view began, not the earlier ones of the timeline.
   */
  readonly #lines = new Map<string, string[]>();
  #seq: number;
  /** A listener's throw ends no write, so what is wrong is kept for the run. */
  failure: unknown;

  constructor(service: TaskService) {
    this.#service = service;
    this.#records = new Map(service.list().map((record) => [record.id, record]));
    // Has to be the number at the time of the reading above, as the first change must carry the
    // next one.
    this.#seq = service.boardSeq();
    service.onChange((change) => {
      try {
        this.#follow(change);
      } catch (error) {
        // Keeps the first failure, since later ones may merely follow from it.
        this.failure ??= error;
      }
    });
  }

  #follow({ seq, taskIds, events, removed }: TaskChange): void {
    // After 7 only 8 is accepted: 9 means that a change was missed, 7 that one came twice.
    assert.equal(seq, this.#seq + 1, 'a change was missed or told twice');
    this.#seq = seq;
    for (const id of taskIds) {
      const task = this.#service.get(id);
      assert.ok(task, `${id} was changed and is not there`);
      this.#records.set(id, task);
    }
    for (const { taskId, text } of events) {
      this.#lines.set(taskId, [...(this.#lines.get(taskId) ?? []), text]);
    }
    for (const id of removed) this.#records.delete(id);
  }

  /** Compares what was followed with what a fresh reading finds. */
  check(): void {
    const saved = this.#service.list();
    assert.equal(this.#records.size, saved.length);
    for (const record of saved) {
      assert.deepEqual(this.#records.get(record.id), record);
      const lines = this.#lines.get(record.id) ?? [];
      const timeline = this.#service.timeline(record.id).map(({ text }) => text);
      // Compares just the end of the timeline. With 5 lines saved and 2 followed, the last 2 must
      // match; with none followed, both sides are empty.
      assert.deepEqual(timeline.slice(timeline.length - lines.length), lines);
    }
  }
}

test('whatever is done to tasks, walks end, keys never repeat and listeners know what is saved', (t) => {
  // A given seed repeats a run, otherwise the clock supplies one below a million.
  const seed = Number(process.env.AMBROVEX_TEST_SEED ?? Date.now() % 1_000_000);
  const random = randomFrom(seed);
  const db = openDatabase(testFolder(t));
  t.after(() => db.close());
  const tasks = new TestTasks({ db });
  const { ids, pick, task, file, acts: others } = randomTasks(tasks, random);
  let view = new FollowingView(tasks.service);

  const keyOwners = new Map<string, string>();
  const acts: readonly (() => void)[] = [
    ...others,
    () => {
      // Goes on in about one of five picks, so that restarts stay rarer than the other acts.
      if (random() < 0.8) return;
      // The old view must be checked before the restart, since the next line replaces it with one
      // that knows only the new service.
      view.check();
      view = new FollowingView(tasks.restart());
    },
  ];

  try {
    file();
    for (let step = 0; step < STEPS; step += 1) {
      tasks.now += 1;
      const before = tasks.service.boardSeq();
      try {
        pick(acts)();
      } catch (error) {
        // A refusal by the graph is a proper outcome of a random act, any other error ends the
        // run. A refused act must not have used up a change number, or listeners would see a gap.
        if (!(error instanceof TaskGraphRefusal)) throw error;
        assert.equal(tasks.service.boardSeq(), before, 'a refusal took a number');
      }
      for (const { id, key } of tasks.changes
        .splice(0)
        .flatMap((change) => change.taskIds.map((at) => tasks.task(at)))) {
        // A key seen for the first time passes, as the task is then compared with itself. Later
        // the key must still belong to the same id.
        assert.equal(keyOwners.get(key) ?? id, id, `${key} was given twice`);
        keyOwners.set(key, id);
      }
      if (view.failure) throw view.failure;
      const reached = tasks.task(task());
      // The result doesn't matter; the walk along the waits just has to come to an end.
      tasks.service.graph.waitChain(reached);
      checkThreads(tasks.service, reached.id);
    }
    checkGraph(tasks.service);
    view.check();
    // Guards against a run that passes because hardly anything was filed or all of it was closed.
    assert.ok(ids.length > 100 && tasks.service.listLive().length > 0);
  } catch (error) {
    throw new Error(`AMBROVEX_TEST_SEED=${seed} repeats this run`, { cause: error });
  }
});

/** No live task waits for itself, be it through its parts. */
function checkGraph(service: TaskService): void {
  const { graph } = service;
  for (const { id } of service.listLive()) {
    // No path of waits may lead from a part back to the task it belongs to, and the same holds for
    // blockers below.
    for (const part of graph.children(id)) assert.equal(graph.circle(part.id, id), undefined);
    for (const blocker of graph.blockers(id)) assert.equal(graph.circle(blocker.id, id), undefined);
  }
}

/** A task's messages from beyond it are the one that its origin quotes. */
function checkThreads(service: TaskService, id: string): void {
  const line = service.capture.originAbout(id);
  // Asks that stand in the task's own timeline don't count as messages from beyond it.
  const own = service.timeline(id).flatMap(({ kind, ref }) => (kind === 'ask' && ref ? ref : []));
  const replaced = service.graph.linksTo(id, 'replaced-by').length > 0;
  const beyond = service.capture.asksAbove(id).filter((ask) => !own.includes(ask.id));
  // Tasks linked as replaced are left out of the comparison.
  if (replaced) return;
  if (line?.kind === 'asked' && line.through > 0) {
    // At most one ask may remain, and its text must be the quoted one. Without a quoted ask,
    // nothing may remain.
    assert.ok(beyond.length <= 1 && beyond.every(({ text }) => text === line.text));
  } else assert.deepEqual(beyond, []);
}
