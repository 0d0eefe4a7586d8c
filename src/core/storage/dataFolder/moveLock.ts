import { randomUUID } from 'node:crypto';
import { linkSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { processAlive, ranAlreadyAt } from '../../common/liveProcess.ts';

/** Beside the folder that it guards, which may itself move. */
export function moveLockPathFor(folder: string): string {
  return `${resolve(folder)}.move-lock`;
}

/** Whether the lock is now held for the process; false while another live one keeps it. */
export function acquireMoveLock(path: string, pid: number): boolean {
  if (created(path, pid)) return true;
  const holder = liveHolder(path);
  if (holder !== undefined) return holder === pid;
  return takenAway(path) && created(path, pid);
}

export function releaseMoveLock(path: string, pid: number): void {
  if (holderOf(path) === pid) rmSync(path, { force: true });
}

/** The lock appears with its holder in it: a reader that found it empty would take it for nobody's. */
function created(path: string, pid: number): boolean {
  const own = `${path}.${randomUUID()}`;
  writeFileSync(own, String(pid), { flag: 'wx', mode: 0o600 });
  try {
    linkSync(own, path);
    return true;
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'EEXIST') return false;
    throw error;
  } finally {
    rmSync(own, { force: true });
  }
}

/**
 * Takes a lock that nobody holds out of the way. Two processes can come to this at once, and the slower one
 * then holds the faster one's new lock: it puts that back.
 */
function takenAway(path: string): boolean {
  const aside = `${path}.${randomUUID()}`;
  try {
    renameSync(path, aside);
  } catch {
    return true;
  }
  try {
    if (liveHolder(aside) === undefined) return true;
    linkSync(aside, path);
    return false;
  } catch {
    return false;
  } finally {
    rmSync(aside, { force: true });
  }
}

/** The process that holds the lock. One that began after the lock was written is another of the same number. */
function liveHolder(path: string): number | undefined {
  const pid = holderOf(path);
  if (pid === undefined || !processAlive(pid)) return undefined;
  const writtenAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  return ranAlreadyAt(pid, writtenAt) ? pid : undefined;
}

function holderOf(path: string): number | undefined {
  try {
    const pid = Number(readFileSync(path, 'utf8').trim());
    return Number.isSafeInteger(pid) && pid > 0 ? pid : undefined;
  } catch {
    return undefined;
  }
}
