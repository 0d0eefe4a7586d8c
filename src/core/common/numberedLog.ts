import { readFileSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { errorCode } from './errorCode.ts';
import { writeOwnerOnlyFile } from './ownerOnlyFile.ts';
import { QueueOfOne } from './queueOfOne.ts';

interface LoggedText {
  readonly seq: number;
  /** The value as JSON. */
  readonly text: string;
}

/**
 * Values in a file of their own, numbered from 1 without a gap. They are appended, and only the oldest ever go: whoever has them says up
 * to which number. The numbers go on where they stood after a restart.
 */
export class NumberedLog {
  readonly #path: string;
  /** The number of the last value that went. */
  #dropped = 0;
  #kept: string[] = [];
  /** How many of the values are on the disk. */
  #written = 0;
  #file: FileHandle | undefined;
  readonly #queue = new QueueOfOne();
  /** The file doesn't end with a whole line: what is added there would be spoilt. */
  #isTorn = false;
  #isNew = true;

  /** Throws when the file is there and can't be read: nobody may take its numbers for free ones. */
  constructor(path: string) {
    this.#path = path;
    const text = textOf(path);
    if (text === undefined) return;
    const [head = '', ...values] = text.split('\n');
    this.#isTorn = values.pop() !== '';
    const { after } = JSON.parse(head) as { readonly after: number };
    if (!Number.isSafeInteger(after)) throw new Error(`${path} doesn't say where its numbers begin.`);
    this.#isNew = false;
    this.#dropped = after;
    this.#kept = values;
    this.#written = values.length;
  }

  /** The last number that was given; 0 before the first. */
  get seq(): number {
    return this.#dropped + this.#kept.length;
  }

  /** The last number that is known to be on the disk. */
  get saved(): number {
    return this.#dropped + this.#written;
  }

  /** The last number that went. */
  get dropped(): number {
    return this.#dropped;
  }

  /** Numbers a value. It is written down with the next `save`. */
  append(value: unknown): number {
    this.#kept.push(JSON.stringify(value));
    return this.seq;
  }

  /** Settles once every value so far is on the disk, whole, also after the power goes. */
  async save(): Promise<void> {
    const upTo = this.seq;
    if (upTo > this.saved) await this.#queue.run(() => (upTo > this.saved ? this.#write() : undefined));
  }

  /** The saved values behind a number, at most so many characters of them but always one. */
  after(seq: number, mostCharacters: number, most: number): readonly LoggedText[] {
    const found: LoggedText[] = [];
    let characters = 0;
    for (let at = Math.max(seq, this.#dropped) + 1; at <= this.saved && found.length < most; at += 1) {
      const text = this.#kept[at - this.#dropped - 1] ?? '';
      characters += text.length;
      if (found.length > 0 && characters > mostCharacters) break;
      found.push({ seq: at, text });
    }
    return found;
  }

  /** Forgets the values up to a number. */
  async drop(upTo: number): Promise<void> {
    await this.#queue.run(async () => {
      const going = Math.min(upTo, this.saved) - this.#dropped;
      if (going <= 0) return;
      await this.#letGo();
      this.#dropped += going;
      this.#kept = this.#kept.slice(going);
      this.#rewrite();
    });
  }

  async close(): Promise<void> {
    await this.save();
    await this.#queue.run(() => this.#letGo());
  }

  async #letGo(): Promise<void> {
    const file = this.#file;
    this.#file = undefined;
    await file?.close();
  }

  #rewrite(): void {
    writeOwnerOnlyFile(this.#path, [JSON.stringify({ after: this.#dropped }), ...this.#kept, ''].join('\n'));
    this.#written = this.#kept.length;
    this.#isTorn = false;
    this.#isNew = false;
  }

  async #write(): Promise<void> {
    if (this.#isTorn || this.#isNew) {
      this.#rewrite();
      return;
    }
    const upTo = this.#kept.length;
    const text = this.#kept.slice(this.#written, upTo).join('\n');
    try {
      this.#file ??= await open(this.#path, 'a', 0o600);
      await this.#file.appendFile(`${text}\n`);
      await this.#file.datasync();
      this.#written = upTo;
    } catch (error) {
      this.#isTorn = true;
      await this.#letGo().catch(() => {});
      throw error;
    }
  }
}

function textOf(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
