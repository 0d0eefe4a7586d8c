import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import type { OfferedModel } from './accountReader.ts';

const keptSchema = z.object({
  at: z.number(),
  models: z.array(
    z.object({ provider: z.string(), id: z.string(), name: z.string(), readsPictures: z.boolean() }),
  ),
});

export interface KeptList {
  /** When it was read. */
  readonly at: number;
  readonly models: readonly OfferedModel[];
}

/**
 * A list of models for each account. It is kept in the account's folder as well, so that models can be told right after a
 * start, before anybody was asked for them. A lost, unreadable or unsaved file is only a list that is read again.
 */
export class KeptLists {
  readonly #fileName: string;
  readonly #folderOf: (accountId: string) => string | undefined;
  readonly #lists = new Map<string, KeptList | undefined>();

  /** Nothing is kept of an account that has no folder. */
  constructor(fileName: string, folderOf: (accountId: string) => string | undefined) {
    this.#fileName = fileName;
    this.#folderOf = folderOf;
  }

  get(accountId: string): KeptList | undefined {
    if (!this.#lists.has(accountId)) this.#lists.set(accountId, this.#read(accountId));
    return this.#lists.get(accountId);
  }

  take(accountId: string, list: KeptList): void {
    const folder = this.#folderOf(accountId);
    if (folder === undefined) return;
    this.#lists.set(accountId, list);
    try {
      writeOwnerOnlyFile(join(folder, this.#fileName), JSON.stringify(list));
    } catch (error) {
      console.error('[models] A list of models could not be saved:', error);
    }
  }

  #read(accountId: string): KeptList | undefined {
    const folder = this.#folderOf(accountId);
    if (folder === undefined) return undefined;
    try {
      return keptSchema.parse(JSON.parse(readFileSync(join(folder, this.#fileName), 'utf8')));
    } catch {
      return undefined;
    }
  }
}
