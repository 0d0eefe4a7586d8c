import { randomBytes } from 'node:crypto';
import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { errorWords } from '../../shared/common/errorWords.ts';
import { errorCode } from '../common/errorCode.ts';
import { keepNames } from '../common/ownerOnlyFile.ts';
import { wayInto } from '../common/pathWithin.ts';
import { removeAll } from '../common/removeWhole.ts';
import { workFolder } from '../helper/workFolder.ts';
import { assertSavedDataCompatible, UnsupportedSavedDataError } from '../storage/compatibility.ts';
import { acquireMoveLock, moveLockPathFor, releaseMoveLock } from '../storage/dataFolder/moveLock.ts';
import { isProfileRetired, RETIRED_PROFILE_MARKER } from '../storage/dataFolder/retiredProfile.ts';
import { copyClaudeConversations } from './claudeConversations.ts';
import { type CompareOptions, compareTrees } from './compareTrees.ts';
import type { CopyOptions } from './copyTree.ts';
import {
  type FolderMove,
  isChecked,
  isDue,
  isSwapped,
  MOVE_RECORD,
  placeOf,
  stagedFolderFor,
  stagedFolders,
} from './dueMove.ts';
import { leadTo, linksToOlder, type Moved, rewriteLink } from './gitLinks.ts';
import { type MoveRecord, readMoveRecord, writeMoveRecord } from './moveRecord.ts';
import { CHANNEL_MARKER, isSavedWork, isWordState, staysBehind } from './names.ts';
import { holderOf } from './olderCopy.ts';
import { rewriteRecordPaths } from './recordPaths.ts';
import { type FolderSize, sizeOf } from './sizeOf.ts';

/** Why a move did not happen. Each leaves both folders as they were, unless it says that the copy is in its place. */
export type MoveRefusal =
  | { readonly reason: 'old-app-open' | 'busy' | 'unsupported' | 'app-runs-inside' | 'own-work-running' }
  | { readonly reason: 'no-space'; readonly needed: number; readonly free: number }
  | { readonly reason: 'failed'; readonly detail: string; readonly committed: boolean };

export type MoveOutcome =
  | { readonly kind: 'moved' }
  /** Both folders hold work, and the person says which counts. */
  | { readonly kind: 'ask' }
  | { readonly kind: 'refused'; readonly refusal: MoveRefusal };

export interface MoveProgress {
  readonly phase: 'copying' | 'verifying' | 'finishing';
  /** In files and folders. */
  readonly done: number;
  readonly total: number;
  /** What the copy counted; absent in the steps after it. */
  readonly counted?: number;
}

/** What a move needs around it, in a window, in a terminal and on a computer that runs work. */
export interface MoveDeps {
  readonly copy: (from: string, staged: string, options: CopyOptions) => Promise<void>;
  /** The free bytes on the disk of a folder. */
  readonly free: (folder: string) => Promise<number>;
  /** Whether that disk's file system clones files, which takes no room. */
  readonly clones: boolean;
  readonly platform: NodeJS.Platform;
  readonly pid: number;
  readonly now: () => number;
  readonly progress?: (progress: MoveProgress) => void;
  readonly signal?: AbortSignal | undefined;
  /** Where this program itself lies. */
  readonly programDir: string;
  /** Whether something of this app's own holds the destination. */
  readonly ownWorkRuns: () => boolean;
  /** The folder of the Claude client's conversations. */
  readonly claudeConfigDir: string;
  /** Returns once all that was written to the folder's disk has reached it. */
  readonly settle: (folder: string) => Promise<void>;
}

/** What a stop asks with, before the copy has been checked. */
export const MOVE_STOPPED = 'The move was stopped to continue later.';

