import { readFileSync } from 'node:fs';
import type { z } from 'zod';
import { writeOwnerOnlyFile } from './ownerOnlyFile.ts';

export class UnreadableRecordFileError extends Error {
  override readonly name = 'UnreadableRecordFileError';
  readonly path: string;

  constructor(path: string, cause: unknown) {
    super(`${path} can't be read, so it was left as it is.`, { cause });
    this.path = path;
  }
}

/**
 * One JSON record in an owner-only file of its own. A file that is missing reads as the default; so does one
 * that can't be read, and that one is never written over.
 */
export class RecordFile<T> {
  readonly #path: string;
  readonly #schema: z.ZodType<T>;
  readonly #missing: T;

  constructor(path: string, schema: z.ZodType<T>, missing: T) {
    this.#path = path;
    this.#schema = schema;
    this.#missing = missing;
  }

  read(): T {
    try {
      return this.#saved();
    } catch {
      return this.#missing;
    }
  }

  /** Whether the file is missing, or holds what can be read. */
  isReadable(): boolean {
    try {
      this.#saved();
      return true;
    } catch {
      return false;
    }
  }

  /** For a record that nobody may take for its default: throws `UnreadableRecordFileError` when it can't be read. */
  readSaved(): T {
    return this.#saved();
  }

  /** Throws `UnreadableRecordFileError`, and changes nothing, when what the file holds can't be read. */
  write(record: T): void {
    this.#saved();
    writeOwnerOnlyFile(this.#path, `${JSON.stringify(record, null, 2)}\n`);
  }

  #saved(): T {
    try {
      return this.#schema.parse(JSON.parse(readFileSync(this.#path, 'utf8')));
    } catch (error) {
      if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return this.#missing;
      throw new UnreadableRecordFileError(this.#path, error);
    }
  }
}
