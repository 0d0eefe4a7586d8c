// `ambrovex-axi`: the captain's own command, which reaches the app that runs here from any terminal.

import { type Printed, printError, runCommand } from '../../axi/commandLine.ts';
import { dataPath } from '../../core/common/dataFolder.ts';
import { askLocalDoor, NoLocalDoorError } from '../../core/connection/askLocalDoor.ts';
import { CAPTAIN_COMMAND } from '../../shared/records/through.ts';
import { isDataFolderSwitch } from '../launch/dataFolder.ts';
import { dataFolderOf, thisProgram } from '../program.ts';
import { isAgentsShell, NOT_THE_CREWS } from './agentsShell.ts';
import type { CaptainRequest } from './captainRequest.ts';
import { checkSkill, skillFile, writeSkill } from './captainSkill.ts';
import { HELP, readLine, usageOf } from './captainWords.ts';

/** The app's own folder, seen from the bundle that this becomes. */
const ROOT = new URL('../../../', import.meta.url);
/** What the older name of the command puts before the words. */
const RENAMED = '--renamed';
const RENAMED_WORDS = `This command is called ${CAPTAIN_COMMAND} now: use that name, the older one goes with the next release.`;
const ANSWER_BYTES = 64 * 1024 * 1024;
const NOT_RUNNING = 'Ambrovex is not running for you on this computer. Start it, and ask again.';
const CUT_OFF =
  'Ambrovex ended before it answered. What was asked may have happened: look before you ask again.';

const given = process.argv.slice(2);
const isRenamed = given[0] === RENAMED;
const words = (isRenamed ? given.slice(1) : given).filter((word) => !isDataFolderSwitch(word));
// Beside what is printed, which may be read as JSON.
if (isRenamed) process.stderr.write(`${RENAMED_WORDS}\n`);

const run = async () => {
  if (words.length === 0 || words[0] === '--help' || words[0] === 'help') return { text: HELP, exitCode: 0 };
  const line = await readLine(words);
  if ('ask' in line) return askApp({ pid: process.pid, json: line.json, ask: line.ask });
  const file = skillFile(line.dir);
  return line.skill === 'check' ? checkSkill(file, line.json) : writeSkill(file, line.json);
};
await runCommand(usageOf(words), run, words.includes('--json'));

async function askApp(request: CaptainRequest): Promise<Printed> {
  const data = dataFolderOf(thisProgram(ROOT));
  if (isAgentsShell(data, process.env)) return printError(NOT_THE_CREWS, 'REFUSED', 1, request.json);
  const folder = dataPath(data.dir, 'local-door');
  try {
    // Some answers take as long as they take, and an app that ends closes the line.
    const answer = await askLocalDoor(folder, request, { answerBytes: ANSWER_BYTES, silenceMs: 0 });
    const end = answer.indexOf('\n');
    return { exitCode: Number(answer.slice(0, end)), text: answer.slice(end + 1) };
  } catch (error) {
    const isClosed = error instanceof NoLocalDoorError;
    return printError(isClosed ? NOT_RUNNING : CUT_OFF, isClosed ? 'NO_CHANNEL' : 'FAILED', 1, request.json);
  }
}
