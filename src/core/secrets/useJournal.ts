import {
  closeSync,
  existsSync,
  fdatasyncSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { type SecretHistoryRow, secretHistoryRowSchema } from '../../shared/records/secretsView.ts';
import {
  type ApprovalMethod,
  type EndedUseReceipt,
  type UseReceipt,
  useStateSchema,
} from '../../shared/records/secretUse.ts';
import { makeOwnerOnlyFile, makeOwnerOnlyFolder, writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import type { RootKeys } from './sealing.ts';

const HISTORY = 'history.jsonl';

const recordSchema = z.discriminatedUnion('kind', [
  /** A use as it was asked, or a row that was over when it was written. */
  z.object({ kind: z.literal('row'), row: secretHistoryRowSchema, input: z.string().optional() }),
  z.object({
    kind: z.literal('began'),
    request: z.string(),
    approval: secretHistoryRowSchema.shape.approval.unwrap(),
  }),
  z.object({
    kind: z.literal('ended'),
    request: z.string(),
    state: useStateSchema,
    exitCode: z.int().optional(),
    /** The journal closed it by itself, at a start. */
    reconciled: z.boolean().optional(),
  }),
]);
type JournalRecord = z.infer<typeof recordSchema>;

/** A use that an earlier run knew, so that its asker hears the same end again and nothing runs twice. */
export interface RestoredUse {
  readonly intent: string;
  /** The digest of what was asked. */
  readonly input: string;
  readonly receipt: EndedUseReceipt;
}

const isLive = ({ state }: SecretHistoryRow) => state === 'waiting' || state === 'executing';

/** What received which secret, when, why, and how that was approved. Lines are added, and never changed. */
export class UseJournal {
  readonly #path: string;
  readonly #keys: RootKeys;
  readonly #rows = new Map<string, SecretHistoryRow>();
  readonly #inputs = new Map<string, string>();
  /** The last write may have been cut short in the middle of its line. */
  #isTorn: boolean;
  /** The uses that were closed or already over when this was opened. */
  readonly restored: readonly RestoredUse[];

  constructor(dir: string, keys: RootKeys) {
    this.#path = join(dir, HISTORY);
    this.#keys = keys;
    const text = existsSync(this.#path) ? readFileSync(this.#path, 'utf8') : '';
    this.#isTorn = text !== '' && !text.endsWith('\n');
    for (const line of text.split('\n')) this.#take(line);
    for (const row of [...this.#rows.values()].filter(isLive)) {
      // What ran may have happened. What waited did not.
      this.end({ request: row.request, state: row.state === 'executing' ? 'unknown' : 'invalidated' }, true);
    }
    this.restored = [...this.#rows.values()].flatMap(({ request, intent, state, exitCode }) => {
      const input = this.#inputs.get(request);
      if (input === undefined || state === 'waiting' || state === 'executing') return [];
      return [{ intent, input, receipt: { request, state, ...(exitCode !== undefined && { exitCode }) } }];
    });
  }

  /** Writes a whole history at once, for a home that nobody has opened yet. */
  static begin(dir: string, keys: RootKeys, rows: readonly SecretHistoryRow[]): void {
    const lines = rows.map((row) => {
      const words = JSON.stringify({ kind: 'row', row } satisfies JournalRecord);
      return `${keys.mark('history', words)} ${words}\n`;
    });
    writeOwnerOnlyFile(join(dir, HISTORY), lines.join(''));
  }

  /** Newest first. */
  history(): readonly SecretHistoryRow[] {
    return [...this.#rows.values()].reverse();
  }

  row(request: string): SecretHistoryRow | undefined {
    return this.#rows.get(request);
  }

  hasLive(): boolean {
    return this.#rows.values().some(isLive);
  }

  /** Writes down a use that was asked; `input` is the digest of all that was asked. */
  asked(row: SecretHistoryRow, input: string): void {
    this.#append({ kind: 'row', row, input });
  }

  /** Writes down what is over already, and that nobody asks for again. */
  note(row: SecretHistoryRow): void {
    this.#append({ kind: 'row', row });
  }

  /** Has to be on the disk before the use begins: a use that may have run never runs again. */
  began(request: string, approval: ApprovalMethod): void {
    this.#append({ kind: 'began', request, approval });
  }

  end({ request, state, exitCode }: UseReceipt, reconciled = false): void {
    this.#append({
      kind: 'ended',
      request,
      state,
      ...(exitCode !== undefined && { exitCode }),
      ...(reconciled && { reconciled }),
    });
  }

  /** Removes every history file, also of homes whose key is gone. Refused while a use could still change. */
  clear(): 'cleared' | 'busy' {
    if (this.hasLive()) return 'busy';
    rmSync(this.#path, { force: true });
    this.#rows.clear();
    this.#inputs.clear();
    this.#isTorn = false;
    return 'cleared';
  }

  #append(record: JournalRecord): void {
    const words = JSON.stringify(record);
    const line = `${this.#keys.mark('history', words)} ${words}\n`;
    makeOwnerOnlyFolder(join(this.#path, '..'));
    makeOwnerOnlyFile(this.#path);
    const file = openSync(this.#path, 'a');
    try {
      writeWhole(file, this.#isTorn ? `\n${line}` : line);
      this.#isTorn = false;
      fdatasyncSync(file);
    } catch (error) {
      this.#isTorn = true;
      throw error;
    } finally {
      closeSync(file);
    }
    this.#keep(record);
  }

  /** A line that this root didn't write is none of this home's. */
  #take(line: string): void {
    const at = line.indexOf(' ');
    const [mark, words] = [line.slice(0, at), line.slice(at + 1)];
    if (at < 0 || !this.#keys.isMarked('history', words, mark)) return;
    const { data } = recordSchema.safeParse(JSON.parse(words));
    if (data) this.#keep(data);
  }

  #keep(record: JournalRecord): void {
    if (record.kind === 'row') {
      this.#rows.set(record.row.request, record.row);
      if (record.input !== undefined) this.#inputs.set(record.row.request, record.input);
      return;
    }
    const row = this.#rows.get(record.request);
    if (!row) return;
    const { kind, request, ...said } = record;
    if (kind === 'began') this.#rows.set(request, { ...row, state: 'executing', ...said });
    else {
      const { state, exitCode } = record;
      this.#rows.set(request, { ...row, state, ...(exitCode !== undefined && { exitCode }) });
    }
  }
}

function writeWhole(file: number, text: string): void {
  const bytes = Buffer.from(text);
  for (let from = 0; from < bytes.length; ) from += writeSync(file, bytes, from);
}

export function hasHistory(dir: string): boolean {
  return existsSync(join(dir, HISTORY));
}

/** The size of the history alone, of every generation in the folder. */
export function historyBytes(dir: string): number {
  if (!existsSync(dir)) return 0;
  return readdirSync(dir, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile() && file.name === HISTORY)
    .reduce((sum, { parentPath, name }) => sum + statSync(join(parentPath, name)).size, 0);
}
