// `ambrovex-integrations-axi`: lets a task read and use the outside services that the captain connected.

import type { ChannelReply } from '../shared/axi/channel.ts';
import { isRecord } from '../shared/common/isRecord.ts';
import { INTEGRATIONS_COMMAND } from '../shared/integrations/integrationsCommand.ts';
import { fencedSpans, withoutFenced } from '../shared/outsideWords.ts';
import { askChannel } from './channelClient.ts';
import { InvalidUseError, type Printed, printReply, readWords, runCommand } from './commandLine.ts';

const USAGE = `${INTEGRATIONS_COMMAND} [list | show <name> | call <name> <action> ['<input as JSON>'] [--reason <why>]]`;

await runCommand(USAGE, async () => {
  const [word = 'list', ...others] = process.argv.slice(2);
  // `--reason` is a known flag for `call` alone.
  const words = readWords(others, word === 'call' ? ['reason'] : []);
  // Both lists count as one, so the length checks below see each word that was given.
  const given = [...words.plain, ...words.rest];
  // The operation is named after the typed word, which is harmless only because the conditions
  // below let just `list`, `show` and `call` get here.
  const send = async (input: Readonly<Record<string, unknown>> = {}) =>
    printed(await askChannel(word, `integrations.${word}`, input));
  // An action without input gets `{}`, and a word after the input lands in `more`, which keeps
  // `call` from matching.
  const [name, action, input = '{}', ...more] = given;
  if (word === 'list' && given.length === 0) return send();
  if (word === 'show' && name !== undefined && given.length === 1) return send({ name });
  if (word === 'call' && name !== undefined && action !== undefined && more.length === 0) {
    return send({ name, action, input: inputIn(input), reason: words.flag('reason') });
  }
  throw new InvalidUseError(`"${[word, ...given].join(' ')}" is no such command`);
});

function inputIn(text: string): object {
  try {
    const input: unknown = JSON.parse(text);
    // Valid JSON that is no record, such as `17`, falls through to the same error as malformed
    // text.
    if (isRecord(input)) return input;
  } catch {
    // Told below.
  }
  throw new InvalidUseError(`The input of an action is a JSON object, such as '{"id":"17"}'`);
}

/** Words from outside are printed as they stand: squeezed into one line, nothing would find their marks again. */
function printed(reply: ChannelReply): Printed {
  if (reply.kind !== 'answer') return printReply(reply);
  const { answer } = reply;
  const { text = '' } = answer;
  // The offsets belong to the original text, so the spans are cut from it and not from the
  // shortened one.
  const outside = fencedSpans(text).map(({ start, end }) => `${text.slice(start, end)}\n`);
  // An answer with neither data nor a refusal needs no splitting.
  if (answer.data === undefined && !answer.refused) return printReply(reply);
  const own = withoutFenced(text).trim() || 'The service refused the call.';
  // Only the own words pass through `printReply`; the outside spans are appended to its text
  // afterwards, and whatever else it returned is kept.
  const told = printReply({ ...reply, answer: { ...answer, text: own } });
  return { ...told, text: told.text + outside.join('') };
}
