/*
 * Turns the words after the command into an exit code and the text for one of the two outputs. The
 * words and the calling shell are checked first, so a refused call never reaches the local door.
 * Only then does one request go out, and the door's reply is split into a code and a text.
 */
import { dataPath } from '../../core/common/dataFolder.ts';
import { askLocalDoor } from '../../core/connection/askLocalDoor.ts';
import {
  programLinkAgents,
  programLinkNoAnswer,
  programLinkUsage,
  programPartMissing,
} from '../../shared/i18n/messages.ts';
import { isAgentsShell } from '../captain/agentsShell.ts';
import type { CaptainRequest } from '../captain/captainRequest.ts';
import type { DataFolderChoice } from '../launch/dataFolder.ts';
import type { CommandAnswer } from '../run/runStatus.ts';

/** Answers `ambrovex link`: a link of the app that has this folder open, with which one device joins it. */
export async function runLinkCommand(
  words: readonly string[],
  data: DataFolderChoice,
): Promise<CommandAnswer> {
  const refuse = (exitCode: number, line: string) => ({ exitCode, stdout: '', stderr: `${line}\n` });
  if (words[0] === '--phone') return refuse(1, programPartMissing({ word: 'link --phone' }));
  if (words.length > 0) return refuse(2, programLinkUsage());
  if (isAgentsShell(data, process.env)) return refuse(1, programLinkAgents());
  const request: CaptainRequest = { pid: process.pid, ask: { command: 'link' } };
  // A door that can't be reached and one that fails midway end alike: as undefined, and so as one
  // refusal.
  const answer = await askLocalDoor(dataPath(data.dir, 'local-door'), request).catch(() => undefined);
  if (answer === undefined) return refuse(1, programLinkNoAnswer());
  // The reply "0\nabc\n" becomes exit code 0 with "abc\n" on stdout; with any other first line the
  // text goes to stderr with exit code 1.
  const [code, ...lines] = answer.trimEnd().split('\n');
  const text = lines.join('\n');
  return code === '0' ? { exitCode: 0, stdout: `${text}\n`, stderr: '' } : refuse(1, text);
}