/** Makes the move that is due, or finishes it. `bring` says that the older work counts where both folders hold some. */
export async function runMove(move: FolderMove, deps: MoveDeps, choice?: 'bring'): Promise<MoveOutcome> {
  const { from, to } = move;
  // Another start may have made it, and works on the new folder by now.
  const refused = isDue(move) ? refusalBefore(move, deps) : undefined;
  if (refused) return { kind: 'refused', refusal: refused };
  const lock = moveLockPathFor(from);
  if (!acquireMoveLock(lock, deps.pid)) return { kind: 'refused', refusal: { reason: 'busy' } };
  try {
    if (!isDue(move)) return { kind: 'moved' };
    if (!isSwapped(to)) {
      const place = placeOf(to);
      putBackOwnWork(place);
      if (choice === undefined && holdsSavedWork(to)) return { kind: 'ask' };
      let openedAt: string;
      do {
        openedAt = lastOpened(from);
        const refusal = await stageMove({ from, to: place }, deps);
        if (refusal) return { kind: 'refused', refusal };
        // A file that the earlier edition saved once it had been compared would be left behind.
      } while (lastOpened(from) !== openedAt && holderOf(from) === undefined);
      const refusal = commitMove({ from, to: place }, deps, choice);
      if (refusal) return { kind: 'refused', refusal };
    }
    deps.progress?.({ phase: 'finishing', done: 0, total: 0 });
    try {
      await finishMove(move, deps);
    } catch (error) {
      const refusal = { reason: 'failed', detail: errorWords(error), committed: true } as const;
      return { kind: 'refused', refusal };
    }
    return { kind: 'moved' };
  } finally {
    releaseMoveLock(lock, deps.pid);
  }
}

/** The person keeps this app's own work: the earlier edition's folder stays whole, and is never asked about again. */
export async function keepOwnWork({ from, to }: FolderMove, pid: number): Promise<boolean> {
  const lock = moveLockPathFor(from);
  if (!acquireMoveLock(lock, pid)) return false;
  try {
    retire(from);
    await removeStaged(to);
    return true;
  } finally {
    releaseMoveLock(lock, pid);
  }
}

/** Changes whenever a copy of the earlier edition opens or leaves the folder: it makes and removes its locks there. */
function lastOpened(from: string): string {
  const folders = [from, dirname(workFolder(join(from, 'work')).lock)];
  return folders.map((folder) => statSync(folder, { throwIfNoEntry: false })?.mtimeMs).join();
}

function refusalBefore({ from, to }: FolderMove, deps: MoveDeps): MoveRefusal | undefined {
  const runsInside = [from, realFolder(from)].some(
    (folder) => wayInto(folder, deps.programDir) !== undefined,
  );
  if (runsInside) return { reason: 'app-runs-inside' };
  if (deps.ownWorkRuns()) return { reason: 'own-work-running' };
  // What is in its place already needs nothing of the older folder but its marker.
  if (isSwapped(to) || !existsSync(from)) return undefined;
  if (holderOf(from) !== undefined) return { reason: 'old-app-open' };
  try {
    // Its marker must find room there, or the older folder would stay open beside the new one.
    accessSync(from, constants.W_OK);
    assertSavedDataCompatible(from);
  } catch (error) {
    if (error instanceof UnsupportedSavedDataError) return { reason: 'unsupported' };
    return { reason: 'failed', detail: errorWords(error), committed: false };
  }
  return undefined;
}

/** Copies the older folder beside the new one and checks the copy; answers why there is none. */
export async function stageMove({ from, to }: FolderMove, deps: MoveDeps): Promise<MoveRefusal | undefined> {
  const { pid, platform, signal } = deps;
  const own = stagedFolderFor(to, pid);
  try {
    if (await takesCheckedCopy({ from, to }, deps)) return undefined;
    await removeStaged(to);
    const size = await sizeOf(from, staysBehind);
    const room = await roomFor(size, to, deps);
    if (room) return room;
    let done = 0;
    const report = (phase: MoveProgress['phase'], count: number) =>
      deps.progress?.({
        ...{ phase, done: Math.min(count, size.entries), total: size.entries },
        ...(phase === 'copying' && { counted: size.entries }),
      });
    report('copying', 0);
    await deps.copy(from, own, {
      ...{ platform, signal, without: staysBehind },
      done: () => report('copying', ++done),
    });
    await compareTrees(from, own, { ...sameWork, signal, done: (count) => report('verifying', count) });
    await deps.settle(own);
    signal?.throwIfAborted();
    writeMoveRecord(own, { state: 'verified', from: realFolder(from), outside: [] });
    return undefined;
  } catch (error) {
    await removeAll(own);
    if (errorCode(error) === 'ENOSPC') return noSpace(await sizeOf(from, staysBehind), to, deps);
    return { reason: 'failed', detail: errorWords(error), committed: false };
  }
}

