import { isAbsolute, relative, sep } from 'node:path';

const BARE = /^[A-Za-z0-9_./:=+@%,-]+$/;

/** A program and its arguments as one line that a person can read and a shell would take the same way. */
export function commandLine(argv: readonly string[], cwd?: string): string {
  return argv
    .map((argument) => (cwd === undefined ? argument : within(cwd, argument)))
    .map((argument) => (BARE.test(argument) ? argument : `'${argument.replaceAll("'", "'\\''")}'`))
    .join(' ');
}

/** A path below the folder, as it is called there. */
function within(cwd: string, argument: string): string {
  if (!isAbsolute(argument)) return argument;
  const way = relative(cwd, argument);
  const leadsOut = way === '' || way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way);
  return leadsOut ? argument : way;
}
