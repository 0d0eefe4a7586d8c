import { createHash, type Hash } from 'node:crypto';

/**
 * The fingerprint of a call or of its result: the same for equal values whatever the order of their keys, and
 * another one for every difference in type, order or content. `onBytes` hears how many bytes were hashed.
 */
export function completionDigest(value: unknown, onBytes?: (bytes: number) => void): string {
  const hash = createHash('sha256');
  const bytes = digestValue(hash, value);
  onBytes?.(bytes);
  return hash.digest('hex');
}

/** Every part is written with its kind and, where it has a length, with that, so no two values run together. */
function digestValue(hash: Hash, value: unknown): number {
  if (typeof value === 'string') return digestText(hash, value);
  if (Array.isArray(value)) {
    let bytes = write(hash, `a${value.length}:`);
    for (const item of value) bytes += digestValue(hash, item);
    return bytes;
  }
  if (typeof value === 'object' && value !== null) {
    const entries = Object.entries(value).sort(([left], [right]) => (left < right ? -1 : 1));
    let bytes = write(hash, `o${entries.length}:`);
    for (const [key, item] of entries) bytes += digestText(hash, key) + digestValue(hash, item);
    return bytes;
  }
  return write(hash, `${typeof value}=${String(value)};`);
}

function digestText(hash: Hash, text: string): number {
  return write(hash, `s${text.length}:`) + write(hash, text);
}

function write(hash: Hash, text: string): number {
  hash.update(text);
  return Buffer.byteLength(text);
}
