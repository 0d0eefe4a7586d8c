import { randomUUID } from 'node:crypto';
import { appendFileSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

export interface Entry {
  readonly uuid: string;
  readonly parentUuid: string | null;
  readonly type: 'user' | 'assistant';
  readonly message: { readonly role: 'user' | 'assistant'; readonly content: unknown };
}

/** A conversation as the client keeps it: JSON lines, each naming the one before it. */
export class Transcript {
  readonly path: string;
  readonly #sessionId: string;
  readonly #kept: boolean;
  readonly entries: Entry[] = [];

  constructor(configDir: string, cwd: string, sessionId: string, kept: boolean) {
    const folder = cwd.replace(/[^a-zA-Z0-9]/g, '-');
    this.path = join(configDir, 'projects', folder, `${sessionId}.jsonl`);
    this.#sessionId = sessionId;
    this.#kept = kept;
  }

  /** Takes up the conversation that lies there; throws when there is none. */
  resume(): void {
    const lines = readFileSync(this.path, 'utf8').split('\n');
    for (const line of lines) if (line !== '') this.entries.push(JSON.parse(line));
  }

  add(role: 'user' | 'assistant', content: unknown, uuid: string = randomUUID()): void {
    const parentUuid = this.entries.at(-1)?.uuid ?? null;
    const entry: Entry = { uuid, parentUuid, type: role, message: { role, content } };
    this.entries.push(entry);
    if (!this.#kept) return;
    mkdirSync(dirname(this.path), { recursive: true });
    const line = { ...entry, sessionId: this.#sessionId, timestamp: new Date().toISOString() };
    appendFileSync(this.path, `${JSON.stringify(line)}\n`);
  }
}
