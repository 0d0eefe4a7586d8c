import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import { openDatabase } from '../storage/database.ts';
import { TaskGraphRefusal } from './refusals.ts';
import type { TaskService } from './taskService.ts';
import type { TaskChange } from './taskWriter.ts';

const STEPS = 1_500;

/** Numbers from 0 up to 1 that a seed repeats. */
function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** What a view holds that reads everything once and from then on follows the changes. */
class FollowingView {
  readonly #service: TaskService;
  readonly #records: Map<string, TaskRecord>;
  readonly #lines = new Map<string, string[]>();
  #seq: number;
  /** A listener's throw ends no write, so what is wrong is kept for the run. */
  failure: unknown;

  constructor(service: TaskService) {
    this.#service = service;
    this.#records = new Map(service.list().map((record) => [record.id, record]));
    this.#seq = service.boardSeq();
    service.onChange((change) => {
      try {
        this.#follow(change);
      } catch (error) {
        this.failure ??= error;
      }
    });
  }

  #follow({ seq, taskIds, events, removed }: TaskChange): void {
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
      assert.deepEqual(timeline.slice(timeline.length - lines.length), lines);
    }
  }
}

test('whatever is done to tasks, walks end, keys never repeat and listeners know what is saved', (t) => {
  const seed = Number(process.env.AMBROVEX_TEST_SEED ?? Date.now() % 1_000_000);
  const random = randomFrom(seed);
  const db = openDatabase(testFolder(t));
  t.after(() => db.close());
  const tasks = new TestTasks({ db });
  const projects = [
    'scratch',
    tasks.addRepo('alpha', 'ALP', { delivery: 'queue-pr' }),
    tasks.addRepo('beta', 'BET'),
  ];
  let view = new FollowingView(tasks.service);

  const ids: string[] = [];
  const keyOwners = new Map<string, string>();
  const pick = <Item>(items: readonly Item[]): Item => {
    const item = items[Math.floor(random() * items.length)];
    assert.ok(item !== undefined);
    return item;
  };
  const task = () => pick(ids);
  const maybe = <Value>(value: () => Value): Value | undefined => (random() < 0.3 ? value() : undefined);
  const file = () => {
    const id = `t${ids.length}`;
    const parentId = ids.length > 0 ? maybe(task) : undefined;
    const blocker = ids.length > 0 ? maybe(task) : undefined;
    tasks.file(id, {
      repoId: pick([null, 'alpha', 'beta']),
      startPolicy: pick(['when-ready', 'on-request']),
      status: random() < 0.1 ? 'active' : 'open',
      ...(parentId && { parentId }),
      ...(blocker && { blockedBy: [blocker], shape: { basis: blocker } }),
    });
    ids.push(id);
  };
  const mergeWithSteps = (id: string) => {
    const { service } = tasks;
    const steps = [
      { title: `Step of ${id}`, goal: 'g', why: 'w', holds: [task()], blockedBy: [task()] },
      { task: task(), blockedBy: [task()], holds: [task()] },
    ];
    service.atomic(() => {
      service.delivery.updateChangePresentation(id, () => ({
        revisions: [{ revision: 1, afterMerge: steps }],
        completion: { revision: 1 },
      }));
      tasks.close(id, 'merged');
    });
  };
  let asks = 0;
  const acts: readonly (() => void)[] = [
    file,
    file,
    file,
    () =>
      tasks.service.graph.link(
        task(),
        task(),
        pick(['blocks', 'blocks', 'replaced-by', 'related']),
        'captain',
      ),
    () => tasks.service.graph.unlink(task(), task(), 'blocks', 'captain'),
    () => tasks.service.graph.carryWait(task(), task(), task(), 'host'),
    () => tasks.service.setParent(task(), pick([null, task()]), 'steerwright'),
    () => tasks.service.moveToProject(task(), pick(projects), 'captain'),
    () => tasks.close(task()),
    () => mergeWithSteps(task()),
    () => tasks.service.dropWithChildren(task(), 'dropped', 'captain', maybe(task)),
    () => tasks.service.note(task(), 'noted', { about: [task()] }),
    () => tasks.service.updateFields(task(), { title: pick(['x', 'y']), project: pick(projects) }, 'captain'),
    () => tasks.service.placement.setGate(task(), pick([null, { kind: 'captain' }])),
    () => tasks.service.turns.setSessionFile(task(), '/sessions/one.jsonl'),
    () => {
      const id = `m${asks++}`;
      tasks.service.capture.openAsk({ id, text: id });
      tasks.service.capture.attachAsk(id, task(), {
        via: 'tool:x',
        started: random() < 0.5,
        tie: random() < 0.2,
      });
    },
    () => {
      if (random() < 0.8) return;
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
        if (!(error instanceof TaskGraphRefusal)) throw error;
        assert.equal(tasks.service.boardSeq(), before, 'a refusal took a number');
      }
      for (const { id, key } of tasks.changes
        .splice(0)
        .flatMap((change) => change.taskIds.map((at) => tasks.task(at)))) {
        assert.equal(keyOwners.get(key) ?? id, id, `${key} was given twice`);
        keyOwners.set(key, id);
      }
      if (view.failure) throw view.failure;
      const reached = tasks.task(task());
      tasks.service.graph.waitChain(reached);
      checkThreads(tasks.service, reached.id);
    }
    checkGraph(tasks.service);
    view.check();
    assert.ok(ids.length > 100 && tasks.service.listLive().length > 0);
  } catch (error) {
    throw new Error(`AMBROVEX_TEST_SEED=${seed} repeats this run`, { cause: error });
  }
});

/** No live task waits for itself, be it through its parts. */
function checkGraph(service: TaskService): void {
  const { graph } = service;
  for (const { id } of service.listLive()) {
    assert.equal(graph.containerLoop(id), undefined);
    for (const blocker of graph.blockers(id)) assert.equal(graph.circle(blocker.id, id), undefined);
  }
}

/** A task's messages from beyond it are the one that its origin quotes. */
function checkThreads(service: TaskService, id: string): void {
  const line = service.capture.originAbout(id);
  const own = service.timeline(id).flatMap(({ kind, ref }) => (kind === 'ask' && ref ? ref : []));
  const replaced = service.graph.linksTo(id, 'replaced-by').length > 0;
  const beyond = service.capture.asksAbove(id).filter((ask) => !own.includes(ask.id));
  if (replaced) return;
  if (line?.kind === 'asked' && line.through > 0) {
    assert.ok(beyond.length <= 1 && beyond.every(({ text }) => text === line.text));
  } else assert.deepEqual(beyond, []);
}
