import { join } from 'node:path';
import { z } from 'zod';
import { RecordFile } from '../../common/recordFile.ts';

/** One note that a program of the captain's left. */
const noteSchema = z.object({
  /** Counts up, also over a removal. */
  number: z.int(),
  at: z.number(),
  text: z.string(),
  /** The program's own name for the note: the same one is kept once. */
  requestId: z.string().optional(),
  /** What the program calls itself. */
  source: z.string().optional(),
});
export type InboxNote = Readonly<z.infer<typeof noteSchema>>;
/** What a program hears of its note. */
export type InboxReceipt = Omit<InboxNote, 'text'>;

const inboxSchema = z.object({
  on: z.boolean(),
  last: z.int(),
  notes: z.array(noteSchema),
});

const KEPT_MS = 30 * 24 * 60 * 60_000;
const KEPT_NOTES = 200;

/** The switch of the inbox, and its notes, which are kept for a month while it is on. */
export class InboxNotes {
  readonly #file: RecordFile<z.infer<typeof inboxSchema>>;
  readonly #now: () => number;

  constructor(folder: string, now: () => number) {
    this.#file = new RecordFile(join(folder, 'inbox.json'), inboxSchema, { on: false, last: 0, notes: [] });
    this.#now = now;
  }

  get isOn(): boolean {
    return this.#file.read().on;
  }

  /** The number of the newest note. */
  get last(): number {
    return this.#file.read().last;
  }

  turnOn(): void {
    this.#file.write({ ...this.#file.readSaved(), on: true });
  }

  /** No word of a note stays. */
  turnOff(): void {
    this.#file.write({ ...this.#file.readSaved(), on: false, notes: [] });
  }

  note({ text, requestId, source }: Pick<InboxNote, 'text' | 'requestId' | 'source'>): InboxReceipt {
    const { last, notes, ...others } = this.#file.readSaved();
    const earlier = requestId === undefined ? undefined : notes.find((one) => one.requestId === requestId);
    if (earlier) return receiptOf(earlier);
    const at = this.#now();
    const note = {
      ...{ number: last + 1, at, text },
      ...(requestId !== undefined && { requestId }),
      ...(source !== undefined && { source }),
    };
    const kept = [...notes, note].filter((one) => at - one.at < KEPT_MS).slice(-KEPT_NOTES);
    this.#file.write({ ...others, last: note.number, notes: kept });
    return receiptOf(note);
  }

  after(number: number): readonly InboxNote[] {
    return this.#file.read().notes.filter((note) => note.number > number);
  }

  receipts(after: number): readonly InboxReceipt[] {
    return this.after(after).map(receiptOf);
  }
}

function receiptOf({ text: _, ...receipt }: InboxNote): InboxReceipt {
  return receipt;
}
