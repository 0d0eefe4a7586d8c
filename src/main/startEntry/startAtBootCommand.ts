/*
 * Collects what startAtBoot needs to know of this process, its user and its program, and passes
 * the command's words on.
 */
import { userInfo } from 'node:os';
import { isDataFolderSwitch } from '../launch/dataFolder.ts';
import { dataFolderOf, type Program } from '../program.ts';
import type { CommandAnswer } from '../run/runStatus.ts';
import { loginctl } from './serviceManager.ts';
import { startAtBoot, systemdRuns } from './startAtBoot.ts';
import { entryContextOf } from './startEntry.ts';

/** `ambrovex start-at-boot`, for this program on this computer. */
export function startAtBootCommand(program: Program, words: readonly string[]): Promise<CommandAnswer> {
  // startAtBoot answers a word that it doesn't know with the usage, so switches for the data
  // folder are taken out first.
  const options = words.filter((word) => !isDataFolderSwitch(word));
  return startAtBoot(options, {
    ...entryContextOf(program),
    ...{ user: userInfo().username, dataDir: dataFolderOf(program).dir, cwd: process.cwd() },
    ...{ loginctl, systemdRuns },
  });
}
