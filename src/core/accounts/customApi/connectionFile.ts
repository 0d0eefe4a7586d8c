import { readFileSync, statSync } from 'node:fs';
import type { CustomFileConnection, CustomFileView } from '../../../shared/records/customApi.ts';
import { readCustomApiFile } from './readCustomApiFile.ts';

const LONGEST_FILE_BYTES = 4_194_304;

export interface ConnectionFileOptions {
  readonly chosen: () => string | null;
  readonly choose: (path: string | null) => void;
  /** Has the connections that were approved from the file follow it; nothing ends that. */
  readonly apply: (connections: readonly CustomFileConnection[] | null) => unknown;
}

/** The person's connection file, followed while it is chosen. One that can't be read changes nothing. */
export class ConnectionFile {
  readonly #options: ConnectionFileOptions;
  #seen = '';

  constructor(options: ConnectionFileOptions) {
    this.#options = options;
  }

  choose(path: string | null): CustomFileView {
    this.#options.choose(path);
    return this.reapply();
  }

  /** Reads the file anew, and has the connections follow it. */
  reapply(): CustomFileView {
    const path = this.#options.chosen();
    if (path === null) {
      this.#options.apply(null);
      return { path, isUnreadable: false, connections: [] };
    }
    this.#seen = stateOf(path);
    try {
      if (statSync(path).size > LONGEST_FILE_BYTES) throw new Error('The connection file is too long.');
      const { connections } = readCustomApiFile(readFileSync(path, 'utf8'));
      this.#options.apply(connections);
      return { path, isUnreadable: false, connections: [...connections] };
    } catch {
      return { path, isUnreadable: true, connections: [] };
    }
  }

  reapplyIfChanged(): void {
    const path = this.#options.chosen();
    if (path !== null && stateOf(path) !== this.#seen) this.reapply();
  }
}

/** Tells two versions of a file apart. */
function stateOf(path: string): string {
  const file = statSync(path, { throwIfNoEntry: false });
  return file ? `${file.mtimeMs} ${file.size} ${file.ino}` : '';
}
