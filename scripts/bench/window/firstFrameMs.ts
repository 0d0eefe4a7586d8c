import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';

/** From the start of Node.js to the first frame of the app's own window, with its core starting beside it. */
export async function firstFrameMs(dataFolder: string): Promise<number> {
  const words = [join(import.meta.dirname, 'program.mjs'), '--headless', `--user-data-dir=${dataFolder}`];
  const start = Date.now();
  const program = spawn(process.execPath, words, { stdio: ['ignore', 'pipe', 'inherit'] });
  const ended = once(program, 'exit');
  const [painted] = await once(program.stdout, 'data');
  program.kill('SIGTERM');
  await ended;
  return Number(String(painted)) - start;
}
