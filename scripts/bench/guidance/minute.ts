/*
 * Times the scheduler's minute pass in a core that holds 500 automations and 200 tasks. Everything
 * is created in one atomic step before timing starts, and the scheduler is then ticked by hand
 * with a clock that the benchmark advances itself.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startCore } from '../../../src/core/index.ts';
import { testHost } from '../../../test/standins/testCore.ts';
import { atMost, type Figure, medianMs } from '../../figures.ts';

const RULES = 500;
const TASKS = 200;
const MINUTE_MS = 60_000;

/** A minute's pass over many automations, with the heartbeat that looks for work which nothing moves. */
export async function* measureMinute(): AsyncGenerator<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const core = await startCore(testHost(folder));
  try {
    const { scheduler, tasks, ticker } = core.services;
    const clock = { hour: 9, minute: 0, timeZone: 'Europe/Lisbon' };
    tasks.atomic(() => {
      for (let index = 0; index < RULES; index += 1) {
        // Even numbers become daily rules and odd ones interval rules of 600 minutes, 250 of each.
        scheduler.create(index % 2 ? { kind: 'every', minutes: 600 } : { kind: 'daily', ...clock }, 'look');
      }
      const task = { prompt: '', repoId: null };
      tasks.create({ ...task, id: 'main', title: 'Main' });
      // Counting from 1 leaves room for the main task: 199 parts and their parent make 200.
      for (let index = 1; index < TASKS; index += 1) {
        const part = { id: `part-${index}`, title: `Part ${index}`, parentId: 'main' };
        tasks.create({ ...task, ...part, startPolicy: 'on-request' });
      }
    });
    let now = ticker.now();
    const pass = await medianMs(() => {
      // Each pass lies a full minute after the last, so none repeats a minute already handled.
      now += MINUTE_MS;
      scheduler.tick(now);
    });
    yield atMost(`guidance: a minute over ${RULES} automations and ${TASKS} live tasks`, pass, 'ms', 50);
  } finally {
    await core.dispose();
    rmSync(folder, { recursive: true, force: true });
  }
}
