import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { dataPath } from '../../core/common/dataFolder.ts';
import { makeOwnerOnlyFolder } from '../../core/common/ownerOnlyFile.ts';
import type { BesideRun } from '../launch/takeDataFolder.ts';
import { heldByWindow } from '../launch/windowAsks.ts';
import { dataFolderOf, type Program } from '../program.ts';
import { START_HERE_ARG } from '../relaunch.ts';
import { entryContextOf, entryInPlace } from '../startEntry/startEntry.ts';

/** The next run waits until its program is installed. */
export const ENTRY_WAIT_MS = 5 * 60_000;
const STARTED_HERE_FILE = 'started-here';

export interface AwaitedRun extends BesideRun {
  /** The window opens beside a run that isn't there now: the next one is on its way, or a window waits for one already. */
  readonly isAwaited: boolean;
}

/**
 * What a launch has to do with the command run of its data folder. Where none is ever started by an entry, this loads and
 * reads next to nothing: the window waits for it.
 */
export async function besideRunOf(program: Program): Promise<AwaitedRun> {
  const { dir } = dataFolderOf(program);
  const folder = dataPath(dir, 'beside-window');
  const startsHere = program.args.includes(START_HERE_ARG);
  if (startsHere) {
    makeOwnerOnlyFolder(folder);
    writeFileSync(join(folder, STARTED_HERE_FILE), '');
    return { folder, startsHere, isAwaited: false };
  }
  const startedHereAt = statSync(join(folder, STARTED_HERE_FILE), { throwIfNoEntry: false })?.mtimeMs;
  const isBetween = async () => {
    if (!entryInPlace(entryContextOf(program))) return false;
    const [{ readRunStatus }, { betweenStops }] = await Promise.all([
      import('../run/runRecords.ts'),
      import('./runEnd.ts'),
    ]);
    return betweenStops(readRunStatus(dir), true, Date.now(), ENTRY_WAIT_MS, startedHereAt);
  };
  return { folder, startsHere, isAwaited: heldByWindow(folder) || (await isBetween()) };
}
