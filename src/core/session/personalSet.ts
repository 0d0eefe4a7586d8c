// Waits for computers that run work, which get the person's own resources.

import { createHash } from 'node:crypto';
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join, relative, sep } from 'node:path';
import { errorWords } from '../../shared/common/errorWords.ts';
import { ownFile } from './ownFile.ts';
import { personalResources } from './personalResources.ts';

/** Which set it is, and since when the home has had it. */
export interface PersonalVersion {
  readonly version: string;
  readonly since: number;
}

/** One file as the set holds it, at its path inside. */
export interface PersonalFile {
  readonly path: string;
  readonly data: Buffer;
  readonly exec: boolean;
}

export interface PersonalSet extends PersonalVersion {
  readonly files: readonly PersonalFile[];
}

interface Plugin {
  readonly name: string;
  readonly dir: string;
}

export interface PersonalSetOptions {
  readonly now: () => number;
  readonly home?: string;
  /** Those that the person turned on, read afresh at each call. */
  readonly plugins: () => readonly Plugin[];
  readonly enabled: () => boolean;
  readonly saved: {
    readonly get: () => PersonalVersion | null;
    readonly set: (version: PersonalVersion) => void;
  };
  readonly log?: (line: string) => void;
}

/** The most that one set holds. What the person wrote goes in first, then whole plugins as far as they fit. */
export const PERSONAL_SET_BUDGET_BYTES = 50_000_000;

/** What the home sends of the person's own agent resources to the computers that run its work. */
export class HomePersonalSet {
  readonly #options: PersonalSetOptions;

  constructor(options: PersonalSetOptions) {
    this.#options = options;
  }

  /** The set as it is now, with the time since which it has been this one; an empty one while the person allows none. */
  async read(): Promise<PersonalSet> {
    const { now, home = homedir(), plugins, enabled, saved, log = warn } = this.#options;
    const files = enabled() ? await filesOf(home, plugins(), log) : [];
    const version = personalFingerprint(files);
    const known = saved.get();
    if (known?.version === version) return { ...known, files };
    const next = { version, since: now() };
    saved.set(next);
    return { ...next, files };
  }
}

/** Names a set by its paths, their bytes and which of them can be run, in whatever order they are given. */
export function personalFingerprint(files: readonly PersonalFile[]): string {
  const whole = createHash('sha256');
  for (const { path, data, exec } of files.toSorted((one, other) => (one.path < other.path ? -1 : 1))) {
    const bytes = createHash('sha256').update(data).digest('hex');
    whole.update(`${JSON.stringify(path)} ${bytes} ${exec}\n`);
  }
  return whole.digest('hex');
}

async function filesOf(
  home: string,
  plugins: readonly Plugin[],
  log: (line: string) => void,
): Promise<readonly PersonalFile[]> {
  const { instructions, skills } = personalResources(home);
  const files: PersonalFile[] = [];
  for (const { path, text } of instructions) {
    const name = basename(path);
    if (files.some((file) => file.path === name)) continue;
    files.push({ path: name, data: Buffer.from(text), exec: false });
  }
  const trees = [
    ...skills.map(({ name, dir }) => ({ dir, into: `.claude/skills/${name}` })),
    ...plugins.map(({ dir }) => ({ dir, into: `.claude/plugins/${basename(dir)}` })),
  ];
  let left = PERSONAL_SET_BUDGET_BYTES - sizeOf(files);
  for (const { dir, into } of trees) {
    const tree = await stageTree(dir, into, left, log);
    left -= sizeOf(tree);
    files.push(...tree);
  }
  return files;
}

/** A folder's files, or none of them where they don't all fit: half a plugin works like none. */
async function stageTree(
  dir: string,
  into: string,
  budget: number,
  log: (line: string) => void,
): Promise<readonly PersonalFile[]> {
  try {
    const found = await readdir(dir, { recursive: true, withFileTypes: true });
    const files: PersonalFile[] = [];
    let left = budget;
    for (const entry of found) {
      const place = join(entry.parentPath, entry.name);
      const path = relative(dir, place);
      if (entry.isDirectory() || path.split(sep).includes('.git')) continue;
      const listed = await stat(place);
      if (listed.isDirectory()) continue;
      left -= listed.size;
      if (left < 0)
        throw new Error(`there is no room for it in the ${PERSONAL_SET_BUDGET_BYTES} bytes of a set`);
      const { data, mode } = await ownFile(dir, path, listed.size);
      files.push({ path: `${into}/${path.split(sep).join('/')}`, data, exec: (mode & 0o111) !== 0 });
    }
    return files;
  } catch (error) {
    log(`${dir} is left out: ${errorWords(error)}`);
    return [];
  }
}

function sizeOf(files: readonly PersonalFile[]): number {
  return files.reduce((sum, { data }) => sum + data.length, 0);
}

function warn(line: string): void {
  console.warn(`[personal] ${line}`);
}
