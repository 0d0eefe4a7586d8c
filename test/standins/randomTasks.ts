/*
 * Produces a repeatable stream of numbers from a seed and turns it into random operations on a
 * test's task store. `randomTasks` returns a table of acts and the helpers they draw with; the
 * caller picks and runs them. All choices come from the one stream, so the same seed and the same
 * order of calls repeat a run, and an added or removed draw changes everything after it. The list
 * of ids is shared: filing appends to it, and the other acts choose their tasks from it.
 */
import assert from 'node:assert/strict';
import type { TestTasks } from './testTasks.ts';

/** Numbers from 0 up to 1 that a seed repeats. */
export function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    // `| 0` keeps the state a 32-bit integer, so it wraps instead of growing past what a number
    // holds exactly.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // `>>> 0` reads the bits as unsigned, so the result is never negative and never reaches 1: -1
    // becomes 4294967295, which divided by 2 ** 32 is just below 1.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Does anything that can be done to tasks, in an order that the numbers decide. */
export function randomTasks(tasks: TestTasks, random: () => number) {
  const projects = [
    'scratch',
    tasks.addRepo('alpha', 'ALP', { delivery: 'queue-pr' }),
    tasks.addRepo('beta', 'BET'),
  ];
  // Ids are never taken out, so closed and dropped tasks are still chosen, and acts meet them too.
  const ids: string[] = [];
  // With three items, 0.5 gives index 1. An empty list gives `undefined` and fails the assertion,
  // while `null` is a valid item. So at least one task must be filed before an act that needs one.
  const pick = <Item>(items: readonly Item[]): Item => {
    const item = items[Math.floor(random() * items.length)];
    assert.ok(item !== undefined);
    return item;
  };
  const task = () => pick(ids);
  // The value is drawn only when the first number is below 0.3, so a skipped one uses up one
  // number and no more.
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
    // The id is added only after filing, so a task can't be its own parent or blocker, and one
    // that fails to be filed is never picked.
    ids.push(id);
  };
  // One step describes a new task and the other names an existing one. Each `task()` is a separate
  // draw, so a step may hold, wait for or name the very task that is merging.
  const mergeWithSteps = (id: string) => {
    const { service } = tasks;
    const steps = [
      { title: `Step of ${id}`, goal: 'g', why: 'w', holds: [task()], blockedBy: [task()] },
      { task: task(), blockedBy: [task()], holds: [task()] },
    ];
    // The steps and the merge go in together, and the steps are stored first, under the revision 1
    // that the completion names, so that closing can find them.
    service.atomic(() => {
      service.delivery.updateChangePresentation(id, () => ({
        revisions: [{ revision: 1, afterMerge: steps }],
        completion: { revision: 1 },
      }));
      tasks.close(id, 'merged');
    });
  };
  let asks = 0;
  // `file` stands here three times, so an even pick files a task three times as often as it does
  // any other act. Nothing is caught here: what the service refuses with an error reaches the
  // caller.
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
    () => tasks.service.moves.toProject(task(), pick(projects), 'captain'),
    () => tasks.close(task()),
    () => mergeWithSteps(task()),
    () => tasks.service.dropWithChildren(task(), 'dropped', 'captain', maybe(task)),
    () => tasks.service.note(task(), 'noted', { about: [task()] }),
    () => tasks.service.updateFields(task(), { title: pick(['x', 'y']), project: pick(projects) }, 'captain'),
    () => tasks.service.placement.setHold(task(), pick([null, { kind: 'captain' }])),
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
  ];
  return { ids, pick, task, file, acts };
}
