import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { type SecretRule, secretRuleSchema } from '../../shared/records/secretsView.ts';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { QueueOfOne } from '../common/queueOfOne.ts';
import type { SecretCustody } from '../host.ts';
import type { RootKeys } from './sealing.ts';
import { readCustody } from './secretHome.ts';

const FILE = /^authority-(\d{1,15})\.json$/;

const approverSchema = z.object({
  device: z.string(),
  label: z.string(),
  /** Raised each time the device is enrolled anew. */
  generation: z.int().positive(),
  /** SubjectPublicKeyInfo in DER form, as base64. */
  publicKey: z.string(),
  paired: z.string().optional(),
});
export type Approver = Readonly<z.infer<typeof approverSchema>>;

const decidedSchema = z.object({
  revision: z.int().nonnegative(),
  rules: z.array(secretRuleSchema),
  approvers: z.array(approverSchema),
  /** The one saved value of each secret that counts, by its revision. Whatever else lies in the folder was put there. */
  values: z.record(z.string(), z.string()).optional(),
});
/** What the captain decided for good: rules, whose keys approve uses, and which values are saved. */
export type Decided = Readonly<z.infer<typeof decidedSchema>>;

const savedSchema = z.object({ decided: z.string(), mark: z.string() });
const headSchema = z.object({ revision: z.int().positive(), digest: z.string() });

const NOTHING_DECIDED: Decided = { revision: 0, rules: [], approvers: [] };

export type AuthoritySaved = 'saved' | 'changed' | 'locked' | 'unavailable';

/**
 * The saved decisions. The system's own store names the one file that counts, so that an older or altered one is refused.
 * A new file is there before the store names it, and the old one until after: a kill in between leaves one that holds.
 */
export class Authority {
  readonly #dir: string;
  readonly #keys: RootKeys;
  readonly #custody: SecretCustody;
  #decided: Decided;
  /** The decisions that the store may name or not, since its answer was lost. Until it tells, no file is written over. */
  #unsure: { readonly next: Decided; readonly head: Buffer } | undefined;

  private constructor(dir: string, keys: RootKeys, custody: SecretCustody, decided: Decided) {
    this.#dir = dir;
    this.#keys = keys;
    this.#custody = custody;
    this.#decided = decided;
  }

  static async open(
    dir: string,
    keys: RootKeys,
    custody: SecretCustody,
  ): Promise<Authority | 'locked' | 'unavailable' | 'tampered'> {
    const read = await readCustody(custody, 'authority-head');
    if (read.kind === 'locked' || read.kind === 'unavailable') return read.kind;
    const revisions = savedRevisions(dir);
    if (read.kind === 'absent') {
      // A first file that nothing names yet never took effect. A later one was named once, and somebody took that away.
      if (revisions.some((revision) => revision > 1)) return 'tampered';
      dropAllBut(dir, undefined);
      return new Authority(dir, keys, custody, NOTHING_DECIDED);
    }
    const decided = decidedBy(dir, keys, read.bytes);
    if (!decided) return 'tampered';
    dropAllBut(dir, decided.revision);
    return new Authority(dir, keys, custody, decided);
  }

  /** Begins anew where what was decided is gone, or was changed by somebody else. None of it holds any more. */
  static async beginAnew(
    dir: string,
    keys: RootKeys,
    custody: SecretCustody,
  ): Promise<Authority | 'locked' | 'unavailable'> {
    const read = await readCustody(custody, 'authority-head');
    if (read.kind === 'locked' || read.kind === 'unavailable') return read.kind;
    const named = read.kind === 'value' ? (headIn(read.bytes)?.revision ?? 0) : 0;
    const revision = Math.max(named, ...savedRevisions(dir));
    const authority = new Authority(dir, keys, custody, { ...NOTHING_DECIDED, revision });
    const saved = await authority.save(() => ({}));
    if (saved === 'saved') return authority;
    return saved === 'locked' ? 'locked' : 'unavailable';
  }

  get decided(): Decided {
    return this.#decided;
  }

  /** Whether the store may name decisions whose answer was lost. */
  get isUnsure(): boolean {
    return this.#unsure !== undefined;
  }

  readonly #saves = new QueueOfOne();

  /**
   * Saves what `change` makes of the decisions as they stand then; nothing where they aren't any more what the captain saw.
   * One at a time: two of the same revision would each write its file, and the store would name what is no longer there.
   */
  save(change: (decided: Decided) => Partial<Decided> | undefined): Promise<AuthoritySaved> {
    return this.#saves.run(() => this.#save(change));
  }

