import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DataName } from '../../core/common/dataFolder.ts';
import { processAlive } from '../../core/common/liveProcess.ts';
import { lockHolder } from './folderLock.ts';

/** In the data folder while a window holds it: launches leave their asks here, and find their answers. */
const ASKS_FOLDER = 'launches' satisfies DataName;
const HOLDER_FILE = 'window';
const ASK = 'ask-';
const ANSWER = 'answer-';
const LOOK_MS = 500;

/** Answers every later launch on the folder that the window is here, and has it come forward. */
export function answerLaunches(dataFolder: string, comeForward: () => void): () => void {
  const folder = join(dataFolder, ASKS_FOLDER);
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { mode: 0o700 });
  const endWatch = watchFolder(folder, () => {
    for (const ask of readdirSync(folder).filter((name) => name.startsWith(ASK))) {
      rmSync(join(folder, ask), { force: true });
      writeFileSync(join(folder, ANSWER + ask.slice(ASK.length)), '');
      comeForward();
    }
  });
  writeFileSync(join(folder, HOLDER_FILE), String(process.pid));
  return () => {
    endWatch();
    rmSync(folder, { recursive: true, force: true });
  };
}

/** The watchers of a system are few, and other programs may have taken them all. */
function watchFolder(folder: string, look: () => void): () => void {
  try {
    const watcher = watch(folder, look);
    return () => watcher.close();
  } catch {
    const timer = setInterval(look, LOOK_MS);
    return () => clearInterval(timer);
  }
}

/** Whether the holder of the folder is a window of the app. */
export function heldByWindow(dataFolder: string): boolean {
  try {
    const pid = Number(readFileSync(join(dataFolder, ASKS_FOLDER, HOLDER_FILE), 'utf8'));
    const holder = lockHolder(dataFolder);
    return holder !== null && (holder.pid ?? pid) === pid && processAlive(pid);
  } catch {
    return false;
  }
}

/** Asks the window that holds the folder to come forward. */
export function askWindow(dataFolder: string): {
  readonly answered: () => boolean;
  readonly end: () => void;
} {
  const folder = join(dataFolder, ASKS_FOLDER);
  const id = randomUUID();
  const [ask, answer] = [join(folder, ASK + id), join(folder, ANSWER + id)];
  if (existsSync(folder)) writeFileSync(ask, '');
  return {
    answered: () => existsSync(answer),
    end: () => {
      rmSync(ask, { force: true });
      rmSync(answer, { force: true });
    },
  };
}
