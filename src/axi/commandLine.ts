import { encode } from '@toon-format/toon';
import type { ChannelAnswer, ChannelReply } from '../shared/axi/channel.ts';

/** The words were used in a way that can't work; nothing was sent. */
export class InvalidUseError extends Error {
  override readonly name = 'InvalidUseError';
  /** Lines that say what would work. */
  readonly notes: readonly string[];

  constructor(message: string, notes: readonly string[] = []) {
    super(message);
    this.notes = notes;
  }
}

export interface Printed {
  readonly text: string;
  /** 0 answered, 1 refused or failed, 2 invalid use; of a program that was run, its own. */
  readonly exitCode: number;
}

export interface Words {
  /** What stands on its own, in order. */
  readonly plain: readonly string[];
  /** All after `--`. */
  readonly rest: readonly string[];
  /** The last one given. */
  flag(name: string): string | undefined;
  flags(name: string): readonly string[];
  has(name: string): boolean;
}

/** Splits a command's words. A flag that isn't named is refused, and so is one without its value. */
export function readWords(
  words: readonly string[],
  valued: readonly string[],
  switches: readonly string[] = [],
): Words {
  const flags = new Map<string, readonly string[]>();
  const give = (name: string, value: string) => flags.set(name, [...(flags.get(name) ?? []), value]);
  const plain: string[] = [];
  const end = words.indexOf('--');
  const own = end < 0 ? words : words.slice(0, end);
  for (let at = 0; at < own.length; at += 1) {
    const word = own[at] ?? '';
    const [, name, joined] = /^--([a-z][a-z-]*)(?:=([\s\S]*))?$/.exec(word) ?? [];
    if (name === undefined) plain.push(word);
    else if (switches.includes(name) && joined === undefined) give(name, '');
    else if (valued.includes(name)) {
      const value = joined ?? own[at + 1];
      if (value === undefined) throw new InvalidUseError(`--${name} needs a value`);
      if (joined === undefined) at += 1;
      give(name, value);
    } else throw new InvalidUseError(`There is no flag ${word}`);
  }
  return {
    plain,
    rest: end < 0 ? [] : words.slice(end + 1),
    flag: (name) => flags.get(name)?.at(-1),
    flags: (name) => flags.get(name) ?? [],
    has: (name) => flags.has(name),
  };
}

export function jsonFlag(words: Words, name: string): unknown {
  const text = words.flag(name);
  if (text === undefined) throw new InvalidUseError(`--${name} is missing`);
  try {
    return JSON.parse(text);
  } catch {
    throw new InvalidUseError(`--${name} is not JSON`);
  }
}

/** An answer as a crewmate reads it. */
export function printReply(reply: ChannelReply): Printed {
  if (reply.kind === 'failed') return printError(reply.text, reply.code);
  if (reply.kind !== 'answer') return printError(`"${reply.command}" has not answered yet.`, 'BUSY');
  return printAnswer(reply.answer);
}

export function printAnswer({ data, text, refused }: ChannelAnswer, asJson = false): Printed {
  if (refused)
    return printError(text ?? 'The request was refused.', 'REFUSED', refused === 'invalid' ? 2 : 1, asJson);
  return { text: data === undefined ? `${text ?? ''}\n` : written(data, asJson), exitCode: 0 };
}

export function printError(error: string, code: string, exitCode: 1 | 2 = 1, asJson = false): Printed {
  return { text: written({ error, code }, asJson), exitCode };
}

function written(data: unknown, asJson: boolean): string {
  return `${withoutControl(asJson ? JSON.stringify(data, null, 2) : encode(data))}\n`;
}

/** Both ways of writing leave these as they stand, and a terminal would obey them. */
function withoutControl(text: string): string {
  return text.replace(/[\u007f-\u009f]/g, (code) => `\\u00${code.charCodeAt(0).toString(16)}`);
}

/** Runs one command line, and ends the process as it ended. */
export async function runCommand(usage: string, run: () => Promise<Printed>, asJson = false): Promise<void> {
  let printed: Printed;
  try {
    printed = await run();
  } catch (error) {
    if (!(error instanceof InvalidUseError)) throw error;
    const { message, notes } = error;
    const told = { error: message, code: 'INVALID' };
    const text = asJson
      ? written({ ...told, ...(notes.length > 0 && { notes }), usage }, true)
      : [written(told, false), ...notes.map((note) => `${note}\n`), written({ usage }, false)].join('');
    printed = { text, exitCode: 2 };
  }
  process.exitCode = printed.exitCode;
  process.stdout.write(printed.text);
}
