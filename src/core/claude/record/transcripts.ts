import { existsSync, readdirSync, realpathSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { unlessMissing } from '../../common/unlessMissing.ts';

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

/** The client cuts a folder's name that is longer than this, and ends it with a digest of its own. */
export const LONGEST_WHOLE_NAME = 200;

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
    const names = [cwd, realPathOf(cwd)].flatMap((path) => [path.replaceAll('/', '-'), clientName(path)]);
    const fileIn = (folder: string) => join(this.#projects, folder, `${sessionId}.jsonl`);
    return [...names, ...this.#cutNames(names)].map(fileIn).find(existsSync);
  }

  /**
   * All that the client keeps of these conversations, in whatever folder they were held: their files, and the folders of
   * what belongs to them.
   */
  async keptOf(sessionIds: readonly string[]): Promise<readonly string[]> {
    const ids = new Set(sessionIds.filter((id) => UUID.test(id)));
    if (ids.size === 0) return [];
    const folders = (await Promise.all([this.#projects, backgroundOutputs()].map(foldersIn))).flat();
    const kept: string[] = [];
    for (const folder of folders) {
      const names = (await unlessMissing(readdir(folder))) ?? [];
      const own = names.filter((name) => ids.has(name.replace(/\.jsonl$/, '')));
      kept.push(...own.map((name) => join(folder, name)));
    }
    return kept;
  }

  #cutNames(names: readonly string[]): readonly string[] {
    const beginnings = names
      .filter((name) => name.length > LONGEST_WHOLE_NAME)
      .map((name) => `${name.slice(0, LONGEST_WHOLE_NAME)}-`);
    if (beginnings.length === 0 || !existsSync(this.#projects)) return [];
    return readdirSync(this.#projects).filter((folder) => beginnings.some((name) => folder.startsWith(name)));
  }
}

/** What the client calls the folder of a working folder's conversations. */
export function clientName(cwd: string): string {
  return cwd.replace(/[^a-zA-Z0-9]/g, '-');
}

/** What background commands print lies beside the system's temporary files, by project and conversation as well. */
function backgroundOutputs(): string {
  return join(process.env.CLAUDE_CODE_TMPDIR || '/tmp', `claude-${process.getuid?.() ?? 0}`);
}

async function foldersIn(folder: string): Promise<readonly string[]> {
  return ((await unlessMissing(readdir(folder))) ?? []).map((name) => join(folder, name));
}

function realPathOf(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}
