import { readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { lstat, readdir, readFile, readlink, rename, rm, symlink } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { wayInto } from '../common/pathWithin.ts';
import { unlessMissing } from '../common/unlessMissing.ts';

/** "worktree" is the `.git` file of a working copy; "repository" the file by which its repository knows where that lies. */
export type GitLinkKind = 'worktree' | 'repository';

export interface GitLink {
  readonly path: string;
  /** The file's text when it names another place. */
  readonly naming: (path: string) => string;
}

/** Nothing for a text that is no such link. */
export function readGitLink(text: string, kind: GitLinkKind): GitLink | undefined {
  if (kind === 'worktree') {
    const [, path] = /^gitdir: ([^\r\n]+)\r?\n?$/.exec(text) ?? [];
    return path === undefined ? undefined : { path, naming: (place) => `gitdir: ${place}\n` };
  }
  const path = text.replace(/\r?\n$/, '');
  return path === '' || /[\r\n]/.test(path) ? undefined : { path, naming: (place) => `${place}\n` };
}

/** What a moved folder was called, by each of its names, and where it is now. */
export interface Moved {
  readonly from: readonly string[];
  readonly to: string;
}

/** The same place in the folder's new home; nothing for a place outside it. */
export function movedPlace(path: string, { from, to }: Moved): string | undefined {
  if (!isAbsolute(path)) return undefined;
  for (const folder of from) {
    if (path === folder) return to;
    const way = wayInto(folder, path);
    if (way !== undefined) return join(to, way);
  }
  return undefined;
}

export interface LinkFile {
  readonly path: string;
  readonly before: string;
  readonly after: string;
}

export interface FoundLinks {
  /** Git's links, in the folder and outside it, that still name the older folder. */
  readonly inside: readonly LinkFile[];
  readonly outside: readonly LinkFile[];
  /** Links of the file system in the folder that lead back into the older one. */
  readonly symbolic: readonly { readonly path: string; readonly target: string }[];
}

/** Finds every link that a moved folder's working copies and repositories hang on, from what lies in the folder itself. */
export async function linksToOlder(moved: Moved): Promise<FoundLinks> {
  const inside: LinkFile[] = [];
  const outside = new Map<string, LinkFile>();
  const symbolic: { path: string; target: string }[] = [];
  const { to } = moved;

  const note = (file: LinkFile) => {
    if (wayInto(to, file.path) === undefined) outside.set(file.path, file);
    else inside.push(file);
  };
  /** Answers the place that the link leads to, once it is rewritten. */
  const look = async (path: string, kind: GitLinkKind): Promise<string | undefined> => {
    const before = await unlessMissing(readFile(path, 'utf8'));
    const link = before === undefined ? undefined : readGitLink(before, kind);
    if (before === undefined || link === undefined) return undefined;
    const place = movedPlace(link.path, moved);
    if (place !== undefined) note({ path, before, after: link.naming(place) });
    return place ?? resolve(dirname(path), link.path);
  };
  /** What a repository within another one keeps of its files' place, from its own folder on. */
  const lookInSettings = async (ownDir: string) => {
    const path = join(ownDir, 'config');
    const before = await unlessMissing(readFile(path, 'utf8'));
    const [line, start = '', value = ''] = /^(\s*worktree = )([^"\n]+)$/m.exec(before ?? '') ?? [];
    const place = line === undefined ? undefined : movedPlace(resolve(ownDir, value), moved);
    if (before !== undefined && line !== undefined && place !== undefined) {
      note({ path, before, after: before.replace(line, () => `${start}${place}`) });
    }
  };

  const walk = async (folder: string): Promise<void> => {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.isSymbolicLink()) {
        const target = movedPlace(await readlink(path), moved);
        if (target !== undefined) symbolic.push({ path, target });
      } else if (entry.isDirectory()) {
        await walk(path);
      } else if (entry.name === '.git') {
        const ownDir = await look(path, 'worktree');
        // The repository may lie outside, and then notes there where this copy is.
        if (ownDir && wayInto(to, ownDir) === undefined) await look(join(ownDir, 'gitdir'), 'repository');
        if (ownDir) await lookInSettings(ownDir);
      } else if (entry.name === 'gitdir' && basename(dirname(folder)) === 'worktrees') {
        const copy = await look(path, 'repository');
        if (copy && wayInto(to, copy) === undefined && (await isFile(copy))) await look(copy, 'worktree');
      }
    }
  };
  await walk(to);
  return { inside, outside: [...outside.values()], symbolic };
}

/** Rewrites a link at once, unless somebody else has done so since it was found. */
export function rewriteLink({ path, before, after }: LinkFile): void {
  if (readFileSync(path, 'utf8') !== before) return;
  const beside = `${path}.moved`;
  writeFileSync(beside, after, { mode: statSync(path).mode, flush: true });
  renameSync(beside, path);
}

export async function leadTo(path: string, target: string): Promise<void> {
  const beside = `${path}.moved`;
  await rm(beside, { force: true });
  await symlink(target, beside);
  await rename(beside, path);
}

async function isFile(path: string): Promise<boolean> {
  return (await unlessMissing(lstat(path)))?.isFile() ?? false;
}
