import { appendFile, rename, stat } from 'node:fs/promises';
import { errorCode } from '../../common/errorCode.ts';

/** A file that has grown to this makes room for a new one. */
export const PANEL_LOG_MAX_BYTES = 1024 * 1024;
/** Lines that come faster than the disk takes them are left out. */
const WAITING_MAX = 5_000;

/** Where the lines before the newest ones lie. */
export function panelLogAside(path: string): string {
  return `${path}.old`;
}

/** What panels and their processes say, each line with the panel's id, in a file that the captain and crewmates can read. */
export class PanelLog {
  readonly #path: string;
  readonly #now: () => number;
  #waiting: string[] = [];
  #writing: Promise<void> | undefined;

  constructor(path: string, now: () => number) {
    this.#path = path;
    this.#now = now;
  }

  /** Words of several lines never pass for those of another panel. */
  line(panel: string, words: string): void {
    if (this.#waiting.length >= WAITING_MAX) return;
    const at = new Date(this.#now()).toISOString();
    for (const line of words.split(/\r\n|[\r\n]/)) this.#waiting.push(`${at} personal ${panel}: ${line}\n`);
    this.#writing ??= this.#write();
  }

  /** Resolves once every line is in the file. */
  async written(): Promise<void> {
    await this.#writing;
  }

  async #write(): Promise<void> {
    while (this.#waiting.length > 0) {
      const text = this.#waiting.splice(0).join('');
      try {
        await this.#makeRoom();
        await appendFile(this.#path, text, { mode: 0o600 });
      } catch (error) {
        console.error('[panels] Lines of panels are missing in their log:', error);
      }
    }
    this.#writing = undefined;
  }

  async #makeRoom(): Promise<void> {
    const size = await stat(this.#path).then(
      (file) => file.size,
      (error: unknown) => {
        if (errorCode(error) === 'ENOENT') return 0;
        throw error;
      },
    );
    if (size >= PANEL_LOG_MAX_BYTES) await rename(this.#path, panelLogAside(this.#path));
  }
}
