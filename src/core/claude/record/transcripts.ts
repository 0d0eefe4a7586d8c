import { existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

/** Where the client keeps the conversations that it holds, by their id and working folder. */
export class ClaudeTranscriptLookup {
  readonly #projects: string;

  constructor(configDir: string) {
    this.#projects = join(configDir, 'projects');
  }

  /**
   * The file of a conversation that was held in this very working folder, or nothing. The client names the
   * folder after the path with every character but letters and digits turned into "-"; older ones turned fewer.
   */
  find(sessionId: string, cwd: string): string | undefined {
    if (!UUID.test(sessionId)) return undefined;
    const folders = [cwd, realPathOf(cwd)].flatMap((path) => [
      path.replaceAll('/', '-'),
      path.replace(/[^a-zA-Z0-9]/g, '-'),
    ]);
    return folders.map((folder) => join(this.#projects, folder, `${sessionId}.jsonl`)).find(existsSync);
  }
}

function realPathOf(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}
