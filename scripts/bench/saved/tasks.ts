/*
 * Measures whether the task service's repeated reads stay as fast when ten times as many closed
 * tasks lie behind them. Two databases get the same open tasks and different numbers of closed
 * ones; a read must answer the same in both before its time is compared. Writing is measured at
 * the end, on the larger record. The helper that chooses how often to repeat a short read also
 * serves the benchmark of the other stores.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openDatabase } from '../../../src/core/storage/database.ts';
import { TaskService } from '../../../src/core/tasks/taskService.ts';
import { atMost, type Figure, medianMs, timeRatio } from '../../figures.ts';

const OPEN_TASKS = 60;
const FEW_CLOSED = 1_000;
const MANY_CLOSED = 10_000;
/**
 * The notes written in a single transaction, spread over the open tasks.
 */
const EVENTS = 1_000;

/** The reads that the app repeats while it runs. Each answers how many rows it found. */
const READS: Readonly<Record<string, (tasks: TaskService) => number>> = {
  'every live task': (tasks) => tasks.listLive().length,
  'tasks that may start': (tasks) => tasks.graph.listReady().length,
  'work that is counted': (tasks) => tasks.graph.count('open', 'work') + tasks.graph.count('active', 'work'),
  'a task with its timeline': (tasks) => tasks.timeline(tasks.resolve('open-7')?.id ?? '').length,
  "a task's parts and waits": (tasks) =>
    tasks.graph.children('open-0').length + tasks.graph.waitingOn('open-9').length,
  'where a task came from': (tasks) => tasks.capture.asksAbove('open-1').length,
  'messages without an answer': (tasks) => tasks.capture.listUnendedAsks().length,
  "a card's task": (tasks) => (tasks.capture.openCardTaskFor('card-1') ? 1 : 0),
};

export async function* measureTasks(): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const few = fill(mkdtempSync(join(root, 'few-')), FEW_CLOSED);
  const many = fill(mkdtempSync(join(root, 'many-')), MANY_CLOSED);
  try {
    for (const [name, read] of Object.entries(READS)) {
      // Closed tasks must not show up in any of these reads. If they did, the ratio would compare
      // different answers.
      if (read(few.tasks) !== read(many.tasks))
        throw new Error(`${name}: closed tasks changed what is found`);
      const repeats = await repeatsFor(() => read(few.tasks));
      const often = (tasks: TaskService) => () => {
        for (let repeat = 0; repeat < repeats; repeat += 1) read(tasks);
      };
      const ratio = await timeRatio(often(few.tasks), often(many.tasks));
      yield atMost(`saved: ${name}, behind 10,000 closed tasks`, ratio, 'times as long as behind 1,000', 1.1);
    }
    // Goes round the open tasks: event 65 lands on `open-5`. Each run leaves its notes in the
    // record, so this comes after the reads have been compared.
    const write = () =>
      many.tasks.atomic(() => {
        for (let event = 0; event < EVENTS; event += 1)
          many.tasks.note(`open-${event % OPEN_TASKS}`, 'Noted');
      });
    yield atMost('saved: 1,000 task events in one transaction', await medianMs(write), 'ms', 100);
  } finally {
    few.db.close();
    many.db.close();
    rmSync(root, { recursive: true, force: true });
  }
}

/** How often a read is repeated so that one measurement takes some 20 ms, whatever the read costs. */
export async function repeatsFor(read: () => unknown): Promise<number> {
  // The time of a hundred reads in ms, as a single one may be too short to measure well.
  const hundred = await medianMs(() => {
    for (let repeat = 0; repeat < 100; repeat += 1) read();
  });
  // 20 ms divided by the cost of one read, which is `hundred / 100`. If a hundred take 4 ms, the
  // answer is 500. A read of 50 ms would round to 0, so at least one is kept.
  return Math.max(1, Math.round(2_000 / hundred));
}

function fill(folder: string, closed: number) {
  const db = openDatabase(folder);
  const tasks = new TaskService({ db, strict: true });
  // A task without a parent gets no `parentId` key at all, rather than one that is undefined.
  const file = (id: string, parentId?: string) =>
    tasks.create({
      id,
      title: `Mend ${id}`,
      prompt: 'Goal: Mend it',
      repoId: null,
      ...(parentId && { parentId }),
    });
  tasks.atomic(() => {
    // The closed tasks go in first, so the open ones lie behind them in the order of filing.
    for (let index = 0; index < closed; index += 1) {
      file(`closed-${index}`);
      tasks.close(`closed-${index}`, { status: 'done', reason: 'finished', actor: 'steerwright' });
    }
    tasks.capture.openAsk({ id: 'message', text: 'Mend the login page' });
    for (let index = 0; index < OPEN_TASKS; index += 1) {
      // Tasks 1, 11, 21 and so on up to 51 become the six parts of `open-0`, which is filed before
      // them.
      file(`open-${index}`, index % 10 === 1 ? 'open-0' : undefined);
      // Here task 8 blocks task 9, 18 blocks 19, and so on. The read of what `open-9` waits on
      // depends on this pair.
      if (index % 10 === 9) tasks.graph.link(`open-${index - 1}`, `open-${index}`, 'blocks', 'captain');
    }
    // The message is tied to `open-0`, while the read asks from `open-1`, its part, and so has to
    // climb to the parent to find it.
    tasks.capture.attachAsk('message', 'open-0', { via: 'tool:spawn_crewmate', started: true });
    tasks.capture.fileDecision({ cardId: 'card-1', title: 'Which way?' });
  });
  return { db, tasks };
}
