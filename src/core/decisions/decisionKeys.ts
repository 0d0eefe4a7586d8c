import { existsSync, readFileSync } from 'node:fs';
import { z } from 'zod';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';

const keysSchema = z.record(z.string(), z.string());

/** The keys that the person gave for vendors' own decision models, in a file that only they can read. */
export class DecisionKeyStore {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  has(id: string): boolean {
    return this.read(id) !== undefined;
  }

  read(id: string): string | undefined {
    return this.#keys()[id];
  }

  set(id: string, key: string): void {
    this.#write({ ...this.#keys(), [id]: key });
  }

  remove(id: string): void {
    const { [id]: removed, ...rest } = this.#keys();
    if (removed !== undefined) this.#write(rest);
  }

  /** A file that can't be read holds no key: the person is asked for it again. */
  #keys(): Readonly<Record<string, string>> {
    if (!existsSync(this.#path)) return {};
    try {
      return keysSchema.parse(JSON.parse(readFileSync(this.#path, 'utf8')));
    } catch {
      return {};
    }
  }

  #write(keys: Readonly<Record<string, string>>): void {
    writeOwnerOnlyFile(this.#path, JSON.stringify(keys));
  }
}
