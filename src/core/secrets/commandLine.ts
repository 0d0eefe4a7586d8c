import { isAbsolute, relative, sep } from 'node:path';

const BARE = /^[A-Za-z0-9_./:=+@%,-]+$/;

/** A program and its arguments as one line that a person can read and a shell would take the same way. */
export function commandLine(argv: readonly string[], cwd?: string): string {
  const line = argv
    .map((argument) => (cwd === undefined ? argument : within(cwd, argument)))
    .map((argument) => (BARE.test(argument) ? argument : `'${argument.replaceAll("'", "'\\''")}'`))
    .join(' ');
  return allVisible(line);
}

const CONTROL_PICTURES = 0x2400;

/** Draws what is invisible, or turns the direction of what follows: a run must read as what it is. */
export function allVisible(text: string): string {
  return text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, (one) => {
    const code = one.codePointAt(0) ?? 0;
    return code < 0x20 ? String.fromCodePoint(CONTROL_PICTURES + code) : `\\u{${code.toString(16)}}`;
  });
}

/** A path below the folder, as it is called there. */
function within(cwd: string, argument: string): string {
  if (!isAbsolute(argument)) return argument;
  const way = relative(cwd, argument);
  const leadsOut = way === '' || way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way);
  return leadsOut ? argument : way;
}
