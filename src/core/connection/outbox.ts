import type WebSocket from 'ws';

export interface OutboxOptions {
  /** The size of one piece. */
  readonly pieceBytes: number;
  /** How much time's worth of what the other end takes may be under way. */
  readonly aheadMs: number;
  readonly aheadBytes?: number;
  readonly now: () => number;
}

/** What an outbox needs of a socket. */
export type OutboxSocket = Pick<WebSocket, 'send' | 'ping' | 'on' | 'readyState'>;

/** What either end of a link may have under way. */
export const LINK_PACE = { pieceBytes: 16 * 1024, aheadMs: 1_000, aheadBytes: 4 * 1024 * 1024 } as const;

interface Waiting {
  readonly pieces: readonly Buffer[];
  next: number;
  readonly done: ((error?: Error) => void) | undefined;
}

interface Asked {
  readonly name: string;
  /** All that was written when this was asked. */
  readonly written: number;
}

const OPEN = 1;
const LAST_PIECE = { fin: true, binary: false } as const;
const EARLIER_PIECE = { fin: false, binary: false } as const;

/**
 * Writes to a device no faster than it answers, so that a long card never floods a slow phone. Each message goes out in
 * pieces, and what was answered of them sets how much may be under way.
 */
export class Outbox {
  readonly #socket: OutboxSocket;
  readonly #options: OutboxOptions;
  readonly #queue: Waiting[] = [];
  readonly #asked: Asked[] = [];
  readonly #whenAnswered: { readonly written: number; readonly tell: (isAnswered: boolean) => void }[] = [];
  #window: number;
  #waiting = 0;
  #written = 0;
  #answered = 0;
  #lastPingAt = 0;
  #pings = 0;
  #answeredAt: number;
  #isClosed = false;

  constructor(socket: OutboxSocket, options: OutboxOptions) {
    this.#socket = socket;
    this.#options = options;
    this.#window = options.pieceBytes;
    this.#answeredAt = options.now();
    socket.on('pong', (data: Buffer) => this.#take(data.toString()));
    socket.on('close', () => this.#close());
  }

  /** The bytes that aren't written yet. */
  get waiting(): number {
    return this.#waiting;
  }

  /** The bytes that were written, and that the device hasn't shown it has. */
  get unanswered(): number {
    return this.#written - this.#answered;
  }

  /** What several devices get alike is handed in as the bytes that it was once made into. */
  send(text: string | Buffer, done?: (error?: Error) => void): void {
    if (this.#isClosed) {
      setImmediate(() => done?.(new Error('The connection is closed.')));
      return;
    }
    if (this.unanswered === 0 && this.#queue.length === 0) this.#answeredAt = this.#options.now();
    const bytes = typeof text === 'string' ? Buffer.from(text) : text;
    // Most frames are short, and nothing is before them.
    if (this.#queue.length === 0 && bytes.length <= this.#options.pieceBytes && this.#mayWrite()) {
      this.#put(bytes, LAST_PIECE, done);
      return;
    }
    this.#waiting += bytes.length;
    this.#queue.push({ pieces: piecesOf(bytes, this.#options.pieceBytes), next: 0, done });
    this.#write();
  }

  /** Asks whether the other end still answers. */
  probe(): void {
    this.#ping();
  }

  /** The last frame, whose answer is always asked for. */
  last(text: string): void {
    this.send(text, (error) => {
      if (!error && this.#lastPingAt < this.#written) this.#ping();
    });
  }

  /** Tells once whether everything that was handed in so far has arrived. */
  whenAnswered(tell: (isAnswered: boolean) => void): void {
    if (this.#isClosed) tell(false);
    else if (this.unanswered === 0 && this.#queue.length === 0) tell(true);
    else this.#whenAnswered.push({ written: this.#written + this.waiting, tell });
  }

  #write(): void {
    while (this.#queue[0] && this.#mayWrite()) {
      const [message] = this.#queue;
      const piece = message.pieces[message.next] ?? Buffer.alloc(0);
      message.next += 1;
      const isLast = message.next >= message.pieces.length;
      if (isLast) this.#queue.shift();
      this.#waiting -= piece.length;
      this.#put(piece, isLast ? LAST_PIECE : EARLIER_PIECE, isLast ? message.done : undefined);
    }
  }

  #mayWrite(): boolean {
    return this.unanswered < this.#window && this.#socket.readyState === OPEN;
  }

  #put(piece: Buffer, how: typeof EARLIER_PIECE | typeof LAST_PIECE, done: Waiting['done']): void {
    this.#written += piece.length;
    this.#socket.send(piece, how, done);
    if (this.#written - this.#lastPingAt >= this.#options.pieceBytes) this.#ping();
  }

  #ping(): void {
    this.#pings += 1;
    this.#lastPingAt = this.#written;
    this.#asked.push({ name: String(this.#pings), written: this.#written });
    if (this.#socket.readyState === OPEN) this.#socket.ping(String(this.#pings));
  }

  /** A pong answers its ping and every one before it; one that names none answers the oldest. */
  #take(name: string): void {
    const found = this.#asked.findIndex((ping) => ping.name === name);
    const answered = this.#asked.splice(0, Math.max(found, 0) + 1).at(-1);
    if (!answered) return;
    const bytes = answered.written - this.#answered;
    this.#answered = answered.written;
    // A probe of an idle line measures nothing.
    if (bytes > 0) this.#measure(bytes);
    while (this.#whenAnswered[0] && this.#whenAnswered[0].written <= this.#answered) {
      this.#whenAnswered.shift()?.tell(true);
    }
    this.#write();
  }

  #measure(bytes: number): void {
    const { now, aheadMs, aheadBytes = Number.POSITIVE_INFINITY, pieceBytes } = this.#options;
    const at = now();
    const taken = Math.max(at - this.#answeredAt, 1);
    this.#answeredAt = at;
    const rate = (bytes / taken) * aheadMs;
    this.#window = Math.max(pieceBytes, Math.min(rate, this.#window + bytes, aheadBytes));
  }

  #close(): void {
    this.#isClosed = true;
    this.#waiting = 0;
    const error = new Error('The connection closed before this was sent.');
    for (const { done } of this.#queue.splice(0)) done?.(error);
    for (const { tell } of this.#whenAnswered.splice(0)) tell(false);
  }
}

/** Pieces that never cut a character in two, so that each can be read by itself. */
export function piecesOf(bytes: Buffer, size: number): readonly Buffer[] {
  if (bytes.length <= size) return [bytes];
  const pieces: Buffer[] = [];
  for (let from = 0; from < bytes.length; ) {
    let to = Math.min(from + size, bytes.length);
    // 10xxxxxx goes on with a character that began before.
    while (to < bytes.length && to > from && ((bytes[to] ?? 0) & 0xc0) === 0x80) to -= 1;
    if (to === from) to = nextStart(bytes, from + 1);
    pieces.push(bytes.subarray(from, to));
    from = to;
  }
  return pieces;
}

function nextStart(bytes: Buffer, from: number): number {
  let at = from;
  while (at < bytes.length && ((bytes[at] ?? 0) & 0xc0) === 0x80) at += 1;
  return at;
}
