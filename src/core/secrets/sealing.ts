import {
  createCipheriv,
  createDecipheriv,
  createHmac,
  hkdfSync,
  randomBytes,
  timingSafeEqual,
} from 'node:crypto';
import { z } from 'zod';
import { canonicalJson } from '../../shared/common/canonicalJson.ts';

export const ROOT_BYTES = 32;
const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Bytes that only the key opens under which they were sealed, all as base64. */
export const sealedSchema = z.object({ nonce: z.string(), sealed: z.string(), tag: z.string() });
export type Sealed = z.infer<typeof sealedSchema>;

/** Every key that comes from the root. Each purpose has one of its own, so that none serves where another belongs. */
export class RootKeys {
  readonly #root: Uint8Array;
  #isCleared = false;
  /** Of what is marked, line after line. */
  readonly #markKeys = new Map<string, Buffer>();

  /** Keeps a copy: the caller clears its own. */
  constructor(root: Uint8Array) {
    if (root.length !== ROOT_BYTES) throw new Error('The root key of the secrets has another length.');
    this.#root = Uint8Array.from(root);
  }

  /** Binds the bytes to what is said about them: under any other words they don't open. */
  seal(purpose: string, about: unknown, bytes: Uint8Array): Sealed {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv(CIPHER, this.#keyFor(purpose), nonce, { authTagLength: TAG_BYTES });
    cipher.setAAD(Buffer.from(canonicalJson(about)));
    const sealed = Buffer.concat([cipher.update(bytes), cipher.final()]);
    return {
      nonce: nonce.toString('base64'),
      sealed: sealed.toString('base64'),
      tag: cipher.getAuthTag().toString('base64'),
    };
  }

  /** Throws where anything was changed. The caller fills what it gets with zeros after use. */
  open(purpose: string, about: unknown, { nonce, sealed, tag }: Sealed): Uint8Array {
    const decipher = createDecipheriv(CIPHER, this.#keyFor(purpose), Buffer.from(nonce, 'base64'), {
      authTagLength: TAG_BYTES,
    });
    decipher.setAAD(Buffer.from(canonicalJson(about)));
    decipher.setAuthTag(Buffer.from(tag, 'base64'));
    const opened = decipher.update(Buffer.from(sealed, 'base64'));
    try {
      decipher.final();
      return opened;
    } catch (error) {
      opened.fill(0);
      throw error;
    }
  }

  /** What only this root could have written about these words. */
  mark(purpose: string, words: string): string {
    const key = this.#markKeys.get(purpose) ?? this.#keyFor(purpose);
    this.#markKeys.set(purpose, key);
    return createHmac('sha256', key).update(words).digest('base64url');
  }

  isMarked(purpose: string, words: string, mark: string): boolean {
    const [own, theirs] = [Buffer.from(this.mark(purpose, words)), Buffer.from(mark)];
    return own.length === theirs.length && timingSafeEqual(own, theirs);
  }

  isRoot(root: Uint8Array): boolean {
    return root.length === ROOT_BYTES && timingSafeEqual(this.#root, root);
  }

  clear(): void {
    this.#isCleared = true;
    this.#root.fill(0);
    for (const key of this.#markKeys.values()) key.fill(0);
    this.#markKeys.clear();
  }

  #keyFor(purpose: string): Buffer {
    if (this.#isCleared) throw new Error('The secrets were closed.');
    return Buffer.from(hkdfSync('sha256', this.#root, '', `ambrovex-secrets/1 ${purpose}`, ROOT_BYTES));
  }
}