  async #save(change: (decided: Decided) => Partial<Decided> | undefined): Promise<AuthoritySaved> {
    if (this.#unsure && !(await this.#settle(this.#unsure))) return 'unavailable';
    const before = this.#decided;
    const changed = change(before);
    if (!changed) return 'changed';
    const next = decidedSchema.parse({ ...before, ...changed, revision: before.revision + 1 });
    const decided = JSON.stringify(next);
    const mark = this.#keys.mark('authority', decided);
    try {
      writeOwnerOnlyFile(fileOf(this.#dir, next.revision), JSON.stringify({ decided, mark }));
    } catch {
      return 'unavailable';
    }
    const head = Buffer.from(JSON.stringify({ revision: next.revision, digest: sha256(decided) }));
    const written = await this.#name(head);
    if (written === 'unknown') {
      this.#unsure = { next, head };
      return 'unavailable';
    }
    if (written !== 'stored') {
      rmSync(fileOf(this.#dir, next.revision), { force: true });
      return written;
    }
    this.#keep(next);
    return 'saved';
  }

  #keep(decided: Decided): void {
    this.#decided = decided;
    dropAllBut(this.#dir, decided.revision);
  }

  /** Reads what became of a write whose answer was lost. */
  async #settle({ next, head }: { readonly next: Decided; readonly head: Buffer }): Promise<boolean> {
    const read = await readCustody(this.#custody, 'authority-head');
    if (read.kind === 'locked' || read.kind === 'unavailable') return false;
    this.#keep(read.kind === 'value' && head.equals(read.bytes) ? next : this.#decided);
    this.#unsure = undefined;
    return true;
  }

  /** An answer that was lost is looked up, and nothing is written again. */
  async #name(head: Buffer): Promise<'stored' | 'locked' | 'unavailable' | 'unknown'> {
    try {
      return await this.#custody.write('authority-head', head);
    } catch {
      const read = await readCustody(this.#custody, 'authority-head');
      if (read.kind === 'locked' || read.kind === 'unavailable') return 'unknown';
      return read.kind === 'value' && head.equals(read.bytes) ? 'stored' : 'unavailable';
    }
  }
}

export function hasDecisions(dir: string): boolean {
  return savedRevisions(dir).length > 0;
}

function decidedBy(dir: string, keys: RootKeys, head: Uint8Array): Decided | undefined {
  const named = headIn(head);
  if (!named) return;
  const { revision, digest } = named;
  try {
    const { decided, mark } = savedSchema.parse(JSON.parse(readFileSync(fileOf(dir, revision), 'utf8')));
    if (sha256(decided) !== digest || !keys.isMarked('authority', decided, mark)) return;
    return decidedSchema.parse(JSON.parse(decided));
  } catch {
    return;
  }
}

function headIn(bytes: Uint8Array): z.infer<typeof headSchema> | undefined {
  try {
    return headSchema.parse(JSON.parse(Buffer.from(bytes).toString('utf8')));
  } catch {
    return;
  }
}

function savedRevisions(dir: string): readonly number[] {
  return existsSync(dir) ? readdirSync(dir).flatMap((name) => revisionIn(name) ?? []) : [];
}

function dropAllBut(dir: string, kept: number | undefined): void {
  for (const revision of savedRevisions(dir)) {
    if (revision !== kept) rmSync(fileOf(dir, revision), { force: true });
  }
}

function revisionIn(name: string): number | undefined {
  const [, digits] = FILE.exec(name) ?? [];
  return digits === undefined ? undefined : Number(digits);
}

function fileOf(dir: string, revision: number): string {
  return join(dir, `authority-${revision}.json`);
}

function sha256(words: string): string {
  return createHash('sha256').update(words).digest('hex');
}

/** What the rules say of one exact run with these secrets. The strictest one counts. */
export function ruleFor(
  rules: readonly SecretRule[],
  secrets: readonly string[],
  operation: string,
): SecretRule['effect'] {
  const effects = secrets.map((secret) => {
    const about = rules.filter(
      (rule) => rule.secret === secret && (rule.operation === undefined || rule.operation === operation),
    );
    const has = (effect: SecretRule['effect']) => about.some((rule) => rule.effect === effect);
    return has('never') ? 'never' : has('ask') || !has('allow') ? 'ask' : 'allow';
  });
  if (effects.includes('never')) return 'never';
  return effects.length > 0 && effects.every((effect) => effect === 'allow') ? 'allow' : 'ask';
}
