import { createHash, type Hash } from 'node:crypto';
import type { RecordEntry } from '../../session/records/sessionRecordStore.ts';

/** Names everything that a model had seen before a prompt. */
export interface PrefixFingerprint {
  readonly messageCount: number;
  /** Of the entries written as one JSON array. */
  readonly sha256: string;
}

/** Where a chain that was digested ended, with the hash of everything up to there. */
interface Checkpoint {
  readonly length: number;
  readonly hash: Hash;
}

/** The recorded chain that a message with this parent was appended to, root first; a broken one from its break on. */
export function chainTo(
  byUuid: ReadonlyMap<string, RecordEntry>,
  parentId: string | null,
): readonly RecordEntry[] {
  const chain: RecordEntry[] = [];
  const walked = new Set<string>();
  for (let id = parentId; id !== null && !walked.has(id); ) {
    const entry = byUuid.get(id);
    if (entry === undefined) break;
    chain.push(entry);
    walked.add(id);
    id = typeof entry.parentUuid === 'string' ? entry.parentUuid : null;
  }
  return chain.reverse();
}

/** Fingerprints the growing chains of one conversation, writing out each entry once. */
export class PrefixDigest {
  readonly #digested: unknown[] = [];
  readonly #checkpoints: Checkpoint[] = [{ length: 0, hash: createHash('sha256').update('[') }];

  fingerprint(chain: readonly RecordEntry[]): PrefixFingerprint {
    const { length, hash } = this.#lastWithin(chain);
    for (const [index, entry] of chain.slice(length).entries()) {
      hash.update(`${length + index === 0 ? '' : ','}${JSON.stringify(entry)}`);
    }
    this.#digested.push(...chain.slice(length).map((entry) => entry.uuid));
    if (chain.length > length) this.#checkpoints.push({ length: chain.length, hash: hash.copy() });
    return { messageCount: chain.length, sha256: hash.update(']').digest('hex') };
  }

  /** The last checkpoint on the chain, to go on from; what was digested of another chain behind it is dropped. */
  #lastWithin(chain: readonly RecordEntry[]): Checkpoint {
    const parting = this.#digested.findIndex((uuid, index) => chain[index]?.uuid !== uuid);
    const shared = parting === -1 ? this.#digested.length : parting;
    const last = this.#checkpoints.findLastIndex(({ length }) => length <= shared);
    this.#checkpoints.length = last + 1;
    const { length, hash } = this.#checkpoints[last] ?? { length: 0, hash: createHash('sha256').update('[') };
    this.#digested.length = length;
    return { length, hash: hash.copy() };
  }
}
