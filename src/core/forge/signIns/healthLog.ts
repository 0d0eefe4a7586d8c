import { appendFileSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { makeOwnerOnlyFolder, writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';

export const HEALTH_LOG = 'health.log';
export const HEALTH_LOG_MAX_BYTES = 64 * 1024;

const LINE_END = 0x0a;

/** What became of the sign-ins, line by line. Grown too long, it keeps its newest lines. */
export class HealthLog {
  readonly #folder: string;
  readonly #now: () => number;

  constructor(folder: string, now: () => number) {
    this.#folder = folder;
    this.#now = now;
  }

  /** A log that can't be written holds nothing up. */
  add(words: string): void {
    const path = join(this.#folder, HEALTH_LOG);
    try {
      makeOwnerOnlyFolder(this.#folder);
      appendFileSync(path, `${new Date(this.#now()).toISOString()} ${words}\n`, { mode: 0o600 });
      if (statSync(path).size > HEALTH_LOG_MAX_BYTES)
        writeOwnerOnlyFile(path, newestLines(readFileSync(path)));
    } catch (error) {
      console.error('[forge] The log of sign-ins could not be written:', error);
    }
  }
}

function newestLines(log: Buffer): Buffer {
  const from = log.length - HEALTH_LOG_MAX_BYTES / 2;
  return log.subarray(log.indexOf(LINE_END, from - 1) + 1);
}
