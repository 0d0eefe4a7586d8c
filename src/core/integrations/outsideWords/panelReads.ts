import { existsSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { RecordFile } from '../../common/recordFile.ts';
import type { PersonalStore } from '../../personal/personalStore.ts';
import { type KeptWords, READ_HOUR_MS } from '../../storage/outsideWordsStore.ts';

export interface PanelReadsHost {
  /** The folder of the integrations' own files. */
  readonly folder: string;
  readonly store: Pick<PersonalStore, 'forgetBefore'>;
  /** What panels printed, in files that are gone through line by line. */
  readonly logs: readonly string[];
  /** The kinds of words that may be kept for some days only. */
  readonly kinds: () => readonly KeptWords[];
  /** The keys of the panels that may read words behind a label. */
  readonly readersOf: (label: string) => readonly string[];
  readonly now: () => number;
}

/** What a panel wrote up to a moment is gone from its store, where there was any. */
export interface ForgottenValues {
  readonly panel: string;
  readonly writtenUntil: number;
  readonly isAny: boolean;
}

const DAY_MS = 24 * 60 * 60_000;
/** A line that a panel printed: when, and its id. */
const PRINTED = /^(\S+) personal (\S+): /;

/** By panel, as `source:id`, and by label: when it last read such words. */
const readsSchema = z.record(z.string(), z.record(z.string(), z.number()));
type Reads = Readonly<z.infer<typeof readsSchema>>;

/**
 * Which panels read words from outside that may be kept for some days only. The app can't tell which values of theirs hold
 * such words, so it goes by when each was written.
 */
export class PanelReads {
  readonly #host: PanelReadsHost;
  readonly #path: string;
  readonly #file: RecordFile<Reads>;
  /** The hour in which it was last looked what has aged. */
  #hour = 0;

  constructor(host: PanelReadsHost) {
    this.#host = host;
    this.#path = join(host.folder, 'panel-reads.json');
    this.#file = new RecordFile<Reads>(this.#path, readsSchema, {});
  }

  note(panel: string, label: string): void {
    const reads = this.#reads();
    this.#file.write({ ...reads, [panel]: { ...reads[panel], [label]: this.#host.now() } });
  }

  /** Of the words that a panel has read, those that may be kept for the fewest days. */
  readBy(panel: string): KeptWords | undefined {
    const { [panel]: labels = {} } = this.#reads();
    const [shortest] = this.#host
      .kinds()
      .filter(({ label }) => Object.hasOwn(labels, label))
      .toSorted((one, other) => one.keptDays - other.keptDays);
    return shortest && { label: shortest.label, keptDays: shortest.keptDays };
  }

  /** Deletes what panels wrote so long ago that words in it are due, and answers what to delete in copies too. */
  age(): readonly ForgottenValues[] {
    const { kinds, now } = this.#host;
    const hour = Math.floor(now() / READ_HOUR_MS);
    if (hour === this.#hour || !existsSync(this.#path)) return [];
    this.#hour = hour;
    const days = new Map(kinds().map(({ label, keptDays }) => [label, keptDays]));
    return Object.entries(this.#reads()).flatMap(([panel, labels]) => {
      const terms = Object.keys(labels).flatMap((label) => days.get(label) ?? []);
      return terms.length === 0 ? [] : this.#forget(panel, now() - Math.min(...terms) * DAY_MS);
    });
  }

  /** Empties the store of every panel that read such words. */
  deleteAll(): readonly ForgottenValues[] {
    const panels = Object.keys(this.#reads());
    const forgotten = panels.map((panel) => this.#forget(panel, Number.MAX_SAFE_INTEGER));
    if (panels.length > 0) this.#file.write({});
    return forgotten;
  }

  #forget(panel: string, writtenUntil: number): ForgottenValues {
    const id = storeOfPanel(panel);
    const isAny = this.#host.store.forgetBefore(id, writtenUntil);
    this.#forgetLines(id, writtenUntil);
    return { panel: id, writtenUntil, isAny };
  }

  #forgetLines(panel: string, before: number): void {
    for (const path of this.#host.logs.filter((log) => existsSync(log))) {
      const lines = readFileSync(path, 'utf8').split('\n');
      const left = lines.filter((line) => {
        const [, at = '', of] = PRINTED.exec(line) ?? [];
        return of !== panel || Date.parse(at) > before;
      });
      if (left.length < lines.length) writeOwnerOnlyFile(path, left.join('\n'));
    }
  }

  /** A file that can't be read is left aside, and whoever may have read such words counts as having read them now. */
  #reads(): Reads {
    if (this.#file.isReadable()) return this.#file.read();
    const { kinds, readersOf, now } = this.#host;
    renameSync(this.#path, `${this.#path}.unreadable-${now()}`);
    const reads: Record<string, Record<string, number>> = {};
    for (const { label } of kinds()) {
      for (const panel of readersOf(label)) reads[panel] = { ...reads[panel], [label]: now() };
    }
    this.#file.write(reads);
    return reads;
  }
}

/** A panel's values lie under its id alone. */
function storeOfPanel(panel: string): string {
  return panel.slice(panel.indexOf(':') + 1);
}
