import { createHash } from 'node:crypto';
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { SecretsAvailability } from '../../shared/records/secretsView.ts';
import { QueueOfOne } from '../common/queueOfOne.ts';
import type { CustodyRead, SecretCustody } from '../host.ts';
import { ROOT_BYTES } from './sealing.ts';

const HOME_FORMAT = 'ambrovex-secrets-home/1';

/** What the system's store holds once a recovery was restored: which generation is in use, and both of its records. */
const homeRecordSchema = z.object({
  format: z.literal(HOME_FORMAT),
  generation: z.string(),
  root: z.string(),
  head: z.string().optional(),
});
type HomeRecord = z.infer<typeof homeRecordSchema>;

const GENERATION = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/** The folder that holds one whole set of secrets, and the two records that go with it. */
export interface SecretHome {
  readonly dir: string;
  readonly custody: SecretCustody;
  /** Absent until a recovery was restored. */
  readonly generation?: string;
}

export function recoveredFolder(dir: string, generation: string): string {
  return join(dir, 'recovered', generation);
}

/** The folder of the first home, and of each that a recovery brought. Something else may stand in the place of those. */
export function homeFolders(dir: string): readonly string[] {
  const recovered = join(dir, 'recovered');
  const isFolder = statSync(recovered, { throwIfNoEntry: false })?.isDirectory() ?? false;
  return [dir, ...(isFolder ? readdirSync(recovered) : []).map((name) => join(recovered, name))];
}

/** The set of secrets that the system's store selects. It never falls back to another one, and writes nothing. */
export async function openSecretHome(
  dir: string,
  custody: SecretCustody,
): Promise<SecretHome | Extract<SecretsAvailability, 'locked' | 'unavailable' | 'lost' | 'tampered'>> {
  const root = await readCustody(custody, 'root');
  if (root.kind === 'locked' || root.kind === 'unavailable') return root.kind;
  if (root.kind === 'absent') return { dir, custody };
  if (root.bytes.length === ROOT_BYTES) {
    root.bytes.fill(0);
    return { dir, custody };
  }
  const record = homeRecordOf(root.bytes);
  root.bytes.fill(0);
  if (!record || !GENERATION.test(record.generation)) return 'lost';
  const folder = recoveredFolder(dir, record.generation);
  if (!existsSync(folder)) return 'tampered';
  return {
    dir: folder,
    custody: fieldsOf(custody, record.generation),
    generation: record.generation,
  };
}

/** A store that throws can't be trusted with an answer. */
export async function readCustody(
  custody: SecretCustody,
  slot: Parameters<SecretCustody['read']>[0],
): Promise<CustodyRead> {
  try {
    return await custody.read(slot);
  } catch {
    return { kind: 'unavailable' };
  }
}

/** Both slots of a recovered generation, which are fields of the one record in "root". */
function fieldsOf(custody: SecretCustody, generation: string): SecretCustody {
  const current = async () => {
    const read = await custody.read('root');
    if (read.kind !== 'value') return read;
    const record = homeRecordOf(read.bytes);
    read.bytes.fill(0);
    // Another generation was selected meanwhile: whoever holds this one has nothing any more.
    return record?.generation === generation ? { kind: 'record' as const, record } : ABSENT;
  };
  return {
    read: async (slot) => {
      const read = await current();
      if (read.kind !== 'record') return read;
      const field = slot === 'root' ? read.record.root : read.record.head;
      return field === undefined ? ABSENT : { kind: 'value', bytes: Buffer.from(field, 'base64') };
    },
    write: (slot, bytes) => {
      const field = Buffer.from(bytes).toString('base64');
      return writing(custody, async () => {
        const read = await current();
        if (read.kind !== 'record') return read.kind === 'locked' ? 'locked' : 'unavailable';
        const next = { ...read.record, ...(slot === 'root' ? { root: field } : { head: field }) };
        return custody.write('root', homeRecordBytes(next));
      });
    },
    ...(custody.unlock && { unlock: () => custody.unlock?.() ?? Promise.resolve(false) }),
  };
}

const ABSENT = { kind: 'absent' } as const;

const writers = new WeakMap<SecretCustody, QueueOfOne>();

/** One writer at a time looks at "root" and writes it: a decision must not put back the home that a recovery replaced. */
function writing<Result>(custody: SecretCustody, work: () => Promise<Result>): Promise<Result> {
  const queue = writers.get(custody) ?? new QueueOfOne();
  writers.set(custody, queue);
  return queue.run(work);
}

function homeRecordOf(bytes: Uint8Array): HomeRecord | undefined {
  try {
    return homeRecordSchema.parse(JSON.parse(Buffer.from(bytes).toString('utf8')));
  } catch {
    return;
  }
}

function homeRecordBytes(record: HomeRecord): Uint8Array {
  return Buffer.from(JSON.stringify(record));
}

/** What stood in "root" before a generation was staged. */
export type HomeWitness = { readonly kind: 'absent' } | { readonly kind: 'value'; readonly digest: string };

export function witnessOf(read: CustodyRead): HomeWitness | undefined {
  if (read.kind === 'absent') return { kind: 'absent' };
  if (read.kind === 'value') return { kind: 'value', digest: sha256(read.bytes) };
  return;
}

export type HomeCommit = 'committed' | 'changed' | 'invalid' | 'locked' | 'unavailable' | 'unknown';

export interface StagedHome {
  readonly generation: string;
  readonly root: Uint8Array;
  readonly head?: Uint8Array | undefined;
}

/**
 * Selects a staged generation by the one write that makes it the home. A lost answer is "unknown": the next opening reads
 * what became of it, and nobody writes it again. What is handed in may be cleared as soon as this was called.
 */
export async function commitSecretHome(
  custody: SecretCustody,
  witness: HomeWitness,
  stage: StagedHome,
): Promise<HomeCommit> {
  const record: HomeRecord = {
    format: HOME_FORMAT,
    generation: stage.generation,
    root: Buffer.from(stage.root).toString('base64'),
    ...(stage.head && { head: Buffer.from(stage.head).toString('base64') }),
  };
  const seen = { ...witness };
  if (!GENERATION.test(record.generation)) return 'invalid';
  return writing(custody, () => select(custody, seen, record));
}

async function select(custody: SecretCustody, seen: HomeWitness, record: HomeRecord): Promise<HomeCommit> {
  const now = await readCustody(custody, 'root');
  if (now.kind === 'locked' || now.kind === 'unavailable') return now.kind;
  try {
    if (now.kind === 'value' && rootIn(now.bytes) === record.root) return 'invalid';
    const found = witnessOf(now);
    const isSame =
      seen.kind === 'absent'
        ? found?.kind === 'absent'
        : found?.kind === 'value' && found.digest === seen.digest;
    if (!isSame) return 'changed';
  } finally {
    if (now.kind === 'value') now.bytes.fill(0);
  }
  try {
    const written = await custody.write('root', homeRecordBytes(record));
    return written === 'stored' ? 'committed' : written;
  } catch {
    return 'unknown';
  }
}

function rootIn(bytes: Uint8Array): string | undefined {
  return bytes.length === ROOT_BYTES ? Buffer.from(bytes).toString('base64') : homeRecordOf(bytes)?.root;
}

function sha256(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex');
}
