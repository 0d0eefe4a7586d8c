import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { canonicalJson } from '../../shared/common/canonicalJson.ts';
import { type SecretEntry, secretEntrySchema } from '../../shared/records/secretsView.ts';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { type RootKeys, sealedSchema } from './sealing.ts';

/** The reference, and behind it which of its values this is. */
const FILE = /^([a-z0-9-]{1,64})(?:\.[0-9a-f-]{36})?\.json$/;
const ENTRY_MARK = 'entry';

const savedEntrySchema = z.object({
  entry: secretEntrySchema,
  /** What only the root can write about the entry, so that a list needn't open its value. */
  mark: z.string(),
  value: sealedSchema,
});
type SavedEntry = z.infer<typeof savedEntrySchema>;

/** What is said of a value as it is saved. */
export type EntryFacts = Pick<
  SecretEntry,
  'label' | 'environment' | 'discoverable' | 'keptFor' | 'broughtFrom'
>;

/** A value with what is known of it. Whoever asked for it fills it with zeros after use. */
export interface OpenedSecret {
  readonly entry: SecretEntry;
  readonly value: Uint8Array;
}

/**
 * The sealed values, one file each. Nothing is ever written in any other form. A new value lies beside the present one until
 * it is known to count, so that a kill in between leaves one of the two.
 */
export class SecretVault {
  readonly #folder: string;
  readonly #keys: RootKeys;
  readonly #entries: Map<string, SavedEntry>;

  /** `counts` names the revision of each value that was saved last. Without it the newest there is counts. */
  constructor(dir: string, keys: RootKeys, counts?: Readonly<Record<string, string>>) {
    this.#folder = vaultFolder(dir);
    this.#keys = keys;
    this.#entries = new Map();
    for (const name of fileNames(this.#folder)) {
      const saved = this.#read(name);
      if (!saved) continue;
      const { ref, revision, version } = saved.entry;
      if (counts && counts[ref] !== revision) {
        console.error(`[secrets] ${name} isn't what was saved last, so it isn't used.`);
      } else if (version >= (this.#entries.get(ref)?.entry.version ?? 0)) this.#entries.set(ref, saved);
    }
    for (const saved of this.#entries.values()) this.#dropOthers(saved);
  }

  /** The revision of each value that is used. */
  revisions(): Readonly<Record<string, string>> {
    return Object.fromEntries([...this.#entries].map(([ref, { entry }]) => [ref, entry.revision]));
  }

  /** Every entry, in the order of their labels. */
  entries(): readonly SecretEntry[] {
    return [...this.#entries.values()]
      .map(({ entry }) => entry)
      .toSorted((one, other) => one.label.localeCompare(other.label) || (one.ref < other.ref ? -1 : 1));
  }

  entry(ref: string): SecretEntry | undefined {
    return this.#entries.get(ref)?.entry;
  }

  /** Also those whose file can't be read: it is never written over. */
  references(): readonly string[] {
    return fileNames(this.#folder).map(referenceIn);
  }

  open(ref: string): OpenedSecret | undefined {
    const saved = this.#entries.get(ref);
    if (!saved) return;
    const { entry, value } = saved;
    return { entry, value: this.#keys.open(purposeOf(entry), entry, value) };
  }

  /** Seals a value as the next version of its reference. It takes the place of the present one with `keep`. */
  stage(ref: string, facts: EntryFacts, value: Uint8Array): SavedEntry {
    const before = this.#entries.get(ref)?.entry;
    if (!before && this.references().includes(ref)) {
      throw new Error(`The saved secret ${ref} can't be read, so it was left as it is.`);
    }
    const { label, environment, discoverable, keptFor, broughtFrom } = facts;
    const said = { label, environment, discoverable, keptFor, broughtFrom };
    return this.#write({ ...said, ref, version: (before?.version ?? 0) + 1, revision: randomUUID() }, value);
  }

  keep(saved: SavedEntry): SecretEntry {
    this.#entries.set(saved.entry.ref, saved);
    this.#dropOthers(saved);
    return saved.entry;
  }

  /** Says something more of an entry, whose value and version stay. */
  note(ref: string, facts: Partial<Pick<SecretEntry, 'copiedAt'>>): void {
    const opened = this.open(ref);
    if (!opened) return;
    try {
      this.keep(this.#write({ ...opened.entry, ...facts }, opened.value));
    } finally {
      opened.value.fill(0);
    }
  }

  /** Lists nothing any more: whoever still holds it has the secrets of before. */
  close(): void {
    this.#entries.clear();
  }

  forget(ref: string): void {
    for (const name of fileNames(this.#folder)) {
      if (referenceIn(name) === ref) rmSync(join(this.#folder, name), { force: true });
    }
    this.#entries.delete(ref);
  }

  /** Takes back a value that never counted. */
  discard({ entry }: SavedEntry): void {
    rmSync(join(this.#folder, fileOf(entry)), { force: true });
  }

  #dropOthers({ entry }: SavedEntry): void {
    const own = fileOf(entry);
    const names = fileNames(this.#folder).filter((name) => referenceIn(name) === entry.ref);
    // The one that an earlier version wrote has no revision in its name.
    if (!names.includes(own)) return;
    for (const name of names) if (name !== own) rmSync(join(this.#folder, name), { force: true });
  }

  #write(said: SecretEntry, value: Uint8Array): SavedEntry {
    // As it will be read: a field without a value would otherwise change what the seal is bound to.
    const entry = secretEntrySchema.parse(JSON.parse(JSON.stringify(said)));
    const saved = {
      entry,
      mark: this.#keys.mark(ENTRY_MARK, canonicalJson(entry)),
      value: this.#keys.seal(purposeOf(entry), entry, value),
    };
    writeOwnerOnlyFile(join(this.#folder, fileOf(entry)), JSON.stringify(saved));
    return saved;
  }

  /** What somebody changed, or put under another name, is refused, and left as it is. */
  #read(name: string): SavedEntry | undefined {
    try {
      const saved = savedEntrySchema.parse(JSON.parse(readFileSync(join(this.#folder, name), 'utf8')));
      const isWhole =
        (name === fileOf(saved.entry) || name === `${saved.entry.ref}.json`) &&
        this.#keys.isMarked(ENTRY_MARK, canonicalJson(saved.entry), saved.mark);
      if (isWhole) return saved;
    } catch {
      // Told below: nothing that stands in the file may get into a log.
    }
    console.error(`[secrets] ${name} can't be read, so it was left as it is.`);
    return;
  }
}

export function vaultFolder(dir: string): string {
  return join(dir, 'values');
}

export function hasValues(dir: string): boolean {
  return fileNames(vaultFolder(dir)).length > 0;
}

function fileNames(folder: string): readonly string[] {
  return existsSync(folder) ? readdirSync(folder).filter((name) => FILE.test(name)) : [];
}

function fileOf({ ref, revision }: SecretEntry): string {
  return `${ref}.${revision}.json`;
}

function referenceIn(name: string): string {
  return name.slice(0, name.indexOf('.'));
}

/** Each value has a key of its own. */
function purposeOf({ ref, revision }: SecretEntry): string {
  return `value ${ref} ${revision}`;
}
