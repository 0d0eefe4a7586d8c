import type { ChildEnvironment } from './hostEnv.ts';

/** Language, time zone, the place for temporary files, and what Windows needs to start anything. */
const PLAIN = /^(?:LANG|LANGUAGE|LC_\w+|TZ|TMPDIR|TE?MP|SYSTEMROOT|WINDIR)$/i;

/** The environment of a program that runs for the app alone: nothing in it is a secret or leads to one. */
export function bareEnv(env: NodeJS.ProcessEnv = process.env): ChildEnvironment {
  const plain: Record<string, string> = {};
  for (const [name, value] of Object.entries(env)) {
    if (value !== undefined && PLAIN.test(name)) plain[name] = value;
  }
  return plain;
}
