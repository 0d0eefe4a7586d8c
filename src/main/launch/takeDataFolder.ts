import { setTimeout as delay } from 'node:timers/promises';
import { makeOwnerOnlyFolder } from '../../core/common/ownerOnlyFile.ts';
import { commandPipeHeld, commandPipeName } from '../run/commandPipe.ts';
import { runningByCommand } from '../run/runRecords.ts';
import { holdDataFolder, lockHolder } from './folderLock.ts';
import type { PersonWord } from './launchWords.ts';
import { OPEN_ONCE_CLOSED, type PersonReply } from './personWord.ts';
import { askWindow, heldByWindow } from './windowAsks.ts';
import { tellWindowsHolder } from './windowsHolder.ts';

/** Tells the person a word; `signal` takes it away, and `wanted` is asked just before it shows. */
export type TellPerson = (
  word: PersonWord,
  signal?: AbortSignal,
  wanted?: () => boolean,
) => Promise<PersonReply>;

const LOOK_MS = 100;
const STALE_CHECK_MS = 250;
/** A window that has just taken the folder says so a moment later, and one that is well answers at once. */
const WINDOW_WAIT_MS = 1_500;

/** What a launch may do with a folder that a command run holds. */
export interface BesideRun {
  /** What the one window beside a run holds. */
  readonly folder: string;
  /** The captain wants the app itself, in place of the run. */
  readonly startsHere: boolean;
}

/** A window is to open beside the command run that holds the data folder. */
export interface TakenBeside {
  readonly letGoBeside: () => void;
}

/**
 * Takes the data folder for a window, and answers what lets it go; or the place beside the command run that holds it.
 * Otherwise the launch is to end: the window that is open came forward, or the folder is left to whoever holds it.
 */
export async function takeDataFolder(
  folder: string,
  tell: TellPerson,
  beside: BesideRun,
): Promise<(() => void) | TakenBeside | 'came-forward' | 'left'> {
  for (;;) {
    const letGo = holdDataFolder(folder);
    if (letGo !== undefined) return letGo;
    const holder = await holderOf(folder);
    if (holder === 'window') {
      if (await comesForward(folder, tell)) return 'came-forward';
    } else if (holder === 'free') {
      // Whoever only looks into the lock can hold it up as well.
      await delay(LOOK_MS);
    } else if (holder === 'run' && !beside.startsHere) {
      return takeBeside(beside.folder, tell);
    } else if (!(await opensOnceClosed(folder, tell))) {
      return 'left';
    }
  }
}

/** Takes the place of the window beside a command run, or has the one that is there come forward. */
export async function takeBeside(folder: string, tell: TellPerson): Promise<TakenBeside | 'came-forward'> {
  makeOwnerOnlyFolder(folder);
  for (;;) {
    const letGoBeside = holdDataFolder(folder);
    if (letGoBeside) return { letGoBeside };
    if (heldByWindow(folder) && (await comesForward(folder, tell))) return 'came-forward';
    await delay(LOOK_MS);
  }
}

type Holder = 'window' | 'run' | 'unidentified' | 'free';

async function holderOf(folder: string): Promise<Holder> {
  const until = performance.now() + WINDOW_WAIT_MS;
  while (performance.now() < until) {
    if (lockHolder(folder) === null) return 'free';
    if (heldByWindow(folder)) return 'window';
    if (runningByCommand(folder)) return 'run';
    await delay(LOOK_MS);
  }
  return process.platform === 'win32' ? windowsHolderOf(folder) : 'unidentified';
}

/** A command run that has not noted itself yet is still told by its pipe. */
function windowsHolderOf(folder: string): Promise<Holder> {
  const pipe = commandPipeName(folder);
  return new Promise((resolve, reject) => {
    tellWindowsHolder({
      read: async () => ({
        lockHeld: lockHolder(folder) !== null,
        pipeHeld: await commandPipeHeld(pipe),
        noted: runningByCommand(folder),
      }),
      wait: () => delay(LOOK_MS),
      askWindow: async () => heldByWindow(folder),
      tellUnidentified: () => resolve('unidentified'),
    }).then(resolve, reject);
  });
}

/** Whether the window that holds the folder is there for the person, or at least told where it is. */
async function comesForward(folder: string, tell: TellPerson): Promise<boolean> {
  const ask = askWindow(folder);
  const isSettled = () => ask.answered() || !heldByWindow(folder);
  const until = performance.now() + WINDOW_WAIT_MS;
  while (!isSettled() && performance.now() < until) await delay(LOOK_MS);
  if (!isSettled()) await withdrawnWhen(isSettled, (signal) => tell('dock', signal, () => !isSettled()));
  const isOpen = ask.answered() || heldByWindow(folder);
  ask.end();
  return isOpen;
}

/** Asks whether to open here once the holder closes, and if so waits for it. */
async function opensOnceClosed(folder: string, tell: TellPerson): Promise<boolean> {
  const isFree = () => lockHolder(folder) === null;
  const reply = await withdrawnWhen(isFree, (signal) => tell('once-closed', signal));
  if (reply !== null && reply !== OPEN_ONCE_CLOSED && !isFree()) return false;
  while (!isFree()) await delay(STALE_CHECK_MS);
  return true;
}

async function withdrawnWhen<Reply>(
  isStale: () => boolean,
  ask: (signal: AbortSignal) => Promise<Reply>,
): Promise<Reply> {
  const reason = new AbortController();
  const check = setInterval(() => isStale() && reason.abort(), STALE_CHECK_MS);
  try {
    return await ask(reason.signal);
  } finally {
    clearInterval(check);
  }
}
