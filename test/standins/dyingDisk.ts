import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import sqlite from 'node:sqlite';

/** Whoever works on after the program's end changes nothing any more. */
export class ProgramEnded extends Error {}

type Call = (...args: readonly never[]) => unknown;

const CHANGES = [
  ...['renameSync', 'writeFileSync', 'mkdirSync', 'linkSync', 'symlinkSync', 'unlinkSync', 'rmdirSync'],
] as const;
const LATER_CHANGES = ['rename', 'writeFile', 'mkdir', 'symlink', 'copyFile', 'cp', 'chmod'] as const;

/**
 * Ends a program after each change that it makes on the disk, in turn, as a kill would: nothing that it does afterwards
 * reaches the disk, not even what it does to clear up. The whole run stays in this process, which makes hundreds of kills
 * cheap.
 */
export class DyingDisk {
  #left = Number.POSITIVE_INFINITY;
  #changes = 0;
  readonly #restore: () => void;

  constructor() {
    const later = fs.promises as unknown as Record<string, Call>;
    const now = fs as unknown as Record<string, Call>;
    const kept = { now: { ...now }, later: { ...later }, Database: sqlite.DatabaseSync };
    const counted =
      (change: Call): Call =>
      (...args) =>
        this.#change(() => change(...args));
    for (const name of CHANGES) now[name] = counted(kept.now[name] as Call);
    for (const name of LATER_CHANGES) {
      later[name] = async (...args) => this.#change(() => (kept.later[name] as Call)(...args));
    }
    const removed = (path: string): void => {
      const entry = fs.lstatSync(path, { throwIfNoEntry: false });
      if (!entry) return;
      if (!entry.isDirectory()) return void now.unlinkSync?.(path as never);
      for (const name of fs.readdirSync(path)) removed(join(path, name));
      now.rmdirSync?.(path as never);
    };
    now.rmSync = ((path: string) => removed(path)) as Call;
    later.rm = (async (path: string) => removed(path)) as Call;
    const isOver = () => this.#left <= 0;
    sqlite.DatabaseSync = class extends kept.Database {
      constructor(...args: ConstructorParameters<typeof kept.Database>) {
        if (isOver()) throw new ProgramEnded();
        super(...args);
      }
    };
    syncBuiltinESMExports();
    this.#restore = () => {
      for (const name of [...CHANGES, 'rmSync']) now[name] = kept.now[name] as Call;
      for (const name of [...LATER_CHANGES, 'rm']) later[name] = kept.later[name] as Call;
      sqlite.DatabaseSync = kept.Database;
      syncBuiltinESMExports();
    };
  }

  /** Runs a program that ends after so many changes; answers whether it came to its own end before. */
  async run(changes: number, program: () => Promise<unknown>): Promise<boolean> {
    this.#left = changes;
    this.#changes = 0;
    try {
      await program();
    } catch (error) {
      if (this.#left > 0) throw error;
    }
    const isWhole = this.#left > 0;
    this.#left = Number.POSITIVE_INFINITY;
    return isWhole;
  }

  get changes(): number {
    return this.#changes;
  }

  [Symbol.dispose](): void {
    this.#restore();
  }

  #change(change: () => unknown): unknown {
    if (this.#left <= 0) throw new ProgramEnded();
    this.#left -= 1;
    this.#changes += 1;
    return change();
  }
}
