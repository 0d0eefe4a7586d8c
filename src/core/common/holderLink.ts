import { lstatSync, readlinkSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import type { DataName } from './dataFolder.ts';
import { processAlive, ranAlreadyAt } from './liveProcess.ts';

/** Names who holds a data folder to everyone who may only look: a link to the computer's name and the process. */
export const HOLDER_LINK = 'SingletonLock' satisfies DataName;

/**
 * The living process that a folder's link names. A process that began after the link was made has only been given the
 * number of the one that made it. Where something else proves that the folder is held, that is no question, and a clock
 * that was set since raises none.
 */
export function linkedProcess(folder: string, isHeld = false, host = hostname()): number | undefined {
  const link = readHolderLink(join(folder, HOLDER_LINK));
  if (link === undefined) return undefined;
  const pid = Number(link.target.slice(link.target.lastIndexOf('-') + 1));
  const isHere = link.target === `${host}-${pid}` && pid > 0;
  return isHere && processAlive(pid) && (isHeld || ranAlreadyAt(pid, link.madeAt)) ? pid : undefined;
}

/** Nothing where there is none, or where it went during the look. */
function readHolderLink(path: string): { readonly target: string; readonly madeAt: number } | undefined {
  try {
    return { target: readlinkSync(path), madeAt: lstatSync(path).mtimeMs };
  } catch {
    return undefined;
  }
}
