import { randomUUID } from 'node:crypto';
import { appendFileSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** The client writes down what was said a moment after it has told that it is idle. */
const WRITE_DELAY_MS = 60;

interface Message {
  readonly role: 'user' | 'assistant';
  readonly content: readonly object[];
}

type Written =
  | {
      readonly type: 'user' | 'assistant';
      readonly message: Message;
      /** The client's own words for why there was no answer. No model reads them. */
      readonly isApiErrorMessage?: true;
    }
  /** What reached the client in the middle of a turn. */
  | {
      readonly type: 'attachment';
      readonly attachment: {
        readonly type: 'queued_command';
        readonly commandMode: 'prompt';
        readonly prompt: readonly object[];
      };
    };

export type Entry = Written & { readonly uuid: string; readonly parentUuid: string | null };

/** A conversation as the client keeps it: JSON lines, each naming the one before it. */
export class Transcript {
  readonly path: string;
  readonly #sessionId: string;
  readonly #kept: boolean;
  readonly entries: Entry[] = [];
  #unwritten = '';
  /** Nothing is written before the client ends. */
  writesAtEnd = false;

  constructor(configDir: string, cwd: string, sessionId: string, kept: boolean) {
    const folder = cwd.replace(/[^a-zA-Z0-9]/g, '-');
    this.path = join(configDir, 'projects', folder, `${sessionId}.jsonl`);
    this.#sessionId = sessionId;
    this.#kept = kept;
  }

  /** Takes up the conversation that lies there, whole or up to an entry; throws when there is none. */
  resume(upTo?: string): void {
    const lines = readFileSync(this.path, 'utf8').split('\n');
    const written: Entry[] = lines.flatMap((line) => (line === '' ? [] : [JSON.parse(line)]));
    const end = upTo ?? written.at(-1)?.uuid;
    for (let next = end ?? null; next !== null; ) {
      const entry = written.findLast(({ uuid }) => uuid === next);
      if (entry === undefined) throw new Error(`No message found with message.uuid of: ${next}`);
      this.entries.unshift(entry);
      next = entry.parentUuid;
    }
  }

  /** What a model reads of it. */
  get messages(): readonly Message[] {
    const messages: Message[] = [];
    for (const entry of this.entries) {
      const last = messages.at(-1);
      if (entry.type !== 'attachment') messages.push(...(entry.isApiErrorMessage ? [] : [entry.message]));
      else if (last)
        messages.splice(-1, 1, { ...last, content: [...last.content, ...entry.attachment.prompt] });
    }
    return messages;
  }

  addFailure(words: string): void {
    const content = [{ type: 'text', text: words }];
    this.#append({ type: 'assistant', message: { role: 'assistant', content }, isApiErrorMessage: true });
  }

  /** Answers the entry's id. */
  add(role: Message['role'], content: readonly object[], uuid: string = randomUUID()): string {
    this.#append({ type: role, message: { role, content } }, uuid);
    return uuid;
  }

  addSteer(prompt: readonly object[]): void {
    this.#append({
      type: 'attachment',
      attachment: { type: 'queued_command', commandMode: 'prompt', prompt },
    });
  }

  /** Writes what is left, as a client does that ends by itself. */
  readonly finish = (): void => {
    if (this.#unwritten === '') return;
    mkdirSync(dirname(this.path), { recursive: true });
    appendFileSync(this.path, this.#unwritten);
    this.#unwritten = '';
  };

  #append(written: Written, uuid: string = randomUUID()): void {
    const parentUuid = this.entries.at(-1)?.uuid ?? null;
    const entry = { uuid, parentUuid, ...written };
    this.entries.push(entry);
    if (!this.#kept) return;
    if (this.#unwritten === '' && !this.writesAtEnd) setTimeout(this.finish, WRITE_DELAY_MS);
    const line = { ...entry, sessionId: this.#sessionId, timestamp: new Date().toISOString() };
    this.#unwritten += `${JSON.stringify(line)}\n`;
  }
}
