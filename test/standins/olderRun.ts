/*
 * Runs a real child process that holds a lock in a test folder, so that a test can signal it and
 * see whether it lets go. `start` lays out the folder, launches Node under another name, and
 * returns once the lock is taken.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { testFolder } from './testCore.ts';

const program = 'steerwright-3000';
const agent = { label: 'com.steerwright3000.desktop.work', file: '/agents/work.plist' } as const;

/** Programs of the earlier edition's that hold its folder, and let go and end when they are asked to. */
export const olderRun = {
  ...{ program, agent, hostName: hostname() },

  /** The words say what kind of copy it is. A stubborn one doesn't end by itself. */
  async start(t: TestContext, words: readonly string[], { stubborn = false } = {}) {
    const root = testFolder(t);
    const from = join(root, 'data');
    mkdirSync(join(from, 'work'), { recursive: true });
    symlinkSync(process.execPath, join(root, program));
    writeFileSync(join(from, 'work', 'installed.json'), JSON.stringify({ service: agent, app: null }));
    const isWork = words[0] === 'work';
    // With `work` as first word the lock is a file holding the pid; otherwise it is a symlink
    // whose target is text such as `myhost-4242`, not a real path.
    const lock = join(from, isWork ? 'work/running.lock' : 'SingletonLock');
    const source = `
      const fs = require('node:fs');
      if (${isWork}) fs.writeFileSync('${lock}', String(process.pid));
      else fs.symlinkSync('${hostname()}-' + process.pid, '${lock}');
      process.on('SIGTERM', () => { if (${stubborn}) return; fs.rmSync('${lock}'); process.exit(0); });
      setInterval(() => {}, 1e6);
      console.log('ready');`;
    const child = spawn(join(root, program), [`--eval=${source.replaceAll('\n', ' ')}`, ...words], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    // Listened for before the wait below, so an early exit isn't missed.
    const exited = once(child, 'exit');
    // A stubborn child ignores SIGTERM.
    t.after(() => child.kill('SIGKILL'));
    // `ready` is printed after the lock and the SIGTERM handler are in place.
    await once(child.stdout, 'data');
    // A child ended by a signal keeps a null `exitCode`, so both are checked.
    const isRunning = () => child.exitCode === null && child.signalCode === null;
    return { from, pid: child.pid ?? 0, exited, isRunning };
  },
};
