import { spawn } from 'node:child_process';
import { readLines } from '../../common/lineReader.ts';
import { hostEnv } from '../../processes/hostEnv.ts';

export interface DiscoveryListener {
  readonly line: (text: string) => void;
  /** Told once; true where the program ended well. */
  readonly ended: (finished: boolean) => void;
}

/** Runs the computer's own program that looks around in the network, until it is stopped. */
export type DiscoveryRun = (
  args: readonly string[],
  listener: DiscoveryListener,
) => { readonly stop: () => void };

const LINE_CHARS = 4_096;

export function discoveryRunOf(program: 'avahi-browse' | 'dns-sd'): DiscoveryRun {
  return (args, { line, ended }) => {
    const child = spawn(program, args, { env: hostEnv(), stdio: ['ignore', 'pipe', 'pipe'] });
    readLines(child.stdout, line, LINE_CHARS);
    readLines(child.stderr, line, LINE_CHARS);
    // A program that isn't there fails before it has ever run.
    child.once('error', () => ended(false));
    child.once('close', (code) => ended(code === 0));
    return { stop: () => void child.kill() };
  };
}
