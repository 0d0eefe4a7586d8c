/** What a push asks for, as it stands before the pack. */
export interface PushCommands {
  /** The full names of the refs that it moves, makes or deletes. */
  readonly refs: readonly string[];
  readonly capabilities: readonly string[];
  readonly options: readonly string[];
}

const COMMAND = /^(?:[0-9a-f]{40}|[0-9a-f]{64}) (?:[0-9a-f]{40}|[0-9a-f]{64}) (refs\/[^\0\n]+)$/;
const LENGTH_BYTES = 4;
const BAND_BYTES = 995;

/**
 * Reads the lines before a push's pack: the commands, and the options where the push has any. Answers nothing while there
 * is more to come, and "unreadable" for what isn't such a push.
 */
export function readPushCommands(bytes: Buffer): PushCommands | 'unreadable' | undefined {
  const commands = linesIn(bytes, 0);
  if (!commands || commands === 'unreadable') return commands;
  const refs: string[] = [];
  let capabilities: readonly string[] = [];
  for (const [index, line] of commands.lines.entries()) {
    const [words = '', more = ''] = line.replace(/\n$/, '').split('\0');
    if (index === 0) capabilities = more.trim().split(' ');
    if (/^shallow [0-9a-f]+$/.test(words)) {
      // The first command names what the client can do, and may come behind these.
      if (more === '') continue;
      return 'unreadable';
    }
    const [, ref] = COMMAND.exec(words) ?? [];
    if (ref === undefined) return 'unreadable';
    if (more !== '') capabilities = more.trim().split(' ');
    refs.push(ref);
  }
  if (!capabilities.includes('push-options')) return { refs, capabilities, options: [] };
  const options = linesIn(bytes, commands.end);
  if (!options || options === 'unreadable') return options;
  return { refs, capabilities, options: options.lines.map((line) => line.replace(/\n$/, '')) };
}

/** The lines up to the next one that ends a section, each with its length in front. */
function linesIn(
  bytes: Buffer,
  from: number,
): { readonly lines: readonly string[]; readonly end: number } | 'unreadable' | undefined {
  const lines: string[] = [];
  for (let at = from; ; ) {
    const digits = bytes.subarray(at, at + LENGTH_BYTES).toString('latin1');
    if (digits.length < LENGTH_BYTES) return;
    if (!/^[0-9a-f]{4}$/i.test(digits)) return 'unreadable';
    const length = Number.parseInt(digits, 16);
    if (length === 0) return { lines, end: at + LENGTH_BYTES };
    if (length < LENGTH_BYTES) return 'unreadable';
    if (bytes.length < at + length) return;
    lines.push(bytes.subarray(at + LENGTH_BYTES, at + length).toString('utf8'));
    at += length;
  }
}

export function packetLine(text: string | Buffer): Buffer {
  const body = Buffer.from(text);
  const length = (body.length + LENGTH_BYTES).toString(16).padStart(LENGTH_BYTES, '0');
  return Buffer.concat([Buffer.from(length), body]);
}

export const END_OF_LINES = Buffer.from('0000');

/** The answer by which git tells that these refs were refused, each for its reason. */
export function refusedPush(
  { refs, capabilities }: PushCommands,
  reasonOf: (ref: string) => string | undefined,
): Buffer {
  const refused = refs.map((ref) =>
    packetLine(`ng ${ref} ${reasonOf(ref) ?? 'not sent with the refused one'}\n`),
  );
  const report = Buffer.concat([packetLine('unpack ok\n'), ...refused, END_OF_LINES]);
  if (!capabilities.some((capability) => capability.startsWith('side-band'))) return report;
  // The first band carries the report, in lines of which the oldest clients take no longer ones.
  const bands: Buffer[] = [];
  for (let at = 0; at < report.length; at += BAND_BYTES) {
    bands.push(packetLine(Buffer.concat([Buffer.from([1]), report.subarray(at, at + BAND_BYTES)])));
  }
  return Buffer.concat([...bands, END_OF_LINES]);
}
