// Read by every start, before the browser's: nothing is loaded for it.

import { existsSync, lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { type BuildFlavor, type Spelling, USER_DATA_FOLDERS } from '../../shared/codeNames.ts';
import type { DataName } from '../common/dataFolder.ts';
import { isProfileRetired } from '../storage/dataFolder/retiredProfile.ts';

/** The move of saved work from the earlier edition's data folder to this app's own. */
export interface FolderMove {
  readonly from: string;
  readonly to: string;
}

/** In the folder that it tells of: first the staged copy, then the data folder that this became. */
export const MOVE_RECORD = 'folder-move.json' satisfies DataName;

/** The move that this start must make or finish before it opens anything; only an installed app's own names have one. */
export function dueMove(appData: string, spelling: Spelling, flavor: BuildFlavor): FolderMove | undefined {
  if (spelling !== 'amx' || flavor !== 'release') return undefined;
  const move = {
    from: join(appData, USER_DATA_FOLDERS.zw.release),
    to: join(appData, USER_DATA_FOLDERS.amx.release),
  };
  return isDue(move) ? move : undefined;
}

export function isDue(move: FolderMove): boolean {
  if (isSwapped(move.to)) return true;
  if (existsSync(move.from)) return !isProfileRetired(move.from);
  return stagedFolders(move.to).some(isChecked);
}

/** Whether the copy is in its place while the rest of the move is still to be done. */
export function isSwapped(to: string): boolean {
  const state = savedState(to);
  return state !== undefined && state !== 'done';
}

/** Whether a staged copy was found to be a faithful one. */
export function isChecked(staged: string): boolean {
  return savedState(staged) !== undefined;
}

/** Where a data folder really lies: the person can have a link lead to another disk, which stays as it is. */
export function placeOf(folder: string): string {
  const isLink = lstatSync(folder, { throwIfNoEntry: false })?.isSymbolicLink();
  return isLink ? resolve(dirname(folder), readlinkSync(folder)) : folder;
}

/** Beside the data folder, so that a rename puts it in its place. */
export function stagedFolderFor(to: string, pid: number): string {
  return `${placeOf(to)}${STAGED}${pid}`;
}

const STAGED = '.moving-';

export function stagedFolders(to: string): readonly string[] {
  const place = placeOf(to);
  const parent = dirname(place);
  if (!existsSync(parent)) return [];
  const own = `${basename(place)}${STAGED}`;
  return readdirSync(parent).flatMap((name) => (name.startsWith(own) ? join(parent, name) : []));
}

function savedState(folder: string): unknown {
  try {
    return JSON.parse(readFileSync(join(folder, MOVE_RECORD), 'utf8')).state;
  } catch {
    return undefined;
  }
}
