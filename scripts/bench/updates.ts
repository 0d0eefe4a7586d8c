/*
 * Yields two figures about moving a data folder: how long a fresh process takes to find that
 * nothing is due, and how long a real move takes as a ratio to cp followed by diff on the same
 * tree. Both sides of that ratio read one source tree, which is filled once, so each run first
 * clears what the run before it left. All files lie under one temporary root, which goes at the
 * end even after an error.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { runMove } from '../../src/core/folderMove/folderMove.ts';
import { moveDepsHere } from '../../src/core/folderMove/moveDeps.ts';
import { atMost, type Figure, median, timeRatio } from '../figures.ts';

const FILES = 12_000;
const STARTS = 15;
const CHECKS = fileURLToPath(new URL('./updates/startChecks.ts', import.meta.url));

/** What a start pays for looking whether a reset or a move is due, and what moving a well-used folder takes. */
export default async function* (): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  try {
    const env = { ...process.env, XDG_CONFIG_HOME: join(root, 'nothing'), AMBROVEX_USER_DATA_DIR: '' };
    const checks = Array.from({ length: STARTS }, () =>
      Number(execFileSync(process.execPath, [CHECKS], { env, encoding: 'utf8' })),
    );
    // The first of the 15 starts may find caches cold, so the median is that of the other 14.
    yield atMost('updates: looking for a move and a reset', median(checks.slice(1)), 'ms', 2);

    const move = { from: join(root, 'config', 'older'), to: join(root, 'config', 'newer') };
    for (let index = 0; index < FILES; index += 1) {
      // As 20 divides 200, this makes 200 folders of 60 files, ten areas to a task: index 205 goes
      // to task5/area5.
      const folder = join(move.from, 'worktrees', `task${index % 20}`, `area${index % 200}`);
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, `${index}.txt`), `${index}\n`.repeat(500));
    }
    const clear = () => {
      for (const name of readdirSync(dirname(move.from))) {
        if (name !== 'older') rmSync(join(dirname(move.from), name), { recursive: true });
      }
      rmSync(join(move.from, 'retired-profile.json'), { force: true });
    };
    const copied = () => {
      clear();
      execFileSync('cp', ['-a', move.from, move.to]);
      // diff ends with an error code on any difference, which makes execFileSync throw.
      execFileSync('diff', ['-r', move.from, move.to]);
    };
    const deps = moveDepsHere({
      ownWorkRuns: () => false,
      claudeConfigDir: join(root, 'claude'),
      // What else waits for this disk is no part of the move.
      settle: async () => {},
    });
    const moved = async () => {
      clear();
      const { kind } = await runMove(move, deps);
      // A move that ends in another way must not count as a quick one.
      if (kind !== 'moved') throw new Error('The folder was not moved');
    };
    const ratio = await timeRatio(copied, moved);
    yield atMost(`updates: a move of ${FILES} files beside cp and diff`, ratio, 'times as long', 1.3);
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}
