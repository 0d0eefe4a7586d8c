import { statSync } from 'node:fs';
import { mkdir, opendir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { placeIn, readNamedFile } from '../common/namedFile.ts';

/** Where a working copy keeps its skills; the first folder that holds a name wins. */
const PROJECT_SKILL_ROOTS = ['.claude/skills', '.agents/skills'] as const;

/** More than skills that are read need. What is past it is left out. */
const MOST_ENTRIES = 2_000;
const LONGEST_FILE_BYTES = 4 * 1024 * 1024;
const DEEPEST = 12;

/**
 * Copies a working copy's skills into a folder of the app's, and answers their names there. Agents' runtimes read only
 * that: the project can be a stranger's, with links out to the person's keys, round in a circle, or to what never ends.
 */
export async function stageSkills(cwd: string, into: string): Promise<readonly string[]> {
  await rm(into, { recursive: true, force: true });
  const staging = new Staging(cwd);
  const staged = new Set<string>();
  for (const root of PROJECT_SKILL_ROOTS) {
    for (const name of await staging.namesIn(root)) {
      if (name.startsWith('.') || staged.has(name)) continue;
      await mkdir(into, { recursive: true, mode: 0o700 });
      if (await staging.copy(join(root, name), join(into, name))) staged.add(name);
    }
  }
  return [...staged];
}

class Staging {
  readonly #cwd: string;
  #entries = 0;

  constructor(cwd: string) {
    this.#cwd = cwd;
  }

  /** Answers whether it was copied. Only what can't be is left out of a folder. */
  async copy(from: string, to: string, above: readonly string[] = []): Promise<boolean> {
    try {
      const place = placeIn(this.#cwd, from);
      if (place === undefined) throw new Error('it leads out of the project');
      if (!statSync(place).isDirectory()) {
        const { data, mode, isWhole } = readNamedFile(place, { limitBytes: LONGEST_FILE_BYTES });
        if (!isWhole) throw new Error('it is too long');
        await writeFile(to, data, { mode: 0o600 | (mode & 0o100) });
        return true;
      }
      if (above.includes(place)) throw new Error('it leads round in a circle');
      if (above.length === DEEPEST) throw new Error('it lies too deep');
      await mkdir(to, { mode: 0o700 });
      for (const name of await this.namesIn(from)) {
        await this.copy(join(from, name), join(to, name), [...above, place]);
      }
      return true;
    } catch (error) {
      console.warn(`[skills] ${from} is left out: ${String(error)}`);
      return false;
    }
  }

  /** None where there is no such folder in the working copy. */
  async namesIn(folder: string): Promise<readonly string[]> {
    const names: string[] = [];
    try {
      const place = placeIn(this.#cwd, folder);
      if (place === undefined || !statSync(place).isDirectory()) return names;
      for await (const { name } of await opendir(place)) {
        if (this.#entries === MOST_ENTRIES) break;
        this.#entries += 1;
        names.push(name);
      }
    } catch {
      // Most projects have no skills.
    }
    return names.toSorted();
  }
}
