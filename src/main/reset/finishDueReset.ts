import { lstatSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { removeAll } from '../../core/common/removeWhole.ts';
import { stagedFolders } from '../../core/folderMove/dueMove.ts';
import { wasMovedTo } from '../../core/folderMove/folderMove.ts';
import type { CustodySlot } from '../../core/host.ts';
import { finishReset, type ResetEnd, type ResetFinish } from '../../core/reset/finishReset.ts';
import type { ResetMark } from '../../core/reset/resetMark.ts';
import { dataOwnerOf } from '../../core/storage/dataFolder/savedPaths.ts';
import { USER_DATA_FOLDERS } from '../../shared/codeNames.ts';
import type { ResetOutsideKind } from '../../shared/records/reset.ts';
import { secretServiceCustody } from '../host/secrets/secretServiceCustody.ts';
import { appDataFolder } from '../launch/dataFolder.ts';
import { lockHolder } from '../launch/folderLock.ts';
import { dataFolderOf, type Program } from '../program.ts';
import { entryContextOf, removeEntry } from '../startEntry/startEntry.ts';

const SLOTS: readonly CustodySlot[] = ['root', 'authority-head'];

/**
 * Finishes the reset that is due. Only the app's own folder goes whole: one that somebody named, or to which they had a link
 * lead, may hold other things.
 */
export function finishDueReset(program: Program): Promise<ResetEnd> {
  const { kind, dir } = dataFolderOf(program);
  const isOwn = kind === 'own';
  const finish: ResetFinish = {
    pid: process.pid,
    olderCopies: isOwn ? olderCopiesOf(dir) : [],
    clear: (outside, mark) => clearOutside(outside, mark, program),
    remove: removeAll,
    rename: async (from, to) => {
      if (lockHolder(dir) !== null) throw Object.assign(new Error(`${dir} is held`), { code: 'EBUSY' });
      await rename(from, to);
    },
    ...((!isOwn || isLink(dir)) && { takes: (name) => dataOwnerOf(name) !== undefined }),
  };
  return finishReset(dir, finish);
}

function isLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;
}

/** The earlier edition's folder goes only when its work was moved here: the person may keep it for later. */
function olderCopiesOf(dir: string): readonly string[] {
  const earlier = join(appDataFolder(process.platform, process.env), USER_DATA_FOLDERS.zw.release);
  return [...(wasMovedTo(earlier, dir) ? [earlier] : []), ...stagedFolders(dir)];
}

async function clearOutside(
  kind: ResetOutsideKind,
  { stores }: ResetMark,
  program: Program,
): Promise<boolean> {
  if (kind === 'start-entries') {
    const entry = entryContextOf(program);
    removeEntry(entry);
    await entry.systemctl('--user', 'daemon-reload');
    return true;
  }
  // Nothing else of the app's lies outside its folder on this system.
  if (kind !== 'password-store') return true;
  const removals = stores.flatMap((store) => {
    const custody = secretServiceCustody(store);
    return SLOTS.map((slot) => custody.remove?.(slot));
  });
  const outcomes = await Promise.all(removals);
  return outcomes.every((outcome) => outcome === 'removed' || outcome === 'absent');
}
