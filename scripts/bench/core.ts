/*
 * Measures what the core costs by itself and yields each result as a figure with its limit: starts
 * on fresh and well-used folders, the overhead of requests and events, and memory at rest. It is a
 * generator, so the work behind a figure runs only when the consumer asks for it. The folders used
 * lie under one temporary root, which the finally block removes even if a measurement throws.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Core, startCore } from '../../src/core/index.ts';
import { openDatabase } from '../../src/core/storage/database.ts';
import { testHost } from '../../test/standins/testCore.ts';
import { atMost, type Figure, median, medianMs, timeRatio } from '../figures.ts';

const CLOSED_TASKS = 10_000;
/**
 * Calls in one timed sample, since a single one is too short to time well; the results are divided
 * by it again.
 */
const REPEATS = 5_000;
/** Enough short starts that a busy machine slows both kinds alike. */
const STARTS = 75;

export default async function* (): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  try {
    const startFresh = () => startAndStop(mkdtempSync(join(root, 'fresh-')));
    yield atMost('core start on a fresh folder', await medianMs(startFresh), 'ms', 300);

    const used = mkdtempSync(join(root, 'used-'));
    // This untimed start leaves behind what a first start creates, so the comparison below does
    // not count that work.
    await startAndStop(used);
    const full = mkdtempSync(join(root, 'full-'));
    closeTasks(full, CLOSED_TASKS);
    const ratio = await timeRatio(
      () => startAndStop(used),
      () => startAndStop(full),
      STARTS,
    );
    yield atMost('core start with 10,000 closed tasks', ratio, 'times a start without them', 1.2);

    const core = await startCore(testHost(mkdtempSync(join(root, 'open-'))));
    yield atMost('core request beyond its handler', await requestUs(core), 'µs', 50);
    yield atMost('core event to 10 sinks', await eventUs(core), 'µs', 20);
    await core.dispose();

    yield atMost('core memory while idle', idleMb(mkdtempSync(join(root, 'idle-'))), 'MB', 40);
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}

async function startAndStop(folder: string): Promise<void> {
  const core = await startCore(testHost(folder));
  await core.dispose();
}

function closeTasks(folder: string, count: number): void {
  const db = openDatabase(folder);
  const add = db.prepare(
    `INSERT INTO tasks (id, title, status, closed_reason, key, seq, project_id, created_at, updated_at, closed_at)
     VALUES (?, ?, 'done', 'settled', ?, ?, 'scratch', ?, ?, ?)`,
  );
  // One transaction around the loop spares a commit for each row. The loop's number fills several
  // columns: task 7 gets the id task-7, the key T-7, seq 7 and 7 for its three times.
  db.transaction(() => {
    for (let task = 1; task <= count; task += 1) {
      add.run(`task-${task}`, `Mend the login page, part ${task}`, `T-${task}`, task, task, task, task);
    }
  });
  db.close();
}

/** What the checks and the context add: the handler that is asked only gives back what it holds. */
async function requestUs({ dispatch }: Core): Promise<number> {
  const ms = await medianMs(async () => {
    for (let request = 0; request < REPEATS; request += 1) await dispatch('amx:app:healthcheck', []);
  });
  return (ms / REPEATS) * 1_000;
}

async function eventUs({ events }: Core): Promise<number> {
  let heard = 0;
  for (let sink = 0; sink < 10; sink += 1) {
    events.subscribe(() => {
      heard += 1;
    });
  }
  const ms = await medianMs(() => {
    for (let event = 0; event < REPEATS; event += 1) {
      events.emit('amx:event', { type: 'assistant_delta', taskId: 'task-1', text: 'Opening the ' });
    }
  });
  // The closure may have run several times, so the total is not known here. A complete run adds 10
  // × 5,000 = 50,000, so a remainder means that some sink was skipped.
  if (heard % (10 * REPEATS) !== 0) throw new Error('a sink missed an event');
  return (ms / REPEATS) * 1_000;
}

/** How much more memory a process holds with an idle core than with only its modules loaded. */
function idleMb(folder: string): number {
  const modules = [
    import.meta.resolve('../../src/core/index.ts'),
    import.meta.resolve('../../test/standins/testCore.ts'),
  ];
  const load = `const [{ startCore }, { testHost }] = await Promise.all(${JSON.stringify(modules)}.map((path) => import(path)));`;
  const start = `const core = await startCore(testHost(${JSON.stringify(folder)}));`;
  // The wait lets start-up work settle, and gc exists only because of the --expose-gc flag. The
  // explicit exit ends the process even if the core still holds timers or handles open.
  const settle = `await new Promise((resolve) => setTimeout(resolve, 1_000)); gc(); console.log(process.memoryUsage.rss()); process.exit();`;
  const heldBy = (source: string) =>
    Number(
      execFileSync(process.execPath, ['--expose-gc', '--input-type=module', '-e', source], {
        encoding: 'utf8',
      }),
    );
  // Subtracting a process that loads the same modules but starts no core leaves the core's own
  // share.
  const differences = [1, 2, 3].map(() => heldBy(load + start + settle) - heldBy(load + settle));
  return median(differences) / 1_000_000;
}
