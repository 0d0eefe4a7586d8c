import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import { Duplex, Readable } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { readLines } from '../../core/common/lineReader.ts';
import type { HostChildSpawner, OthersProcess } from '../../core/host.ts';
import { MESSAGE_MAX_CHARS } from '../../core/personal/runtimes/child/messageLimit.ts';
import { jsonIn } from '../../shared/common/jsonIn.ts';
import { permissionFlags, watchedChild } from './nodeChild.ts';

/** A child that prints or sends without end is read no faster than this much in each pause, and waits in between. */
const READ_AT_ONCE_BYTES = 256 * 1024;
const READ_PAUSE_MS = 100;
/** Where the child finds its channel. */
const CHANNEL = 3;

/**
 * Starts a module of this program, the runner, as a process that then loads code which isn't the app's. For the child the
 * channel is that of any child of Node.js, but this end of it reads plain lines: Node's own trusts what a child sends, and
 * one wrong message would end this program.
 */
export function othersChild(runner: URL, how: OthersProcess): HostChildSpawner {
  return { spawn: () => start(fileURLToPath(runner), how) };
}

function start(runner: string, { env, confinedTo }: OthersProcess): ReturnType<HostChildSpawner['spawn']> {
  const flags = confinedTo
    ? permissionFlags({ read: [dirname(runner), ...confinedTo], write: [], threads: false })
    : [];
  const child = spawn(process.execPath, [...flags, runner], {
    env: { ...env, NODE_CHANNEL_FD: String(CHANNEL), NODE_CHANNEL_SERIALIZATION_MODE: 'json' },
    stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
  });
  const channel = child.stdio[CHANNEL];
  if (!(channel instanceof Duplex)) throw new TypeError('A child has its channel');
  // It breaks with the child, whose exit tells so.
  channel.on('error', () => {});
  for (const output of child.stdio) if (output instanceof Readable) readSlowly(output);
  return {
    ...watchedChild(child),
    postMessage: (message) => void (channel.writable && channel.write(`${JSON.stringify(message)}\n`)),
    onMessage(listener) {
      const hear = (line: string) => {
        const message = jsonIn(line);
        if (message !== undefined) listener(message);
      };
      readLines(channel, hear, MESSAGE_MAX_CHARS);
    },
  };
}

function readSlowly(output: Readable): void {
  let read = 0;
  output.on('data', (chunk: Buffer) => {
    read += chunk.length;
    if (read < READ_AT_ONCE_BYTES) return;
    read = 0;
    output.pause();
    setTimeout(() => output.resume(), READ_PAUSE_MS);
  });
}
