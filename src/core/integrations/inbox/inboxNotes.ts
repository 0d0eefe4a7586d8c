import { join } from 'node:path';
import { z } from 'zod';
import { newestWithin } from '../../common/newestWithin.ts';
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

type Inbox = Readonly<z.infer<typeof inboxSchema>>;

const KEPT_MS = 30 * 24 * 60 * 60_000;
const KEPT_NOTES = 200;
/** The newest notes of this length together are kept: each new one has all of them written anew. */
const KEPT_CHARS = 500_000;
const MISSING: Inbox = { on: false, last: 0, notes: [] };

/** The switch of the inbox, and its notes, which are kept for a month while it is on. */
export class InboxNotes {
  readonly #file: RecordFile<Inbox>;
  readonly #now: () => number;
  /** What the file holds, once it was read: every call of an integration asks for the switch. */
  #saved: Inbox | undefined;

  constructor(folder: string, now: () => number) {
    this.#file = new RecordFile<Inbox>(join(folder, 'inbox.json'), inboxSchema, MISSING);
    this.#now = now;
  }

  get isOn(): boolean {
    return this.#read().on;
  }

  /** The number of the newest note. */
  get last(): number {
    return this.#read().last;
  }

  turnOn(): void {
    this.#write({ ...this.#readSaved(), on: true });
  }

  /** No word of a note stays. */
  turnOff(): void {
    this.#write({ ...this.#readSaved(), on: false, notes: [] });
  }

  /** Has the notes go whose month is over. */
  dropOld(): void {
    const { notes, ...others } = this.#read();
    const kept = this.#keptOf(notes);
    if (kept.length < notes.length) this.#write({ ...others, notes: kept });
  }

  note({ text, requestId, source }: Pick<InboxNote, 'text' | 'requestId' | 'source'>): InboxReceipt {
    const { last, notes, ...others } = this.#readSaved();
    const earlier = requestId === undefined ? undefined : notes.find((one) => one.requestId === requestId);
    if (earlier) return receiptOf(earlier);
    const at = this.#now();
    const note = {
      ...{ number: last + 1, at, text },
      ...(requestId !== undefined && { requestId }),
      ...(source !== undefined && { source }),
    };
    this.#write({ ...others, last: note.number, notes: this.#keptOf([...notes, note]) });
    return receiptOf(note);
  }

  after(number: number): readonly InboxNote[] {
    return this.#read().notes.filter((note) => note.number > number);
  }

  receipts(after: number): readonly InboxReceipt[] {
    return this.after(after).map(receiptOf);
  }

  #keptOf(notes: readonly InboxNote[]): InboxNote[] {
    const now = this.#now();
    const newest = notes.slice(-KEPT_NOTES).filter(({ at }) => now - at < KEPT_MS);
    return newestWithin(newest, KEPT_CHARS, ({ text }) => text.length);
  }

  #read(): Inbox {
    try {
      return this.#readSaved();
    } catch {
      return MISSING;
    }
  }

  #readSaved(): Inbox {
    this.#saved ??= this.#file.readSaved();
    return this.#saved;
  }

  #write(inbox: Inbox): void {
    this.#file.write(inbox);
    this.#saved = inbox;
  }
}

function receiptOf({ text: _, ...receipt }: InboxNote): InboxReceipt {
  return receipt;
}
