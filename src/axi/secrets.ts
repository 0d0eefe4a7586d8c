// `ambrovex-secrets-axi`: lets a task use the captain's secrets without seeing them.

import { validSecretAsk } from '../shared/records/secretAsk.ts';
import { validSecretBring } from '../shared/records/secretBring.ts';
import { validInjection } from '../shared/records/secretUse.ts';
import { askChannel } from './channelClient.ts';
import { InvalidUseError, jsonFlag, type Printed, printReply, readWords, runCommand } from './commandLine.ts';

const USAGE = `ambrovex-secrets-axi [list | show <ref> | check --env <VARIABLE=ref,...> -- <program> [arguments] | inject --id <id> --reason <why> --env <VARIABLE=ref,...> -- <program> [arguments] | ask --id <id> --reason <why> --secrets '[{"name":"...","place":"..."}]' [--how <words>] | bring --id <id> --reason <why> --from <json> | cancel <id>]`;

await runCommand(USAGE, () => secrets(process.argv.slice(2)));

async function secrets([word = 'list', ...others]: readonly string[]): Promise<Printed> {
  const send = async (op: string, input: object = {}) =>
    printReply(await askChannel(word, `secrets.${op}`, { ...input }));
  const words = readWords(others, ['id', 'reason', 'env', 'secrets', 'how', 'from']);
  // Used by `ask` and `bring`, which run no program; for `check` and `inject` plain words are part
  // of the program and must pass.
  const noPlain = () => {
    if (words.plain.length > 0) throw new InvalidUseError(`"${words.plain[0]}" is one word too many`);
  };
  const [first = ''] = words.plain;
  switch (word) {
    case 'list':
      return send('list');
    case 'show':
      return send('show', { ref: first });
    case 'cancel':
      return send('cancel', { id: first });
    case 'check': {
      const [env, argv] = [mapping(words.flag('env')), programIn(words)];
      // A check has no id or reason of its own, so fixed ones fill these fields for the validator;
      // only `env` and `argv` are sent.
      checked(() =>
        validInjection({ id: 'check', reason: 'Check before asking', env, argv, cwd: process.cwd() }),
      );
      return send('check', { env, argv });
    }
    case 'inject': {
      const input = {
        ...{ id: words.flag('id'), reason: words.flag('reason') },
        ...{ env: mapping(words.flag('env')), argv: programIn(words) },
      };
      // The working directory is added for the validator alone. Its result is dropped and `input`
      // goes out as built, whereas `ask` and `bring` send what their validators return.
      checked(() => validInjection({ ...input, cwd: process.cwd() }));
      return send('inject', input);
    }
    case 'ask': {
      noPlain();
      const how = words.flag('how');
      const input = {
        id: words.flag('id'),
        reason: words.flag('reason'),
        secrets: jsonFlag(words, 'secrets'),
      };
      // The validator runs while the arguments are evaluated, so a refused input throws before the
      // channel is asked. `how` is left out when it was not given.
      return send(
        'ask',
        checked(() => validSecretAsk({ ...input, ...(how !== undefined && { how }) })),
      );
    }
    case 'bring': {
      noPlain();
      const input = { id: words.flag('id'), reason: words.flag('reason'), from: jsonFlag(words, 'from') };
      return send(
        'bring',
        checked(() => validSecretBring(input)),
      );
    }
    default:
      throw new InvalidUseError(`There is no command "${word}"`);
  }
}

/** The program stands behind `--`, or after the flags where nothing in it looks like one. */
function programIn({ plain, rest }: ReturnType<typeof readWords>): readonly string[] {
  return [...plain, ...rest];
}

/** `TOKEN=deploy-token,USER=account`, or the same as a JSON object. */
function mapping(text: string | undefined): Readonly<Record<string, string>> {
  // The pattern allows no further `=` or `,` inside a name or ref, so the two splits are exact:
  // `TOKEN=deploy-token,USER=account` gives TOKEN and USER with one ref each. Of a variable named
  // twice, the last ref stays. Text that doesn't match, such as a ref with a capital letter, is
  // tried as JSON.
  const isPlain = text !== undefined && /^[A-Za-z_]\w*=[a-z0-9-]+(?:,[A-Za-z_]\w*=[a-z0-9-]+)*$/.test(text);
  if (isPlain) return Object.fromEntries(text.split(',').map((pair) => pair.split('=')));
  try {
    // A missing flag becomes an empty text, which JSON.parse rejects, so it ends in the error
    // below like malformed input.
    const value: unknown = JSON.parse(text ?? '');
    if (typeof value === 'object' && value !== null && !Array.isArray(value)) {
      // Values become strings, so `{"PORT":17}` maps PORT to "17".
      return Object.fromEntries(Object.entries(value).map(([name, ref]) => [name, String(ref)]));
    }
  } catch {
    // Told below.
  }
  throw new InvalidUseError('--env names variables and their secrets: VARIABLE=ref,...');
}

/**
 * Hands the validator's result through and turns whatever it throws into an InvalidUseError with
 * the same message, so a bad input is reported like any other misuse of the command.
 */
function checked<Value>(check: () => Value): Value {
  try {
    return check();
  } catch (error) {
    throw new InvalidUseError(error instanceof Error ? error.message : String(error));
  }
}
