import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { z } from 'zod';

const ROOT = join(import.meta.dirname, '../../..');
const OBSERVE = import.meta.resolve('./observe.mjs');

/** What a person can start, each with the window that nobody sees. */
const COMMANDS = {
  program: [process.execPath, 'src/main/start.mjs'],
  npm: ['npm', 'start', '--silent', '--'],
} as const;

export interface Paints {
  readonly frameMs: number;
  readonly contentMs: number;
}

/** From a command to the first frame and the first content of the app's own window. */
export async function paints(
  dataFolder: string,
  command: keyof typeof COMMANDS = 'program',
): Promise<Paints> {
  const start = Date.now();
  const [frame = Number.NaN, content = Number.NaN] = await told('paintedView', dataFolder, command);
  return { frameMs: frame - start, contentMs: content - start };
}

/** The size of all modules that a start loads before it can serve the window's page. */
export async function kilobytesBeforePage(dataFolder: string): Promise<number> {
  const [size = Number.NaN] = await told('servedView', dataFolder, 'program');
  return size / 1_000;
}

/** The first thing that an observed start tells of itself, behind its process number. */
async function told(
  view: string,
  dataFolder: string,
  command: keyof typeof COMMANDS,
): Promise<readonly number[]> {
  const [program, ...words] = COMMANDS[command];
  const child = spawn(program, [...words, '--headless', `--user-data-dir=${dataFolder}`], {
    cwd: ROOT,
    env: { ...process.env, NODE_OPTIONS: `--import=${OBSERVE}`, AMBROVEX_BENCH_VIEW: view },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The program may outlive npm by a moment, and holds the data folder until it ends.
  const ended = once(child, 'close');
  const [line] = await once(child.stdout, 'data');
  const [pid, ...figures] = z.array(z.number()).parse(JSON.parse(String(line)));
  if (pid !== undefined) process.kill(pid, 'SIGTERM');
  await ended;
  return figures;
}
