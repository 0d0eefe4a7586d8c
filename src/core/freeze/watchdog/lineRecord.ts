import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';

/** A file of JSON lines that holds the newest ones, up to a limit. */
export class LineRecord {
  readonly #path: string;
  readonly #limit: number;
  #lines: string[];

  constructor(path: string, limit: number) {
    this.#path = path;
    this.#limit = limit;
    const whole = (existsSync(path) ? readFileSync(path, 'utf8') : '').split('\n');
    const torn = whole.pop();
    this.#lines = whole.filter((line) => line !== '');
    // What a kill has torn must not take the next line with it.
    if (torn) this.#rewrite();
  }

  get lines(): readonly string[] {
    return this.#lines;
  }

  add(value: object): void {
    const line = JSON.stringify(value);
    this.#lines.push(line);
    if (this.#lines.length > this.#limit) this.#rewrite();
    else appendFileSync(this.#path, `${line}\n`, { mode: 0o600 });
  }

  /** Puts a value in the place of the lines that `isOld` names. */
  replace(isOld: (line: string) => boolean, value: object): void {
    this.#lines = [...this.#lines.filter((line) => !isOld(line)), JSON.stringify(value)];
    this.#rewrite();
  }

  #rewrite(): void {
    this.#lines = this.#lines.slice(-this.#limit);
    writeOwnerOnlyFile(this.#path, this.#lines.map((line) => `${line}\n`).join(''));
  }
}
