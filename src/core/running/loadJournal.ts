import { appendFileSync, readFileSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import type { LoadDemand } from '../../shared/records/load.ts';
import { makeOwnerOnlyFile, makeOwnerOnlyFolder, writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';

export const JOURNAL_MAX_BYTES = 256 * 1024;

export interface LoadDecision {
  readonly event: 'wait' | 'blocked' | 'admitted' | 'refused' | 'ended';
  readonly taskId: string;
  /** What the decision rested on; null while nobody knew what was free. */
  readonly capacity?: LoadDemand | null;
}

/** What the heavy-run line decided, one line each; the oldest go first. */
export class LoadJournal {
  readonly #path: string;
  readonly #now: () => number;

  constructor(path: string, now: () => number) {
    this.#path = path;
    this.#now = now;
  }

  add(decision: LoadDecision): void {
    const line = `${JSON.stringify({ at: new Date(this.#now()).toISOString(), ...decision })}\n`;
    try {
      makeOwnerOnlyFolder(dirname(this.#path));
      makeOwnerOnlyFile(this.#path);
      if (statSync(this.#path).size + line.length <= JOURNAL_MAX_BYTES) appendFileSync(this.#path, line);
      else writeOwnerOnlyFile(this.#path, newestOf(readFileSync(this.#path, 'utf8') + line));
    } catch (error) {
      // A run doesn't wait for a full disk.
      console.error('[load] A decision of the heavy-run line could not be written down:', error);
    }
  }
}

/** Half of what may be kept, so that not every line writes the file anew. */
function newestOf(text: string): string {
  const cut = text.length - JOURNAL_MAX_BYTES / 2;
  return text.slice(text.indexOf('\n', Math.max(0, cut)) + 1);
}
