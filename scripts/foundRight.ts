// What the last checks found right needn't be looked at again while it stays as it was. Each tool remembers the files of
// the clone as they were then.

import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';

/** How each file of the clone is by now: whatever writes to one changes this. */
export type FileStates = ReadonlyMap<string, string>;

const NOT_CHECKED = new Set(['.git', 'node_modules', 'out']);
/** The tools themselves, and the types that packages bring. */
export const INSTALLED = 'node_modules/.package-lock.json';

export function fileStates(root: string): FileStates {
  const files = readdirSync(root, { withFileTypes: true }).flatMap((entry) => {
    if (NOT_CHECKED.has(entry.name)) return [];
    if (!entry.isDirectory()) return [entry.name];
    return readdirSync(join(root, entry.name), { recursive: true, withFileTypes: true })
      .filter((inside) => !inside.isDirectory())
      .map(({ parentPath, name }) => relative(root, join(parentPath, name)));
  });
  return new Map(
    [INSTALLED, ...files].flatMap((file) => {
      const state = statSync(join(root, file), { throwIfNoEntry: false });
      return state ? [[file, `${state.size} ${state.ctimeMs} ${state.ino}`] as const] : [];
    }),
  );
}

/** What one tool found right, kept in a file of its own. */
export class FoundRight {
  readonly #path: string;
  readonly #now: FileStates;
  readonly #then: ReadonlyMap<string, unknown>;

  constructor(path: string, now: FileStates) {
    this.#path = path;
    this.#now = now;
    this.#then = new Map(Object.entries(readRecord(path)));
  }

  /** The files that are new, gone or written to since then. */
  changed(): readonly string[] {
    const files = new Set([...this.#now.keys(), ...this.#then.keys()]);
    return [...files].filter((file) => this.#now.get(file) !== this.#then.get(file));
  }

  isNew(file: string): boolean {
    return !this.#then.has(file);
  }

  /** All was right as it stood when the states were read: what was written to meanwhile differs from them. */
  keep(): void {
    mkdirSync(dirname(this.#path), { recursive: true });
    writeFileSync(this.#path, JSON.stringify(Object.fromEntries(this.#now)));
  }
}

function readRecord(path: string): object {
  try {
    const record: unknown = JSON.parse(readFileSync(path, 'utf8'));
    return typeof record === 'object' && record !== null ? record : {};
  } catch {
    return {};
  }
}
