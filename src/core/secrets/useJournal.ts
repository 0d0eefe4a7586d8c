import {
  closeSync,
  existsSync,
  fdatasyncSync,
  openSync,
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
import { homeFolders } from './secretHome.ts';

const HISTORY = 'history.jsonl';
const ENDED = 'ended-uses.json';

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

export const endedUseSchema = z.object({
  intent: z.string(),
  /** The digest of what was asked. */
  input: z.string(),
  receipt: z.object({
    request: z.string(),
    state: useStateSchema.exclude(['waiting', 'executing']),
    exitCode: z.int().optional(),
  }),
});
/** A use that an earlier run knew, so that its asker hears the same end again and nothing runs twice. */
export interface RestoredUse {
  readonly intent: string;
  readonly input: string;
  readonly receipt: EndedUseReceipt;
}

const savedEndsSchema = z.object({ ended: z.string(), mark: z.string() });

const isLive = ({ state }: SecretHistoryRow) => state === 'waiting' || state === 'executing';

/** What received which secret, when, why, and how that was approved. Lines are added, and never changed. */
export class UseJournal {
  readonly #dir: string;
  readonly #path: string;
  readonly #keys: RootKeys;
  readonly #rows = new Map<string, SecretHistoryRow>();
  readonly #inputs = new Map<string, string>();
  readonly #live = new Set<string>();
  /** The newest use of each row that a list shows, oldest first, with how many uses it stands for. */
  readonly #listed = new Map<string, { readonly request: string; readonly times: number }>();
  /** The last write may have been cut short in the middle of its line. */
  #isTorn: boolean;
  /** The uses whose history is gone. Their names and ends stay, or the same one could run again. */
  #ended: readonly RestoredUse[];
  /** The uses that were closed or already over when this was opened. */
  readonly restored: readonly RestoredUse[];

  constructor(dir: string, keys: RootKeys) {
    this.#dir = dir;
    this.#path = join(dir, HISTORY);
    this.#keys = keys;
    const text = existsSync(this.#path) ? readFileSync(this.#path, 'utf8') : '';
    this.#isTorn = text !== '' && !text.endsWith('\n');
    for (const line of text.split('\n')) this.#take(line);
    for (const row of this.live().toReversed()) {
      // What ran may have happened. What waited did not.
      this.end({ request: row.request, state: row.state === 'executing' ? 'unknown' : 'invalidated' }, true);
    }
    this.#ended = readEnded(dir, keys);
    this.restored = this.ended();
  }

  /** Every use that is over, by the name that its asker gave it. */
  ended(): readonly RestoredUse[] {
    const told = [...this.#rows.values()].flatMap(({ request, intent, state, exitCode }) => {
      const input = this.#inputs.get(request);
      if (input === undefined || state === 'waiting' || state === 'executing') return [];
      return { intent, input, receipt: { request, state, ...(exitCode !== undefined && { exitCode }) } };
    });
    return [...this.#ended, ...told];
  }

  /** Writes a whole history at once, for a home that nobody has opened yet. */
  static begin(
    dir: string,
    keys: RootKeys,
    rows: readonly SecretHistoryRow[],
    ended: readonly RestoredUse[],
  ): void {
    writeEnded(dir, keys, ended);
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
    return this.#live.size > 0;
  }

  /** The uses that wait or run, newest first. */
  live(): readonly SecretHistoryRow[] {
    return [...this.#live].flatMap((request) => this.#rows.get(request) ?? []).reverse();
  }

  /** The newest rows, with the app's own uses of one key as one: it spends a sign-in all day long. */
  newest(count: number): readonly SecretHistoryRow[] {
    if (this.#shown?.count !== count) this.#shown = { count, rows: this.#newest(count) };
    return this.#shown.rows;
  }

  /** The last answer of `newest`, while no use has come or changed. */
  #shown: { readonly count: number; readonly rows: readonly SecretHistoryRow[] } | undefined;

  #newest(count: number): readonly SecretHistoryRow[] {
    const older = Math.max(0, this.#listed.size - count);
    const listed = [...this.#listed.values().drop(older)].reverse();
    return listed.flatMap(({ request, times }) => {
      const row = this.#rows.get(request);
      return row ? { ...row, ...(row.approval === 'sign-in' && { times }) } : [];
    });
  }

  /** Writes down a use that was asked; `input` is the digest of all that was asked. */
  asked(row: SecretHistoryRow, input: string): void {
    this.#append({ kind: 'row', row, input });
  }

  /** Writes down what is over already, and that nobody asks for again. So nothing waits for the disk. */
  note(row: SecretHistoryRow): void {
    this.#append({ kind: 'row', row }, false);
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

  /** Removes every history file of the folder, also of homes whose key is gone. Refused while a use could still change. */
  clear(folder: string): 'cleared' | 'busy' {
    if (this.hasLive()) return 'busy';
    const ended = this.ended();
    writeEnded(this.#dir, this.#keys, ended);
    this.#ended = ended;
    for (const path of historyFiles(folder)) rmSync(path, { force: true });
    this.#shown = undefined;
    for (const kept of [this.#rows, this.#inputs, this.#listed]) kept.clear();
    this.#isTorn = false;
    return 'cleared';
  }

  #append(record: JournalRecord, isAwaited = true): void {
    const words = JSON.stringify(record);
    const line = `${this.#keys.mark('history', words)} ${words}\n`;
    makeOwnerOnlyFolder(this.#dir);
    makeOwnerOnlyFile(this.#path);
    const file = openSync(this.#path, 'a');
    try {
      writeWhole(file, this.#isTorn ? `\n${line}` : line);
      this.#isTorn = false;
      if (isAwaited) fdatasyncSync(file);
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
    this.#shown = undefined;
    if (record.kind === 'row') {
      const { request, approval, program, secrets } = record.row;
      const listedAs = approval === 'sign-in' ? JSON.stringify([program, secrets]) : request;
      const times = (this.#listed.get(listedAs)?.times ?? 0) + 1;
      // The newest goes to the end.
      this.#listed.delete(listedAs);
      this.#listed.set(listedAs, { request, times });
      this.#put(record.row);
      if (record.input !== undefined) this.#inputs.set(request, record.input);
      return;
    }
    const row = this.#rows.get(record.request);
    if (!row) return;
    const { kind, request, ...said } = record;
    if (kind === 'began') this.#put({ ...row, state: 'executing', ...said });
    else {
      const { state, exitCode } = record;
      this.#put({ ...row, state, ...(exitCode !== undefined && { exitCode }) });
    }
  }

  #put(row: SecretHistoryRow): void {
    this.#rows.set(row.request, row);
    if (isLive(row)) this.#live.add(row.request);
    else this.#live.delete(row.request);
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
  return historyFiles(dir).reduce((sum, path) => sum + statSync(path).size, 0);
}

function historyFiles(dir: string): readonly string[] {
  return homeFolders(dir)
    .map((home) => join(home, HISTORY))
    .filter((path) => existsSync(path));
}

function writeEnded(dir: string, keys: RootKeys, uses: readonly RestoredUse[]): void {
  const ended = JSON.stringify(uses);
  writeOwnerOnlyFile(join(dir, ENDED), JSON.stringify({ ended, mark: keys.mark('ended', ended) }));
}

function readEnded(dir: string, keys: RootKeys): readonly RestoredUse[] {
  const path = join(dir, ENDED);
  if (!existsSync(path)) return [];
  try {
    const { ended, mark } = savedEndsSchema.parse(JSON.parse(readFileSync(path, 'utf8')));
    if (keys.isMarked('ended', ended, mark)) return z.array(endedUseSchema).parse(JSON.parse(ended));
  } catch {
    // Told below.
  }
  console.error(`[secrets] ${ENDED} can't be read, so uses of before may be asked for again.`);
  return [];
}
