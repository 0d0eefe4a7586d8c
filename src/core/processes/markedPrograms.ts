import type { ChildProcess } from 'node:child_process';
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';
import { type EndedProcess, endProcesses } from './endProcesses.ts';
import { findProcess, lineageOf } from './processTable.ts';

/**
 * Set for whatever runs for an agent: it names the home, the run of the app, the task (or "steerwright") and the program
 * that the app started. All that runs below inherits it, and still tells by it whose it is once its parents are gone.
 */
export const AGENT_MARK = 'AMBROVEX_AGENT';

/** Keeps a program's number and start in a file until it has exited, since not every program shows its environment. */
export function writeDown(child: ChildProcess, mark: string, folder: string): void {
  const started = child.pid === undefined ? undefined : findProcess(child.pid, AGENT_MARK)?.started;
  if (started === undefined) return;
  const path = join(folder, String(child.pid));
  try {
    makeOwnerOnlyFolder(folder);
    writeFileSync(path, JSON.stringify([mark, started]), { mode: 0o600 });
    child.once('exit', () => rmSync(path, { force: true }));
  } catch (error) {
    // As on a full disk: its mark still tells whose it is.
    console.error('[agents] A program could not be written down:', error);
  }
}

/**
 * The first mark that is meant, from a process up: what an agent runs may itself be an app with agents. Also that of a
 * program which shows none and is written down in `folder`.
 */
export function markOf(pid: number, isMeant: (mark: string) => boolean, folder?: string): string | undefined {
  const written = folder === undefined ? [] : readWritten(folder);
  return lineageOf(pid, AGENT_MARK)
    .map(
      (one) =>
        written.find((kept) => kept.pid === one.pid && kept.started === one.started)?.mark ?? one.value,
    )
    .find((mark) => mark !== undefined && isMeant(mark));
}

/** Ends every program whose mark is meant, with all that runs below it; also those that are written down in `folder`. */
export async function endMarked(
  isMeant: (mark: string) => boolean,
  folder?: string,
): Promise<readonly EndedProcess[]> {
  const written = folder === undefined ? [] : readWritten(folder).filter(({ mark }) => isMeant(mark));
  const started = new Map(written.map((one) => [one.pid, one.started]));
  const ended = await endProcesses(
    AGENT_MARK,
    ({ pid, started: since, value }) => (value !== undefined && isMeant(value)) || started.get(pid) === since,
  );
  for (const { path } of written) rmSync(path, { force: true });
  return ended;
}

interface WrittenProgram {
  readonly path: string;
  readonly pid: number;
  readonly mark: string;
  readonly started: string;
}

/** A file that can't be read, as after a power cut, names no program. */
function readWritten(folder: string): readonly WrittenProgram[] {
  return namesIn(folder).flatMap((name): WrittenProgram[] => {
    const path = join(folder, name);
    try {
      const [mark, started] = JSON.parse(readFileSync(path, 'utf8'));
      return [{ path, pid: Number(name), mark: String(mark), started: String(started) }];
    } catch {
      return [];
    }
  });
}

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