/** What an earlier start has checked is taken, unless the older edition has worked on since. */
async function takesCheckedCopy({ from, to }: FolderMove, { signal }: MoveDeps): Promise<boolean> {
  const checked = stagedFolders(to).find(isChecked);
  if (checked === undefined) return false;
  if (!existsSync(from)) return true;
  try {
    await compareTrees(from, checked, { ...sameWork, signal });
    return true;
  } catch {
    signal?.throwIfAborted();
    return false;
  }
}

/** A staged copy already holds what the commit brings into it. */
const sameWork: Pick<CompareOptions, 'without'> = { without: (name) => !isSavedWork(name) };

async function roomFor(
  { bytes, entries }: FolderSize,
  to: string,
  { clones, free }: MoveDeps,
): Promise<MoveRefusal | undefined> {
  if (clones) return undefined;
  const needed = bytes + entries * BLOCK_BYTES + SPARE_BYTES;
  const left = await free(dirname(to));
  return left < needed ? { reason: 'no-space', needed, free: left } : undefined;
}

/** A file takes whole blocks, and the app needs some room to start in. */
const BLOCK_BYTES = 4096;
const SPARE_BYTES = 64 * 1024 * 1024;

async function noSpace({ bytes, entries }: FolderSize, to: string, { free }: MoveDeps): Promise<MoveRefusal> {
  const needed = bytes + entries * BLOCK_BYTES + SPARE_BYTES;
  return { reason: 'no-space', needed, free: await free(dirname(to)) };
}

/** Puts the checked copy in its place. From then on the move is only ever finished. */
function commitMove(
  { from, to }: FolderMove,
  deps: MoveDeps,
  choice: 'bring' | undefined,
): MoveRefusal | undefined {
  const staged = stagedFolders(to).find(isChecked);
  if (staged === undefined) throw new Error(`No checked copy lies beside ${to}.`);
  // The checked copy stays for the next try.
  if (deps.ownWorkRuns()) return { reason: 'own-work-running' };
  if (holderOf(from) !== undefined) return { reason: 'old-app-open' };
  try {
    if (choice === 'bring' && holdsSavedWork(to)) setOwnWorkAside(to, staged, deps.now());
    emptyInto(to, staged);
    renameSync(staged, to);
    keepNames(dirname(to));
    // At once: what the older edition saved from here on would be left behind.
    retire(from, to);
    writeMoveRecord(to, { ...recordOf(to), state: 'committed' });
    return undefined;
  } catch (error) {
    if (isSwapped(to)) return { reason: 'failed', detail: errorWords(error), committed: true };
    putBackOwnWork(to);
    return { reason: 'failed', detail: errorWords(error), committed: false };
  }
}

function holdsSavedWork(folder: string): boolean {
  return existsSync(folder) && readdirSync(folder).some(isSavedWork);
}

/** The place is noted before anything lies there, so that a start which is killed here can put it back. */
function setOwnWorkAside(to: string, staged: string, now: number): void {
  const day = new Date(now).toISOString().slice(0, 10);
  let setAside = `${to}.set-aside-${day}`;
  for (let count = 2; existsSync(setAside); count += 1) setAside = `${to}.set-aside-${day}-${count}`;
  writeMoveRecord(staged, { ...recordOf(staged), setAside });
  renameSync(to, setAside);
  keepNames(dirname(to));
}

