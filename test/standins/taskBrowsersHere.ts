import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Destinations } from '../../src/core/browser/destinationRules.ts';
import { keptPagesIn } from '../../src/core/browser/keptPages.ts';
import { TaskBrowsers, type TaskBrowsersOptions } from '../../src/core/browser/taskBrowsers.ts';
import type { ScriptedEngine } from './scriptedBrowser.ts';

/** Lets pages go to websites, and to the ports of this computer that the crewmate opened. */
export const OWN_PORTS: Destinations = {
  openable: (address) => {
    const url = URL.parse(address.trim());
    return url
      ? { allowed: true, origin: url.origin }
      : { allowed: false, reason: `${address} is no address.` };
  },
  decide: ({ url }, { origins }) => {
    const { protocol, origin, host } = new URL(url);
    const isAllowed = protocol !== 'http:' || origins.has(origin);
    return isAllowed ? { allowed: true } : { allowed: false, host, kind: 'local' };
  },
  reaches: ({ origins }, host, port) => origins.has(`http://${host}:${port}`),
};

/** Task browsers over a scripted engine, with what they told. */
export function taskBrowsersHere(engine: ScriptedEngine, options: Partial<TaskBrowsersOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'task-browsers-'));
  const notes: string[] = [];
  const guards: { closed: boolean }[] = [];
  const time = { now: 1_000_000 };
  const browsers = new TaskBrowsers({
    engine,
    session: 'run-1',
    destinations: OWN_PORTS,
    startGuard: async () => {
      const guard = { closed: false };
      guards.push(guard);
      const close = () => {
        guard.closed = true;
      };
      return { host: '127.0.0.1', port: guards.length, username: 'task', password: 'word', close };
    },
    evidenceFolder: (taskId) => join(folder, taskId),
    kept: keptPagesIn(join(folder, 'quit.json')),
    note: (taskId, words) => notes.push(`${taskId}: ${words}`),
    onChange: () => {},
    now: () => time.now,
    ...options,
  });
  return { browsers, notes, guards, time, folder };
}
