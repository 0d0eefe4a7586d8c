/*
 * Finds the longest stretch for which a watch over 200 live tasks keeps the core's thread from
 * other work. The project is stored before the core starts, and the test forge is put in place
 * before the tasks are filled in, because filling already runs their checks. Ten passes of a
 * watcher follow, while a loop beside them notes the gaps between turns of the event loop.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type Core, startCore } from '../../../src/core/index.ts';
import { CheckWatcher } from '../../../src/core/settling/checks/checkWatcher.ts';
import { openDatabase } from '../../../src/core/storage/database.ts';
import { RepoStore } from '../../../src/core/storage/repoStore.ts';
import { HostedForge } from '../../../test/standins/hostedForge.ts';
import { WEB } from '../../../test/standins/hostedRepo.ts';
import { testHost } from '../../../test/standins/testCore.ts';
import { atMost, type Figure } from '../../figures.ts';

const LIVE_TASKS = 200;
const CHECKS_EACH = 20;
const MINUTE_MS = 60_000;

/** How long the core's thread is held at a stretch while it looks at the running checks of every live task. */
export async function* measureWatchedChecks(): AsyncGenerator<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  addProject(folder);
  const core = await startCore(testHost(folder));
  try {
    const forge = new HostedForge(CHECKS_EACH);
    core.services.forges.forgeAt = () => forge;
    await fill(core);
    const { settling, changeChecks, ticker } = core.services;
    const watcher = new CheckWatcher(settling, changeChecks);
    const held: number[] = [];
    for (let minute = 1; minute <= 10; minute += 1) {
      // Each pass is told a time one minute further on, so nothing really waits: the third gets a
      // clock 180,000 ms ahead.
      held.push(await longestHold(() => watcher.pass(ticker.now() + minute * MINUTE_MS)));
    }
    const words = `merge: the thread is held at a stretch by a minute's watch over ${LIVE_TASKS} live tasks`;
    // The worst of the ten passes counts and not their median, as a single long hold is already
    // felt.
    yield atMost(words, Math.max(...held), 'ms', 50);
  } finally {
    await core.dispose();
    rmSync(folder, { recursive: true, force: true });
  }
}

function addProject(folder: string): void {
  const db = openDatabase(folder);
  new RepoStore(db).add(WEB, Date.now());
  db.close();
}

/** Each crewmate has read its running checks once, and waits. */
async function fill({ services }: Core): Promise<void> {
  const { tasks, settling } = services;
  for (let index = 0; index < LIVE_TASKS; index += 1) {
    const id = `live-${index}`;
    // Points at the project by its id, so addProject must have run on this folder before.
    tasks.create({ id, title: `Mend ${id}`, prompt: 'Mend it', repoId: WEB.id, status: 'active' });
    tasks.placement.setWorkspace(id, { cwd: '', branch: `zw/${id}`, repoDir: '' });
    tasks.turns.markIdle(id, Date.now());
    await settling.checks.run(id);
  }
}

/** The longest time in which nothing else could run. */
async function longestHold(work: () => Promise<void>): Promise<number> {
  let [longest, isOver] = [0, false];
  const watching = (async () => {
    // This runs up to its first await before the work begins, so the first gap counts from before
    // the work's start.
    for (let last = performance.now(); !isOver; ) {
      await nextTurn();
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
    }
  })();
  await work();
  // The loop is still waiting for its turn here. It measures that last gap before it sees the
  // flag, so a hold at the very end of the work is counted too.
  isOver = true;
  await watching;
  return longest;
}
