import { type Dirent, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { makeOwnerOnlyFile, makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';

/** Lies in an account's store from before its sign-in until the account is on record. */
const MARK = 'unfinished';

export function makeUnfinishedStore(dir: string): void {
  makeOwnerOnlyFolder(dir);
  makeOwnerOnlyFile(join(dir, MARK));
}

export function finishStore(dir: string): void {
  rmSync(join(dir, MARK), { force: true });
}

/**
 * Deletes what the app's end left of sign-ins that never became an account: nobody could disconnect them, and a key can
 * lie there. A store without the mark is never touched, whoever it belongs to.
 */
export function removeUnfinishedStores(accountsDir: string, onRecord: ReadonlySet<string>): void {
  for (const provider of foldersIn(accountsDir)) {
    for (const dir of foldersIn(provider)) {
      if (!entriesOf(dir).some(({ name }) => name === MARK)) continue;
      try {
        if (onRecord.has(dir)) finishStore(dir);
        else rmSync(dir, { recursive: true });
      } catch (error) {
        console.error('[accounts] What is left of an ended sign-in could not be deleted:', error);
      }
    }
  }
}

function foldersIn(path: string): readonly string[] {
  return entriesOf(path).flatMap((entry) => (entry.isDirectory() ? join(path, entry.name) : []));
}

function entriesOf(path: string): readonly Dirent[] {
  try {
    return readdirSync(path, { withFileTypes: true });
  } catch {
    return [];
  }
}
