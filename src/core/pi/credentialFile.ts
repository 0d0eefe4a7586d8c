import { readFileSync } from 'node:fs';
import type { Credential, CredentialInfo, CredentialStore } from '@earendil-works/pi-ai';
import { z } from 'zod';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { QueueOfOne } from '../common/queueOfOne.ts';
import { UnreadableRecordFileError } from '../common/recordFile.ts';

const apiKeySchema = z.looseObject({
  type: z.literal('api_key'),
  key: z.string().optional(),
  env: z.record(z.string(), z.string()).optional(),
});
const oauthSchema = z.looseObject({
  type: z.literal('oauth'),
  access: z.string(),
  refresh: z.string(),
  expires: z.number(),
});
/** An entry without a type is an account that was saved without a key. */
const fileSchema = z.record(z.string(), z.looseObject({ type: z.string().optional() }));

type CredentialFileContent = z.infer<typeof fileSchema>;

/** One queue for each file, whichever runtimes stand on it: a renewed token must not meet an older write. */
const queues = new Map<string, QueueOfOne>();

/**
 * An account's credentials in its own `auth.json`. A key is exactly the text that was saved: neither a command
 * to run nor the name of a variable. A file that can't be read fails its reader, and is never written over.
 */
export class CredentialFile implements CredentialStore {
  readonly #path: string;
  readonly #queue: QueueOfOne;

  constructor(path: string) {
    this.#path = path;
    this.#queue = queues.get(path) ?? new QueueOfOne();
    queues.set(path, this.#queue);
  }

  async read(providerId: string): Promise<Credential | undefined> {
    return this.#credential(this.#content()[providerId]);
  }

  async list(): Promise<readonly CredentialInfo[]> {
    return Object.entries(this.#content()).flatMap(([providerId, entry]) => {
      const type = credentialOf(entry)?.type;
      return type === undefined ? [] : [{ providerId, type }];
    });
  }

  modify(
    providerId: string,
    change: (current: Credential | undefined) => Promise<Credential | undefined>,
  ): Promise<Credential | undefined> {
    return this.#queue.run(async () => {
      const current = this.#credential(this.#content()[providerId]);
      const next = await change(current);
      if (next === undefined) return current;
      const content = this.#content();
      // The account was disconnected while its sign-in was renewed: nothing of it comes back.
      const isGone = current !== undefined && content[providerId] === undefined;
      if (!isGone) this.#write({ ...content, [providerId]: next });
      return next;
    });
  }

  delete(providerId: string): Promise<void> {
    return this.#queue.run(() => {
      const { [providerId]: _, ...others } = this.#content();
      this.#write(others);
    });
  }

  /** An entry in a form that this build doesn't know can't be read, which is no sign-out. */
  #credential(entry: CredentialFileContent[string] | undefined): Credential | undefined {
    const credential = credentialOf(entry);
    if (credential === undefined && entry?.type !== undefined) {
      throw new UnreadableRecordFileError(this.#path, undefined);
    }
    return credential;
  }

  #content(): CredentialFileContent {
    let text: string;
    try {
      text = readFileSync(this.#path, 'utf8');
    } catch (error) {
      if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return {};
      throw new UnreadableRecordFileError(this.#path, error);
    }
    try {
      return fileSchema.parse(JSON.parse(text));
    } catch {
      // The reason would quote what stands in the file.
      throw new UnreadableRecordFileError(this.#path, undefined);
    }
  }

  #write(content: Readonly<Record<string, unknown>>): void {
    writeOwnerOnlyFile(this.#path, `${JSON.stringify(content, null, 2)}\n`);
  }
}

function credentialOf(entry: CredentialFileContent[string] | undefined): Credential | undefined {
  const apiKey = apiKeySchema.safeParse(entry);
  if (apiKey.success) {
    const { type, key, env } = apiKey.data;
    return { type, ...(key === undefined ? {} : { key }), ...(env === undefined ? {} : { env }) };
  }
  const oauth = oauthSchema.safeParse(entry);
  return oauth.success ? oauth.data : undefined;
}
