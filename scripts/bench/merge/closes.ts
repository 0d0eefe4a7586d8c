/*
 * Compares the time to create and close a task in a core with 1,000 closed tasks against one with
 * 10,000. Each core has a folder of its own, whose database is filled and closed before the core
 * starts on it. Every core then becomes a repeatable step, and the two steps go to timeRatio
 * together, so the figure is a ratio and not a time.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Core, startCore } from '../../../src/core/index.ts';
import { openDatabase } from '../../../src/core/storage/database.ts';
import { TaskService } from '../../../src/core/tasks/taskService.ts';
import { testHost } from '../../../test/standins/testCore.ts';
import { atMost, type Figure, timeRatio } from '../../figures.ts';

const ROUNDS = 40;

/** What it costs to close a task once the record is long. */
export async function* measureCloses(): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const cores: Core[] = [];
  try {
    for (const closed of [1_000, 10_000]) {
      const folder = mkdtempSync(join(root, `${closed}-`));
      fill(folder, closed);
      cores.push(await startCore(testHost(folder)));
    }
    const [few, many] = cores.map(closes);
    if (!few || !many) return;
    const ratio = await timeRatio(few, many, ROUNDS);
    yield atMost('merge: a close behind 10,000 closed tasks', ratio, 'times as long as behind 1,000', 1.2);
  } finally {
    // Cores come before the root, since their folders lie in it. One already started is disposed
    // of even if the next fails to start.
    for (const core of cores) await core.dispose();
    rmSync(root, { recursive: true, force: true });
  }
}

function closes({ services: { tasks, settling } }: Core): () => Promise<unknown> {
  let count = 0;
  return async () => {
    count += 1;
    // Tasks of earlier rounds stay in the record, so each round needs a new id. The count belongs
    // to one core, and both may use the same ids.
    const id = `now-${count}`;
    tasks.create({ id, title: 'Mend it', prompt: 'Mend it', repoId: null, status: 'active' });
    await settling.closings.closeTask(id, { status: 'done', reason: 'finished', actor: 'captain' });
  };
}

function fill(folder: string, closed: number): void {
  const db = openDatabase(folder);
  const tasks = new TaskService({ db });
  tasks.atomic(() => {
    for (let index = 0; index < closed; index += 1) {
      const id = `closed-${index}`;
      tasks.create({ id, title: `Mend ${id}`, prompt: 'Mend it', repoId: null });
      tasks.close(id, { status: 'done', reason: 'finished', actor: 'steerwright' });
    }
  });
  db.close();
}
