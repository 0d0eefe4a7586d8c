/*
 * Resets the data folder from the command line: it checks the words and the folder, has the person
 * confirm, prepares the reset in a core started for that alone, and then finishes it. The folder
 * is held from before the question until the core is disposed, so that no other start opens it in
 * between.
 */
import { existsSync } from 'node:fs';
import { confirmationRefusal } from '../../core/reset/resetService.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import {
  resetDone,
  resetNothing,
  resetNothingSaved,
  resetReason,
  resetUsage,
} from '../../shared/i18n/messages.ts';
import { linuxHost } from '../host/linuxHost.ts';
import { holdDataFolder } from '../launch/folderLock.ts';
import { dataFolderOf, hostApp, type Program } from '../program.ts';
import type { CommandAnswer } from '../run/runStatus.ts';
import { RUN_WORDS } from '../run/runWords.ts';
import { startHome } from '../startHome.ts';
import { finishDueReset } from './finishDueReset.ts';

export const RESET_USAGE = resetUsage;

/** `ambrovex reset`, without a window. Only the person at this computer can confirm it, whatever shell it was typed in. */
export async function resetCommand(program: Program, words: readonly string[]): Promise<CommandAnswer> {
  const refuse = (line: string, exitCode = 1) => ({ exitCode, stdout: '', stderr: `${line}\n` });
  if (words.length > 0) return refuse(RESET_USAGE(), 2);
  const { dir } = dataFolderOf(program);
  if (!existsSync(dir)) return refuse(resetNothingSaved({ folder: dir }));
  const host = linuxHost(hostApp(program));
  const authentication = host.freshAuthentication;
  // A refusal here ends the command before the folder is taken and before any question is put.
  const refusal = await confirmationRefusal(authentication);
  if (refusal !== undefined) return refuse(refusal);
  const letGo = holdDataFolder(dir);
  if (!letGo) return refuse(RUN_WORDS.alreadyOpen(dir).join('\n'));
  try {
    if (!(await authentication?.confirm('reset', resetReason()))) return refuse(resetNothing());
    const core = await startHome(host);
    try {
      await core.services.reset.prepare();
    } catch (error) {
      // Both finally blocks still run on this way out: the core is disposed first, and the folder
      // is let go after it.
      return refuse(errorWords(error));
    } finally {
      await core.dispose();
    }
  } finally {
    letGo();
  }
  // This has to come after letGo: the rename in the reset fails with EBUSY while the folder has a
  // lock holder.
  const { kind } = await finishDueReset(program);
  // Whoever took the folder meanwhile keeps it until the next start.
  return kind === 'done'
    ? { exitCode: 0, stdout: `${resetDone()}\n`, stderr: '' }
    : refuse(RUN_WORDS.alreadyOpen(dir).join('\n'));
}
