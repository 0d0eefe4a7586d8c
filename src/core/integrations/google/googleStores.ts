import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { RecordFile } from '../../common/recordFile.ts';

const clientSchema = z.object({
  id: z.string(),
  /** Where its secret lies in Secrets. */
  secret: z.string(),
  /** Google takes it no longer. */
  refused: z.object({ error: z.string(), at: z.number() }).optional(),
});
/** The captain's own application at Google. */
export type KeptGoogleClient = z.infer<typeof clientSchema>;

const signInSchema = z.object({
  account: z.string(),
  scopes: z.array(z.string()),
  /** Of the last access key. */
  expiresAt: z.number(),
  health: z.enum(['ok', 'needs_reauth', 'unavailable']),
  signedInAt: z.number(),
  /** Where the lasting key lies in Secrets; absent while an earlier version's file still holds it. */
  key: z.string().optional(),
  /** The client that it was made with; absent for the one that earlier versions brought. */
  client: z.string().optional(),
  /** When Google ends the lasting key. */
  endsAt: z.number().optional(),
});
export type GoogleSignIn = z.infer<typeof signInSchema>;

const leavingSchema = z.array(z.object({ key: z.string(), why: z.enum(['removed', 'replaced']) }));
/** Lasting keys that the app is about to forget. Whatever ends it in between, the next launch goes on. */
export type LeavingGoogleKeys = z.infer<typeof leavingSchema>;

/** One record in a file of its own, which is there only while there is a record. */
class KeptRecord<T> {
  readonly #path: string;
  readonly #file: RecordFile<T | undefined>;

  constructor(path: string, schema: z.ZodType<T>) {
    this.#path = path;
    this.#file = new RecordFile<T | undefined>(path, schema, undefined);
  }

  /** Also when what it holds can't be read. */
  get isThere(): boolean {
    return existsSync(this.#path);
  }

  read(): T | undefined {
    return this.#file.read();
  }

  /** Throws when there is a record that can't be read. */
  readSaved(): T | undefined {
    return this.#file.readSaved();
  }

  write(record: T): void {
    this.#file.write(record);
  }

  remove(): void {
    rmSync(this.#path, { force: true });
  }
}

/** The files of the Google connection. No key stands in any of them. */
export class GoogleStores {
  readonly client: KeptRecord<KeptGoogleClient>;
  readonly signIn: KeptRecord<GoogleSignIn>;
  readonly leaving: KeptRecord<LeavingGoogleKeys>;

  constructor(folder: string) {
    this.client = new KeptRecord(join(folder, 'google-client.json'), clientSchema);
    this.signIn = new KeptRecord(join(folder, 'google.json'), signInSchema);
    this.leaving = new KeptRecord(join(folder, 'google-leaving.json'), leavingSchema);
  }
}
