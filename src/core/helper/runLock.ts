import { randomUUID } from 'node:crypto';
import { linkSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { errorCode } from '../common/errorCode.ts';
import { processAlive, ranAlreadyAt } from '../common/liveProcess.ts';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';

/** Who holds a work folder now; nothing where nobody does, whatever a crash or a power cut left there. */
export function lockHolder(path: string): number | undefined {
  return lockAt(path)?.holder;
}

/** Holds a work folder for this process, and answers what lets it go; nothing while another process has it. */
export function holdWorkFolder(path: string): (() => void) | undefined {
  const own = `${path}.${randomUUID()}`;
  writeOwnerOnlyFile(own, `${process.pid}\n`);
  try {
    // Only one of those who come together gets past a link that is there.
    while (!linked(own, path)) {
      const lock = lockAt(path);
      if (lock?.holder !== undefined) return undefined;
      if (lock && !setAside(path, lock.file)) return undefined;
    }
  } finally {
    rmSync(own, { force: true });
  }
  const { ino } = statSync(path);
  return () => {
    if (statSync(path, { throwIfNoEntry: false })?.ino === ino) rmSync(path, { force: true });
  };
}

function linked(own: string, path: string): boolean {
  try {
    linkSync(own, path);
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
}

/** Takes a dead lock away. One that somebody else has put in its place meanwhile goes back. */
function setAside(path: string, file: number): boolean {
  const aside = `${path}.${randomUUID()}`;
  try {
    renameSync(path, aside);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return true;
    throw error;
  }
  const isDead = statSync(aside).ino === file;
  if (!isDead) linked(aside, path);
  rmSync(aside, { force: true });
  return isDead;
}

function lockAt(path: string): { readonly file: number; readonly holder: number | undefined } | undefined {
  try {
    const { ino, mtimeMs } = statSync(path);
    const pid = Number(readFileSync(path, 'utf8'));
    // After the power went, another program can have the number of the one that held it.
    const isHeld = Number.isInteger(pid) && pid > 0 && processAlive(pid) && ranAlreadyAt(pid, mtimeMs);
    return { file: ino, holder: isHeld ? pid : undefined };
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
