/*
 * Measures what one tick of the core's clock costs while its tasks are at rest. Two cores run on
 * folders that differ in their number of closed tasks, 1,000 against 10,000, so the ratio between
 * them shows whether old tasks slow the tick. The folders are filled through the task service
 * before a core starts on them.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type Core, startCore } from '../../src/core/index.ts';
import { openDatabase } from '../../src/core/storage/database.ts';
import { TaskService } from '../../src/core/tasks/taskService.ts';
import { testHost } from '../../test/standins/testCore.ts';
import { atMost, type Figure, medianMs, timeRatio } from '../figures.ts';

const LIVE_TASKS = 200;
const LINES_EACH = 20;
const HOUR_MS = 3_600_000;

/** What the one clock does each minute for a crew at rest. */
export default async function* (): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const cores: Core[] = [];
  try {
    for (const closed of [1_000, 10_000]) {
      const folder = mkdtempSync(join(root, `${closed}-`));
      fill(folder, closed);
      cores.push(await startCore(testHost(folder)));
    }
    // Keeps the order of the loop above: the first core has 1,000 closed tasks, the second 10,000.
    const [few, many] = cores.map((core) => () => minute(core));
    if (!few || !many) return;
    // An unmeasured first minute, so that statements prepared once and kept don't count against
    // the second.
    await few();
    yield atMost('watch: statements that a second minute prepares', await preparedBy(few), 'statements', 0);
    yield atMost(`watch: a minute's passes over ${LIVE_TASKS} live tasks`, await medianMs(few), 'ms', 100);
    const ratio = await timeRatio(few, many);
    yield atMost('watch: the same behind 10,000 closed tasks', ratio, 'times as long as behind 1,000', 1.3);
  } finally {
    // The cores end before their folders are removed.
    for (const core of cores) await core.dispose();
    rmSync(root, { recursive: true, force: true });
  }
}

async function minute({ services }: Core): Promise<void> {
  services.ticker.tick();
  // Lets a turn of the event loop pass, so that what the tick put off until then counts too.
  await nextTurn();
}

async function preparedBy(work: () => Promise<void>): Promise<number> {
  const { prepare } = DatabaseSync.prototype;
  let count = 0;
  // Replacing the method on the prototype counts the statements of every connection in this
  // process, without a handle on the core's own. Hence the finally block, which puts the real one
  // back.
  DatabaseSync.prototype.prepare = function (...sql) {
    count += 1;
    return prepare.apply(this, sql);
  };
  try {
    await work();
  } finally {
    DatabaseSync.prototype.prepare = prepare;
  }
  return count;
}

/** Crewmates that have sat idle for hours, half of them until tomorrow and half until another's work closes. */
function fill(folder: string, closed: number): void {
  const db = openDatabase(folder);
  const tasks = new TaskService({ db });
  const file = (id: string) => tasks.create({ id, title: `Mend ${id}`, prompt: 'Mend it', repoId: null });
  tasks.atomic(() => {
    for (let index = 0; index < closed; index += 1) {
      file(`closed-${index}`);
      tasks.close(`closed-${index}`, { status: 'done', reason: 'finished', actor: 'steerwright' });
    }
    for (let index = 0; index < LIVE_TASKS; index += 1) {
      const id = `live-${index}`;
      tasks.create({ id, title: `Mend ${id}`, prompt: 'Mend it', repoId: null, status: 'active' });
      tasks.turns.setSessionFile(id, `/sessions/${id}.jsonl`);
      for (let line = 0; line < LINES_EACH; line += 1)
        tasks.turns.noteProgress(id, `Step ${line}`, 'crewmate');
      tasks.turns.recordReport(id, 'Done with that.');
      tasks.turns.markIdle(id, Date.now() - HOUR_MS);
      // Even tasks are held for a day, odd ones wait for the task before them: live-1 is blocked
      // by live-0, which exists by then. That makes 100 of each.
      if (index % 2 === 0) tasks.turns.hold(id, Date.now() + 24 * HOUR_MS, 'until tomorrow');
      else tasks.graph.link(`live-${index - 1}`, id, 'blocks', 'steerwright');
    }
  });
  db.close();
}
