/*
 * Checks that a sweep for outdated outside words does not slow down with the number of saved
 * conversations when none is due. Two cores are filled, one with 100 conversations and one with
 * 10,000, and the time of repeated sweeps is compared between them. Both stay open until the end,
 * when they are disposed before their folders are removed.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { appPathsFor, crewmateSessionsDir } from '../../../src/core/common/paths.ts';
import { type Core, startCore } from '../../../src/core/index.ts';
import { testHost } from '../../../test/standins/testCore.ts';
import { atMost, type Figure, timeRatio } from '../../figures.ts';

/** One takes microseconds. */
const SWEEPS = 500;
/**
 * Thirty days from a reading made moments ago, so nothing falls due while the sweeps run.
 */
const KEPT = { label: 'google-data', keptDays: 30 };

/** A minute in which no words from outside are due, though every conversation read some. */
export async function* measureKeptWords(): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const cores: Core[] = [];
  try {
    for (const conversations of [100, 10_000]) {
      const folder = join(root, String(conversations));
      const core = await startCore(testHost(folder));
      cores.push(core);
      core.services.tasks.atomic(() => {
        for (let index = 0; index < conversations; index += 1) readSomething(core, folder, `t${index}`);
      });
    }
    const [few, many] = cores.map((core) => async () => {
      // Many sweeps make one sample, long enough to compare.
      for (let sweep = 0; sweep < SWEEPS; sweep += 1) await core.services.savedOutsideData.sweep();
    });
    if (!few || !many) return;
    const ratio = await timeRatio(few, many);
    yield atMost(
      'integrations: a sweep with nothing due, 10,000 saved conversations beside 100',
      ratio,
      'times as long',
      1.1,
    );
  } finally {
    for (const core of cores) await core.dispose();
    rmSync(root, { recursive: true, force: true });
  }
}

function readSomething({ services }: Core, folder: string, taskId: string): void {
  const sessions = crewmateSessionsDir(appPathsFor(folder), taskId);
  mkdirSync(sessions, { recursive: true });
  // Gives the conversation a session file on disk before its reading is noted.
  writeFileSync(join(sessions, 's.jsonl'), '{"type":"session"}\n');
  services.savedOutsideData.noteRead({ kind: 'task', taskId }, KEPT);
}
