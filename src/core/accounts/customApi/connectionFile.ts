import { statSync } from 'node:fs';
import type { CustomFileConnection, CustomFileView } from '../../../shared/records/customApi.ts';
import { readNamedFile } from '../../common/namedFile.ts';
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

  /** Reads the file before it is chosen: what goes wrong over it must not happen again at each start. */
  choose(path: string | null): CustomFileView {
    if (path !== null) connectionsIn(path);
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
    const connections = connectionsIn(path);
    if (connections === undefined) return { path, isUnreadable: true, connections: [] };
    this.#options.apply(connections);
    return { path, isUnreadable: false, connections: [...connections] };
  }

  reapplyIfChanged(): void {
    const path = this.#options.chosen();
    if (path !== null && stateOf(path) !== this.#seen) this.reapply();
  }
}

/** Nothing where the file can't be read. */
function connectionsIn(path: string): readonly CustomFileConnection[] | undefined {
  try {
    const { data, isWhole } = readNamedFile(path, { limitBytes: LONGEST_FILE_BYTES });
    return isWhole ? readCustomApiFile(data.toString('utf8')).connections : undefined;
  } catch {
    return undefined;
  }
}

/** Tells two versions of a file apart. */
function stateOf(path: string): string {
  const file = statSync(path, { throwIfNoEntry: false });
  return file ? `${file.mtimeMs} ${file.size} ${file.ino}` : '';
}
