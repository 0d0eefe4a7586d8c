/*
 * Runs a small program in a child process that hears stop signals, and sends it two interrupts in
 * a row to see whether the second belongs to the first or ends the process.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';

test('a signal that comes again at once is the same stop, and a later one ends a stop that hangs', async (t) => {
  const module = new URL('stopSignals.ts', import.meta.url).href;
  const program = (sameStopMs: number) => `
    const { onStopSignal } = await import('${module}');
    onStopSignal(() => console.log('asked'), ${sameStopMs});
    process.on('SIGINT', () => console.log('heard'));
    setInterval(() => {}, 1000);
    console.log('ready');`;
  // With 60 seconds to count as one stop, the second SIGINT only prints again and it takes SIGKILL
  // to end the child. With -1 even 0 ms is too late, so it exits with 128 + 2 = 130.
  for (const [sameStopMs, end] of [
    [60_000, [null, 'SIGKILL']],
    [-1, [130, null]],
  ] as const) {
    const child = spawn(process.execPath, ['--input-type=module', '-e', program(sameStopMs)]);
    t.after(() => child.kill('SIGKILL'));
    const ended = once(child, 'exit');
    let said = '';
    child.stdout.on('data', (words) => (said += words));
    const until = async (words: string) => {
      while (said !== words) await once(child.stdout, 'data');
    };
    await until('ready\n');
    child.kill('SIGINT');
    await until('ready\nasked\nheard\n');
    child.kill('SIGINT');
    if (sameStopMs > 0) {
      await until('ready\nasked\nheard\nheard\n');
      child.kill('SIGKILL');
    }
    assert.deepEqual(await ended, end);
  }
});