/** Brings back the work of this app that a start had set aside for a copy which never took its place. */
function putBackOwnWork(to: string): void {
  for (const staged of stagedFolders(to)) {
    const record = readMoveRecord(staged);
    const { setAside } = record ?? {};
    if (record === undefined || setAside === undefined) continue;
    if (existsSync(setAside)) {
      emptyInto(to, setAside);
      renameSync(setAside, to);
      keepNames(dirname(to));
    }
    const { setAside: _, ...rest } = record;
    writeMoveRecord(staged, rest);
  }
}

/** Takes a folder away that holds no saved work; what is newer in it than in the other folder goes there. */
function emptyInto(to: string, other: string): void {
  if (!existsSync(to)) return;
  const names = readdirSync(to);
  const unknown = names.find(isSavedWork);
  if (unknown !== undefined) throw new Error(`${unknown} appeared in ${to} during the move.`);
  for (const name of names) {
    const path = join(to, name);
    if (name === CHANNEL_MARKER) renameSync(path, join(other, name));
    else if (isWordState(name)) renameSync(path, freeName(other, name));
    else rmSync(path, { recursive: true, force: true });
  }
  rmSync(to, { recursive: true });
}

function freeName(folder: string, name: string): string {
  const path = join(folder, name);
  const isTaken = lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  return isTaken ? `${path}.carried-${randomBytes(4).toString('hex')}` : path;
}

/** Every step can be done again, since a start can be killed after each. */
async function finishMove({ from, to }: FolderMove, deps: MoveDeps): Promise<void> {
  const moved: Moved = { from: [...new Set([from, realFolder(from)])], to };
  const { inside, outside, symbolic } = await linksToOlder(moved);
  for (const link of inside) await unlessBarred(() => rewriteLink(link));
  for (const { path, target } of symbolic) await unlessBarred(() => leadTo(path, target));
  if (outside.length > 0) {
    const record = recordOf(to);
    const noted = outside.map(({ path, before }) => ({ path, before }));
    const earlier = record.outside.filter(({ path }) => !noted.some((one) => one.path === path));
    writeMoveRecord(to, { ...record, outside: [...earlier, ...noted] });
    for (const link of outside) await unlessBarred(() => rewriteLink(link));
  }
  rewriteRecordPaths(moved);
  await copyClaudeConversations(deps.claudeConfigDir, moved);
  retire(from, to);
  await removeStaged(to);
  writeMoveRecord(to, { ...recordOf(to), state: 'done' });
}

const BARRED: ReadonlySet<unknown> = new Set(['EACCES', 'EPERM', 'EROFS']);

/** A project that is read-only, or another account's, must not keep the person from all that was moved. */
async function unlessBarred(rewrite: () => void | Promise<void>): Promise<void> {
  try {
    await rewrite();
  } catch (error) {
    if (!BARRED.has(errorCode(error))) throw error;
    console.error('[move] a link still leads to the older folder:', error);
  }
}

/**
 * Closes the older folder to both editions, and notes where its work went, if it did. Nothing but the marker ever lies
 * there, and one that was cut short closes the folder as well.
 */
function retire(from: string, movedTo?: string): void {
  if (!existsSync(from)) return;
  if (isProfileRetired(from) && (movedTo === undefined || wasMovedTo(from, movedTo))) return;
  const words = `${JSON.stringify({ movedTo })}\n`;
  writeFileSync(join(from, RETIRED_PROFILE_MARKER), words, { mode: 0o600, flush: true });
  keepNames(from);
}

/** Whether an older folder's work was moved to this data folder; the person can also have left it where it is. */
export function wasMovedTo(from: string, to: string): boolean {
  try {
    return JSON.parse(readFileSync(join(from, RETIRED_PROFILE_MARKER), 'utf8')).movedTo === to;
  } catch {
    return false;
  }
}

function recordOf(folder: string): MoveRecord {
  return readMoveRecord(folder) ?? { state: 'verified', outside: [] };
}

/** What still can't go, such as while a copier that nobody stopped writes there, goes with the next move or reset. */
async function removeStaged(to: string): Promise<void> {
  for (const staged of stagedFolders(to)) {
    // Half of a copy must never pass for a checked one.
    rmSync(join(staged, MOVE_RECORD), { force: true });
    await removeAll(staged);
  }
}

function realFolder(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}
