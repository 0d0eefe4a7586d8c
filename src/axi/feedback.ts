// `ambrovex-feedback-axi`: lets a task write up the user's feedback on the app, which only they can submit.

import { readFileSync } from 'node:fs';
import { askChannel } from './channelClient.ts';
import { InvalidUseError, type Printed, printReply, readWords, runCommand } from './commandLine.ts';

const USAGE =
  'ambrovex-feedback-axi [facts [--about <task key>] | search <words> | problem --title <title> --file <markdown file> [--about <task key>] | idea --title <title> --file <markdown file> | comment <issue number> --file <markdown file>]';

await runCommand(USAGE, () => feedback(process.argv.slice(2)));

/**
 * The first word picks the operation, `facts` when there is none; an unknown word is refused
 * before the channel is asked.
 */
async function feedback([word = 'facts', ...others]: readonly string[]): Promise<Printed> {
  const send = async (op: string, input: object) =>
    printReply(await askChannel(word, `feedback.${op}`, { ...input }));
  const words = readWords(others, ['about', 'title', 'file']);
  const about = words.flag('about');
  // Without `--about` the key is left out of the input altogether, not sent as undefined.
  const named = about === undefined ? {} : { about };
  // Words are joined by a space, so `search dark mode` looks for "dark mode" without quotes.
  const plain = words.plain.join(' ');
  switch (word) {
    case 'facts':
      return send('facts', named);
    case 'search':
      if (plain === '') throw new InvalidUseError('Say what to search for');
      return send('search', { text: plain });
    case 'problem':
    case 'idea':
      if (plain !== '') throw new InvalidUseError(`"${plain}" is too much: the title follows --title`);
      // Both kinds share one operation and differ in `what`. A missing flag or an unreadable file
      // throws while this input is built, so nothing is sent.
      return send('report', { what: word, title: needed('title'), body: bodyIn(needed('file')), ...named });
    case 'comment':
      // Takes `17` and `#17`, both sent as 17; refuses `0`, `017` and two numbers, which the join
      // has put a space between.
      if (!/^#?[1-9]\d*$/.test(plain)) throw new InvalidUseError('Name the number of the issue');
      return send('report', {
        ...{ what: word, issue: Number(plain.replace('#', '')) },
        ...{ body: bodyIn(needed('file')), ...named },
      });
    default:
      throw new InvalidUseError(`There is no command "${word}"`);
  }

  function needed(flag: string): string {
    const value = words.flag(flag);
    if (value === undefined) throw new InvalidUseError(`--${flag} is missing`);
    return value;
  }
}

/**
 * Reads the file in this process, so a relative path counts from its working directory and the
 * channel gets the text, not the path.
 */
function bodyIn(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    throw new InvalidUseError(`${file} can't be read`);
  }
}
