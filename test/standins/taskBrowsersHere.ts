/*
 * Sets up task browsers on a scripted engine, and on request the commands of a crewmate over them,
 * with a temporary folder and a clock that the test holds. Both layers read the same clock object,
 * so time that passes in a command's pause passes for the browsers too.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  CrewmateCommands,
  type CrewmateCommandsOptions,
} from '../../src/core/browser/commands/crewmateCommands.ts';
import { keptPagesIn } from '../../src/core/browser/keptPages.ts';
import { TaskBrowsers, type TaskBrowsersOptions } from '../../src/core/browser/taskBrowsers.ts';
import type { ScriptedEngine } from './scriptedBrowser.ts';

/** Task browsers over a scripted engine, with what they told. */
export function taskBrowsersHere(engine: ScriptedEngine, options: Partial<TaskBrowsersOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'task-browsers-'));
  const notes: string[] = [];
  const guards: { closed: boolean }[] = [];
  const time = { now: 1_000_000 };
  const browsers = new TaskBrowsers({
    engine,
    session: 'run-1',
    isListed: () => false,
    isStarting: () => false,
    ownerOfPort: () => undefined,
    startGuard: async () => {
      const guard = { closed: false };
      guards.push(guard);
      const close = () => {
        guard.closed = true;
      };
      // The port is the count of guards so far, so the first gets 1 and the second 2, which tells
      // them apart.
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

/** The same with the commands of their crewmates. Time passes as fast as nobody looks. */
export function crewmateBrowsersHere(engine: ScriptedEngine, options: Partial<CrewmateCommandsOptions> = {}) {
  // The options go to the commands alone; the browsers keep their defaults.
  const here = taskBrowsersHere(engine);
  const { browsers, folder, time } = here;
  const commands = new CrewmateCommands({
    browsers,
    isListed: () => false,
    folders: { work: () => folder, evidence: (taskId) => join(folder, taskId) },
    starts: { keep: () => {}, run: () => Promise.reject(new Error('no start here')), opened: () => {} },
    ownerOfPort: () => undefined,
    onOpened: () => {},
    withdrawHelp: () => false,
    now: () => time.now,
    pause: async (ms, signal) => {
      // A pause of 5000 moves the clock from 1_000_000 to 1_005_000 and takes one turn of the
      // event loop. An abort during that turn rejects, with the clock already moved.
      time.now += ms;
      await nextTurn();
      signal.throwIfAborted();
    },
    ...options,
  });
  return { ...here, commands, crewmate: commands.forTask('t') };
}
