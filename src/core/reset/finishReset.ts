import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { ResetOutsideKind } from '../../shared/records/reset.ts';
import { errorCode } from '../common/errorCode.ts';
import { acquireMoveLock, releaseMoveLock } from '../storage/dataFolder/moveLock.ts';
import { type ResetMark, readResetMark, removeResetMark, writeResetMark } from './resetMark.ts';

export interface ResetFinish {
  readonly pid: number;
  /** Older copies of the data folder that go with it. */
  readonly olderCopies: readonly string[];
  /** Which names of the folder go; absent where all of it is the app's own. */
  readonly takes?: (name: string) => boolean;
  /** Clears one kind of what lies outside; answers whether it could. Without it only the data folder goes. */
  readonly clear?: (kind: ResetOutsideKind, mark: ResetMark) => Promise<boolean>;
  readonly remove: (path: string) => Promise<boolean>;
  /** Rejects with the system's code while another program holds the folder. */
  readonly rename: (from: string, to: string) => Promise<void>;
}

export type ResetEnd =
  | { readonly kind: 'done'; readonly left: readonly ResetOutsideKind[] }
  /** No reset is under way; another program holds the folder; another start is finishing it. */
  | { readonly kind: 'none' | 'held' | 'busy' };

const ASIDE_SUFFIX = '.resetting-';
/** How many starts try to delete what was put aside. */
const ASIDE_TRIES = 3;
const RENAME_TRIES = 20;
const RENAME_PAUSE_MS = 100;
const HELD: ReadonlySet<unknown> = new Set(['EBUSY', 'EPERM', 'EACCES']);

export function resetLockPath(dataFolder: string): string {
  return `${resolve(dataFolder)}.reset-lock`;
}

/** Finishes a reset that the person confirmed. Each stage is on record before the next begins, so a start can be cut off anywhere. */
export async function finishReset(
  dataFolder: string,
  finish: ResetFinish,
  tries = RENAME_TRIES,
): Promise<ResetEnd> {
  const lock = resetLockPath(dataFolder);
  if (!acquireMoveLock(lock, finish.pid)) return { kind: 'busy' };
  try {
    const mark = readResetMark(dataFolder);
    if (mark === undefined) return { kind: 'none' };
    if (mark.stage === 'outside') {
      const left = await clearOutside(dataFolder, mark, finish);
      removeResetMark(dataFolder);
      return { kind: 'done', left };
    }
    const moved = mark.stage === 'moved' ? mark : await putAside(dataFolder, mark, finish, tries);
    return moved ? await deleteAside(dataFolder, moved, finish) : { kind: 'held' };
  } finally {
    releaseMoveLock(lock, finish.pid);
  }
}

/** Answers the mark of the next stage, or nothing while another program holds the folder. */
async function putAside(
  dataFolder: string,
  asked: ResetMark,
  { pid, takes, rename }: ResetFinish,
  tries: number,
): Promise<ResetMark | undefined> {
  const aside = asked.aside ?? freeAside(takes ? asideWithin(dataFolder) : asideBeside(dataFolder), pid);
  writeResetMark(dataFolder, { ...asked, aside });
  const renamed = (from: string, to: string) => renamedInTime(() => rename(from, to), tries);
  if (takes) {
    // The folder holds other things as well, and stays.
    mkdirSync(aside, { recursive: true, mode: 0o700 });
    for (const name of readdirSync(dataFolder)) {
      if (name.startsWith(ASIDE_SUFFIX) || !takes(name)) continue;
      if (!(await renamed(join(dataFolder, name), join(aside, name)))) return undefined;
    }
  } else if (!existsSync(aside) && existsSync(dataFolder)) {
    if (!(await renamed(dataFolder, aside))) return undefined;
  }
  const moved: ResetMark = { ...asked, aside, stage: 'moved' };
  writeResetMark(dataFolder, moved);
  return moved;
}

function asideBeside(dataFolder: string): string {
  return `${resolve(dataFolder)}${ASIDE_SUFFIX}`;
}

/** A folder that stays can be a disk of its own, out of which nothing is renamed. */
function asideWithin(dataFolder: string): string {
  return join(dataFolder, ASIDE_SUFFIX);
}

function freeAside(start: string, pid: number): string {
  const own = `${start}${pid}`;
  let aside = own;
  // An earlier reset may have given up what it could not delete.
  for (let count = 2; existsSync(aside); count += 1) aside = `${own}-${count}`;
  return aside;
}

async function renamedInTime(rename: () => Promise<void>, tries: number): Promise<boolean> {
  for (let left = tries; ; ) {
    try {
      await rename();
      return true;
    } catch (error) {
      if (!HELD.has(errorCode(error))) throw error;
      left -= 1;
      if (left <= 0) return false;
      await delay(RENAME_PAUSE_MS);
    }
  }
}

async function deleteAside(dataFolder: string, moved: ResetMark, finish: ResetFinish): Promise<ResetEnd> {
  const older = await olderAside(dataFolder, finish);
  const removed = await Promise.all(
    [...asideFolders(dataFolder), ...older].map((path) => finish.remove(path)),
  );
  if (removed.every(Boolean)) {
    const deleted: ResetMark = { ...moved, stage: 'outside' };
    writeResetMark(dataFolder, deleted);
    const left = await clearOutside(dataFolder, deleted, finish);
    removeResetMark(dataFolder);
    return { kind: 'done', left };
  }
  const left = await clearOutside(dataFolder, moved, finish);
  const failedStarts = moved.failedStarts + 1;
  if (failedStarts >= ASIDE_TRIES) removeResetMark(dataFolder);
  // What lies outside was cleared once, and may be a fresh start's by the next time.
  else writeResetMark(dataFolder, { ...moved, outside: [], failedStarts });
  return { kind: 'done', left };
}

/**
 * Puts the older copies aside as well, each at once: half of one would pass for saved work that waits to be moved. Answers
 * those that stay where they are.
 */
async function olderAside(
  dataFolder: string,
  { olderCopies, pid, rename }: ResetFinish,
): Promise<readonly string[]> {
  const left: string[] = [];
  for (const path of olderCopies) {
    if (!existsSync(path)) continue;
    try {
      await rename(path, freeAside(asideBeside(dataFolder), pid));
    } catch {
      left.push(path);
    }
  }
  return left;
}

function asideFolders(dataFolder: string): readonly string[] {
  return [asideBeside(dataFolder), asideWithin(dataFolder)].flatMap((start) => {
    const parent = dirname(start);
    const names = existsSync(parent) ? readdirSync(parent) : [];
    return names.flatMap((name) => (name.startsWith(basename(start)) ? join(parent, name) : []));
  });
}

/** Clears each kind once, and answers what could not be cleared. That never keeps a start from going on. */
async function clearOutside(
  dataFolder: string,
  mark: ResetMark,
  { clear }: ResetFinish,
): Promise<readonly ResetOutsideKind[]> {
  if (!clear) return [];
  const left: ResetOutsideKind[] = [];
  for (const [place, kind] of mark.outside.entries()) {
    const isCleared = await clear(kind, mark).catch((error: unknown) => {
      console.error(`[reset] ${kind} stays:`, error);
      return false;
    });
    if (!isCleared) left.push(kind);
    writeResetMark(dataFolder, { ...mark, outside: mark.outside.slice(place + 1) });
  }
  return left;
}
