import { dueMove, type FolderMove } from '../../core/folderMove/dueMove.ts';
import { OWN_IDENTITY } from '../../shared/codeNames.ts';
import { appDataFolder } from '../launch/dataFolder.ts';
import { lockHolder } from '../launch/folderLock.ts';
import { dataFolderOf, type Program } from '../program.ts';

/**
 * The move that this start has to make before it opens its data folder. A start on a folder that somebody named leaves the
 * person's work where it is: it may only be a trial.
 */
export function dueHandOver(program: Program): FolderMove | undefined {
  if (dataFolderOf(program).kind !== 'own') return undefined;
  const move = dueMove(appDataFolder(process.platform, process.env), OWN_IDENTITY.spelling, program.flavor);
  // Whoever put the question off works on the new folder, and this start only goes to what runs there.
  return move && lockHolder(move.to) === null ? move : undefined;
}
