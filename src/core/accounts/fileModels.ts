import { statSync } from 'node:fs';
import { z } from 'zod';
import { providerOf } from '../../shared/providers.ts';
import { readNamedFile } from '../common/namedFile.ts';
import type { OfferedModel } from './accountReader.ts';
import { plainJson } from './customApi/readCustomApiFile.ts';

const FILE_MAX_BYTES = 4 * 1024 * 1024;

const modelSchema = z.object({
  id: z.string().min(1),
  name: z.string().min(1).optional().catch(undefined),
  input: z.array(z.string()).optional().catch(undefined),
});
const fileSchema = z.object({
  providers: z.record(
    z.string(),
    z.object({ models: z.array(z.unknown()).default([]) }).catch({ models: [] }),
  ),
});

/** What the app's models file offers beside the providers that have accounts, read again whenever it has changed. */
export class FileModels {
  readonly #path: string;
  #read: { readonly written: string; readonly models: readonly OfferedModel[] } = { written: '', models: [] };

  constructor(path: string) {
    this.#path = path;
  }

  list(): readonly OfferedModel[] {
    const file = statSync(this.#path, { throwIfNoEntry: false });
    const written = file ? `${file.mtimeMs}-${file.size}-${file.ino}` : '';
    if (written !== this.#read.written) this.#read = { written, models: file ? modelsIn(this.#path) : [] };
    return this.#read.models;
  }
}

/** A file that can't be read offers nothing; the runtime says what is wrong with it. */
function modelsIn(path: string): readonly OfferedModel[] {
  try {
    const text = readNamedFile(path, { limitBytes: FILE_MAX_BYTES }).data.toString();
    const { providers } = fileSchema.parse(JSON.parse(plainJson(text)));
    return Object.entries(providers).flatMap(([provider, { models }]) =>
      // What it says of a known provider changes that one's accounts alone.
      providerOf(provider) ? [] : models.flatMap((model) => offered(provider, model)),
    );
  } catch (error) {
    console.error('[accounts] The models file could not be read:', error);
    return [];
  }
}

function offered(provider: string, model: unknown): readonly OfferedModel[] {
  const { data } = modelSchema.safeParse(model);
  if (data === undefined) return [];
  const { id, name = id, input = [] } = data;
  return [{ provider, id, name, readsPictures: input.includes('image') }];
}
