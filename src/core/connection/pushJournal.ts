import { randomUUID } from 'node:crypto';
import type { LinkCursor } from '../../shared/link/frames.ts';

export interface JournalBounds {
  readonly entries: number;
  readonly bytes: number;
}

/** Some minutes of a busy home. */
export const JOURNAL_BOUNDS: JournalBounds = { entries: 5_000, bytes: 16 * 1024 * 1024 };

export interface NumberedPush {
  readonly seq: number;
  readonly channel: string;
  /** The payload as JSON, made once for every device. */
  readonly payload: string;
}

/** Numbers each push once for all devices, and keeps the newest, so that one that was away gets exactly what it missed. */
export class PushJournal {
  readonly epoch = randomUUID();
  readonly #bounds: JournalBounds;
  #kept: NumberedPush[] = [];
  #from = 0;
  #bytes = 0;
  #seq = 0;

  constructor(bounds: JournalBounds = JOURNAL_BOUNDS) {
    this.#bounds = bounds;
  }

  get seq(): number {
    return this.#seq;
  }

  add(channel: string, payload: unknown): NumberedPush {
    this.#seq += 1;
    const push = { seq: this.#seq, channel, payload: JSON.stringify(payload) ?? 'null' };
    this.#kept.push(push);
    this.#bytes += push.payload.length;
    while (this.#kept.length - this.#from > this.#bounds.entries || this.#bytes > this.#bounds.bytes) {
      this.#bytes -= this.#kept[this.#from]?.payload.length ?? 0;
      this.#from += 1;
    }
    // What was dropped goes all at once, so that a push costs the same however many are kept.
    if (this.#from > this.#bounds.entries) {
      this.#kept = this.#kept.slice(this.#from);
      this.#from = 0;
    }
    return push;
  }

  /** Numbers a push that nobody will ask for, and lets go of those before it. */
  skip(): void {
    this.#seq += 1;
    this.#kept = [];
    this.#from = 0;
    this.#bytes = 0;
  }

  /** What came after a cursor; nothing where that isn't all here, and the device reads everything again. */
  after(cursor: LinkCursor | undefined): readonly NumberedPush[] | undefined {
    if (cursor?.epoch !== this.epoch || cursor.seq > this.#seq) return;
    const missed = this.#seq - cursor.seq;
    if (missed > this.#kept.length - this.#from) return;
    return missed === 0 ? [] : this.#kept.slice(-missed);
  }
}

/** The push as it is sent, as bytes that all devices share. */
export function pushFrame({ seq, channel, payload }: NumberedPush): Buffer {
  return Buffer.from(`{"t":"push","seq":${seq},"channel":${JSON.stringify(channel)},"payload":${payload}}`);
}
