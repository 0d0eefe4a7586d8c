import { createHash } from 'node:crypto';
import { connect, createServer } from 'node:net';
import { resolve } from 'node:path';

/** The named pipe that a command run on a data folder holds, by which Windows tells it from a window. */
export function commandPipeName(dataFolder: string): string {
  const digest = createHash('sha256').update(resolve(dataFolder).toLowerCase()).digest('hex').slice(0, 32);
  return `\\\\.\\pipe\\ambrovex-run-${digest}`;
}

/** Takes the pipe for as long as the process runs, and answers what lets it go earlier. */
// Waits for the app on Windows.
export async function holdCommandPipe(name: string): Promise<() => void> {
  const server = createServer((client) => client.destroy());
  await new Promise<void>((taken, fail) => server.once('error', fail).listen(name, taken));
  server.unref();
  return () => void server.close();
}

export function commandPipeHeld(name: string): Promise<boolean> {
  return new Promise((answer) => {
    const client = connect(name);
    client.on('connect', () => {
      client.destroy();
      answer(true);
    });
    // A pipe that answers somebody else just now is busy, and so held.
    client.on('error', (error) => answer('code' in error && error.code === 'EBUSY'));
  });
}
