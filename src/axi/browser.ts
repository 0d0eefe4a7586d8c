// `ambrovex-browser-axi`: drives the task's own browser.

import { BROWSER_COMMAND } from '../shared/browser/browserCommand.ts';
import type { TaskBrowserCommandResult } from '../shared/browser/crewmateBrowser.ts';
import { BROWSER_COMMANDS } from './browserAsk.ts';
import { renderReply } from './browserReply.ts';
import { askChannel } from './channelClient.ts';
import { InvalidUseError, runCommand } from './commandLine.ts';

/**
 * The first two entries of argv are the runtime and the script. With no words at all, the command
 * is the empty string, which is told apart below.
 */
const [word = '', ...words] = process.argv.slice(2);
/**
 * hasOwn keeps inherited names such as "toString" from passing as commands.
 */
const command = Object.hasOwn(BROWSER_COMMANDS, word) ? BROWSER_COMMANDS[word] : undefined;
const forms = Object.values(BROWSER_COMMANDS).map(({ form }) => form);

await runCommand(`${BROWSER_COMMAND} ${command?.form ?? `[${forms.join(' | ')}]`}`, async () => {
  // Thrown inside the callback, so that runCommand prints it with the usage and exit code 2.
  if (!command) throw new InvalidUseError(word === '' ? 'Which command?' : `There is no command "${word}"`);
  const { op, input } = command.ask(words);
  return renderReply(await askChannel<TaskBrowserCommandResult>(word, `browser.${op}`, input), word);
});
