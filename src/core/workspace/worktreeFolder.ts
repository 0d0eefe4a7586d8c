import { readdir, readFile, realpath, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { wayInto } from '../common/pathWithin.ts';
import { unlessMissing } from '../common/unlessMissing.ts';

/** How a working copy hangs on its repository, as git notes it on both sides. */
export interface WorktreeLink {
  /** The repository's folder of what only this copy has: its head, its index, an unfinished rebase. */
  readonly ownDir: string;
  /** The folder that the repository shares with all of its copies. */
  readonly commonDir: string;
}

/** Nothing for a folder that is no linked working copy. It may well be one whose repository is gone. */
export async function worktreeLink(folder: string): Promise<WorktreeLink | undefined> {
  const file = join(folder, '.git');
  if (!(await unlessMissing(stat(file)))?.isFile()) return undefined;
  const [, path] = /^gitdir: (.+?)\n?$/s.exec(await readFile(file, 'utf8')) ?? [];
  if (path === undefined) return undefined;
  const ownDir = resolve(folder, path);
  const all = dirname(ownDir);
  return basename(all) === 'worktrees' ? { ownDir, commonDir: dirname(all) } : undefined;
}

/** Where the repository itself is checked out. */
export function projectFolder({ commonDir }: Pick<WorktreeLink, 'commonDir'>): string {
  return basename(commonDir) === '.git' ? dirname(commonDir) : commonDir;
}

/** Moves a working copy, which git goes on knowing. */
export async function moveWorktree(from: string, to: string): Promise<void> {
  const link = await worktreeLink(from);
  if (link !== undefined && (await exists(link.ownDir))) await writeLink(from, to, link);
  await rename(from, to);
}

/** Makes a folder the working copy that an empty one was. */
export async function passLink(empty: string, folder: string): Promise<WorktreeLink> {
  const link = await worktreeLink(empty);
  if (link === undefined) throw new Error(`${empty} is no working copy`);
  await writeLink(folder, folder, link);
  await rm(empty, { recursive: true });
  return link;
}

/** Lets a repository forget a working copy; the copy's files stay. */
export async function forgetWorktree({ ownDir }: WorktreeLink): Promise<void> {
  await rm(ownDir, { recursive: true, force: true });
}

/** Lets a repository forget every working copy that lay in a folder. */
export async function forgetWorktreesIn(commonDir: string, folder: string): Promise<void> {
  const all = join(commonDir, 'worktrees');
  for (const name of (await unlessMissing(readdir(all))) ?? []) {
    const ownDir = join(all, name);
    const place = await unlessMissing(readFile(join(ownDir, 'gitdir'), 'utf8'));
    if (place !== undefined && wayInto(folder, resolve(ownDir, place.trimEnd())) !== undefined) {
      await forgetWorktree({ ownDir, commonDir });
    }
  }
}

/** What a repository keeps for a working copy at this place, also when the folder or its `.git` file is gone. */
export async function registeredLink(commonDir: string, folder: string): Promise<WorktreeLink | undefined> {
  const above = (await unlessMissing(realpath(dirname(folder)))) ?? dirname(folder);
  const places = [folder, join(above, basename(folder))].map((place) => join(place, '.git'));
  const all = join(commonDir, 'worktrees');
  for (const name of (await unlessMissing(readdir(all))) ?? []) {
    const ownDir = join(all, name);
    const place = await unlessMissing(readFile(join(ownDir, 'gitdir'), 'utf8'));
    if (place !== undefined && places.includes(resolve(ownDir, place.trimEnd())))
      return { ownDir, commonDir };
  }
  return undefined;
}

/** Notes on both sides where a copy will lie. The path in the copy is a full one, which leads home from anywhere. */
export async function writeLink(folder: string, place: string, { ownDir }: WorktreeLink): Promise<void> {
  await writeFile(join(folder, '.git'), `gitdir: ${ownDir}\n`);
  await writeFile(join(ownDir, 'gitdir'), `${join(place, '.git')}\n`);
}

export async function exists(path: string): Promise<boolean> {
  return (await unlessMissing(stat(path))) !== undefined;
}
