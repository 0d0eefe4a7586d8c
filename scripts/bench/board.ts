/*
 * Compares a core behind 1,000 closed tasks with one behind 10,000, both with the same number of
 * live ones, and then follows changes to a page. filledHome writes each record through a core and
 * moves the closing times back directly in the database. The order matters: the first reading of
 * the large core has to be timed before anything else reads its board, and both boards have been
 * read before their changes are compared. The page is opened last, on the large core.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type Core, startCore } from '../../src/core/index.ts';
import { openDatabase } from '../../src/core/storage/database.ts';
import { EMPTY_FIRST_RUN } from '../../src/shared/records/firstRun.ts';
import { openWindow } from '../../test/standins/homeWindow.ts';
import { testHost } from '../../test/standins/testCore.ts';
import { atMost, type Figure, median, medianMs, timeRatio } from '../figures.ts';

const LIVE_TASKS = 200;
const FEW_CLOSED = 1_000;
const MANY_CLOSED = 10_000;
/** Long enough ago that no board shows them. */
const CLOSED_AGO_MS = 30 * 24 * 3_600_000;
const STARTS = 15;
const CHANGES = 1_000;
/**
 * Evaluated in the page. While no task is shown it gives undefined, so a wait on it goes on
 * instead of failing.
 */
const SHOWN = 'document.querySelector("[data-stage-entry=shown] [data-card-title]")?.textContent';

/** How long the board of tasks takes from a change to the captain's eye, however much work closed before. */
export default async function* (): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  // Run from first to last. The window's end is put in front, so it closes before the core that it
  // talks to.
  const ends: (() => unknown)[] = [];
  try {
    const few = await filledHome(join(root, 'few'), FEW_CLOSED);
    const many = await filledHome(join(root, 'many'), MANY_CLOSED);
    // Each timed run covers a start and the dispose after it, so the folder is free for the next
    // run.
    const start = (folder: string) => async () => (await startCore(testHost(folder))).dispose();
    const [fewMs, manyMs] = [await medianMs(start(few), STARTS), await medianMs(start(many), STARTS)];
    yield atMost(
      'board: core start with 10,000 closed tasks in place of 1,000',
      manyMs - fewMs,
      'ms more',
      100,
    );

    const [small, large] = [await startCore(testHost(few)), await startCore(testHost(many))];
    ends.push(small.dispose, large.dispose);
    yield atMost(
      'board: longest hold of the core by its first reading',
      await longestHoldMs(large),
      'ms',
      50,
    );
    // The large board was read just above; this brings the small one to the same state, so the
    // ratio compares changes and not a first reading.
    await small.services.taskBoard.read();
    const ratio = await timeRatio(changes(small), changes(large));
    yield atMost(
      'board: after a change, behind 10,000 closed tasks',
      ratio,
      'times as long as behind 1,000',
      1.2,
    );
    yield atMost('board: 1,000 changes in one turn', await pushesOf(large), 'pushes', 1);

    const { until } = await openWindow(
      { after: (end) => void ends.unshift(end) },
      { core: large },
      {
        'amx:app:first-run': () => EMPTY_FIRST_RUN,
      },
    );
    await large.dispatch('amx:tasks:show', ['live-7']);
    // Waits for the title that filledHome gave, "Mend live-7", so that opening the task doesn't
    // count towards the first round.
    await until(`${SHOWN}?.startsWith('Mend')`);
    const times: number[] = [];
    for (let round = 0; round < 15; round += 1) {
      const from = performance.now();
      // Every round has a title of its own, so the wait can't be met by what the round before left
      // on the page.
      large.services.tasks.updateFields('live-7', { title: `Round ${round}` }, 'captain');
      await until(`${SHOWN} === 'Round ${round}'`);
      times.push(performance.now() - from);
    }
    yield atMost('board: a change among 200 live tasks on the page', median(times), 'ms', 200);
  } finally {
    for (const end of ends) await end();
    rmSync(root, { recursive: true, force: true });
  }
}

/** A folder whose record holds live tasks and work that closed long ago. */
async function filledHome(folder: string, closed: number): Promise<string> {
  const core = await startCore(testHost(folder));
  const { tasks } = core.services;
  const file = (id: string) =>
    tasks.create({ id, title: `Mend ${id}`, prompt: '', repoId: null, startPolicy: 'on-request' });
  tasks.atomic(() => {
    for (let place = 0; place < LIVE_TASKS; place += 1) file(`live-${place}`);
    for (let place = 0; place < closed; place += 1) {
      file(`closed-${place}`);
      tasks.close(`closed-${place}`, { status: 'done', reason: 'finished', actor: 'steerwright' });
    }
  });
  // The core must be done with the folder before the database is opened beside it.
  await core.dispose();
  const db = openDatabase(folder);
  // Takes 2,592,000,000 ms, which is 30 days, off each closing time. Live tasks don't have the
  // status 'done' and stay as they are.
  db.prepare("UPDATE tasks SET closed_at = closed_at - ? WHERE status = 'done'").run(CLOSED_AGO_MS);
  db.close();
  return folder;
}

/**
 * One run makes 20 changes and asks for the board after each, so every change has to be worked in
 * separately.
 */
function changes({ services: { tasks, taskBoard } }: Core): () => void {
  return () => {
    for (let place = 0; place < 20; place += 1) {
      tasks.note(`live-${place}`, 'Noted');
      taskBoard.board();
    }
  };
}

/** How long nobody else got a turn while the board was put together for the first time. */
async function longestHoldMs({ services }: Core): Promise<number> {
  let isReading = true;
  let longest = 0;
  const watch = async () => {
    for (let last = performance.now(); isReading; last = performance.now()) {
      // Comes back once the event loop gets round to it. If the reading keeps the thread for 30 ms
      // without a break, this gap is at least 30 ms.
      await nextTurn();
      longest = Math.max(longest, performance.now() - last);
    }
  };
  // Runs up to its first await at once, so the clock starts before the reading does.
  const watched = watch();
  await services.taskBoard.read();
  isReading = false;
  // The last gap is measured only after the flag has changed, so the result has to wait for it.
  await watched;
  return longest;
}

async function pushesOf({ services: { tasks }, events }: Core): Promise<number> {
  let pushes = 0;
  const pushed = Promise.withResolvers<void>();
  const stop = events.subscribe((...[channel]) => {
    if (channel !== 'amx:tasks:board') return;
    pushes += 1;
    pushed.resolve();
  });
  // No await in between, so all changes fall into one turn of the event loop. Each of the 200 live
  // tasks is noted five times.
  for (let place = 0; place < CHANGES; place += 1) tasks.note(`live-${place % LIVE_TASKS}`, 'Noted');
  await pushed.promise;
  // The first push has come; this leaves time for any further ones, which would raise the count
  // above 1.
  await new Promise((resolve) => setTimeout(resolve, 200));
  stop();
  return pushes;
}
