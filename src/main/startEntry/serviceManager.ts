import { execFile } from 'node:child_process';

export interface ServiceAnswer {
  /** The program ended well. */
  readonly ok: boolean;
  readonly output: string;
  /** The program isn't installed. */
  readonly missing?: true;
}

/** Asks one of the system's programs for services. A refusal is an answer, and so is a program that isn't there. */
export type ServiceManager = (...words: readonly string[]) => Promise<ServiceAnswer>;

const ANSWER_MS = 60_000;

export const systemctl: ServiceManager = (...words) => ask('systemctl', words);
export const loginctl: ServiceManager = (...words) => ask('loginctl', words);

function ask(program: string, words: readonly string[]): Promise<ServiceAnswer> {
  return new Promise((resolve) => {
    execFile(program, words, { timeout: ANSWER_MS }, (error, stdout, stderr) => {
      const missing = error?.code === 'ENOENT' && { missing: true as const };
      resolve({ ok: error === null, output: (stdout + stderr).trim(), ...missing });
    });
  });
}
