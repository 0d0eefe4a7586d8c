// Waits for the window that shows another home.

import type { WebSocket } from 'ws';
import { type ClientFrame, CONNECTION_CLOSE, clientFrameSchema } from '../../shared/link/frames.ts';
import type { DeviceKind } from '../../shared/records/device.ts';
import { Outbox } from './outbox.ts';

const PIECE_BYTES = 16 * 1024;
const AHEAD_MS = 1_000;
const AHEAD_BYTES = 4 * 1024 * 1024;
/** A device that has so much to take yet is let go, and comes back for what it missed. */
const BEHIND_BYTES = 128 * 1024 * 1024;
/** How many pings in a row may stay without an answer. */
const SILENT_PINGS = 2;

export interface LinkDevice {
  readonly id: string;
  readonly kind: DeviceKind;
  readonly onThisMac?: boolean;
}

type Hello = Extract<ClientFrame, { t: 'hello' }>;

export interface LinkClientOptions {
  readonly device: LinkDevice | undefined;
  readonly now: () => number;
  readonly pingMs: number;
  readonly heard: (client: LinkClient, frame: ClientFrame) => void;
  readonly ended: (client: LinkClient) => void;
}

/** One admitted connection, as the home sees it. */
export class LinkClient {
  readonly device: LinkDevice | undefined;
  readonly out: Outbox;
  readonly #socket: WebSocket;
  readonly #options: LinkClientOptions;
  readonly #pinging: NodeJS.Timeout;
  #unheard = 0;
  hello: Hello | undefined;
  role: 'view' | 'work' | undefined;
  access: 'full' | 'read' = 'read';
  isWelcomed = false;
  isClosing = false;
  isToldGone = false;
  readonly ended: Promise<void>;

  constructor(socket: WebSocket, options: LinkClientOptions) {
    this.#socket = socket;
    this.#options = options;
    this.device = options.device;
    this.out = new Outbox(socket, {
      ...{ pieceBytes: PIECE_BYTES, aheadMs: AHEAD_MS, aheadBytes: AHEAD_BYTES },
      now: options.now,
    });
    const heard = () => {
      this.#unheard = 0;
    };
    socket.on('pong', heard);
    socket.on('ping', heard);
    socket.on('message', (data, isBinary) => {
      heard();
      this.#take(isBinary ? undefined : data.toString());
    });
    const { promise, resolve } = Promise.withResolvers<void>();
    this.ended = promise;
    socket.on('error', () => {});
    socket.on('close', () => {
      resolve();
      clearInterval(this.#pinging);
      this.isClosing = true;
      options.ended(this);
    });
    // After a sleep a dead connection looks open to this side for hours.
    this.#pinging = setInterval(() => this.#ping(), options.pingMs);
    this.#pinging.unref();
  }

  get isLocal(): boolean {
    return this.device === undefined;
  }

  get isOpen(): boolean {
    return this.isWelcomed && !this.isClosing && this.#socket.readyState === this.#socket.OPEN;
  }

  send(frame: object | string): void {
    if (this.isClosing) return;
    this.out.send(typeof frame === 'string' ? frame : JSON.stringify(frame));
    if (this.out.waiting > BEHIND_BYTES) this.cut('behind', 'too far behind');
  }

  /** Ends it with the home's reason. A second end does nothing. */
  cut(code: keyof typeof CONNECTION_CLOSE, reason: string): void {
    if (this.isClosing) return;
    this.isClosing = true;
    this.#socket.close(CONNECTION_CLOSE[code], reason);
  }

  /** Tells a device that it was removed, and lets it go once it has had the time to read that. */
  farewell(graceMs: number): void {
    if (this.isClosing) return;
    this.out.last(JSON.stringify({ t: 'unpaired' }));
    this.isClosing = true;
    const end = setTimeout(() => {
      this.#socket.close(CONNECTION_CLOSE.unpaired, 'unpaired');
      setTimeout(() => this.#socket.terminate(), graceMs).unref();
    }, graceMs);
    this.#socket.once('close', () => clearTimeout(end));
  }

  /** Without waiting for anybody: a frozen device would hold up the end of the app. */
  terminate(): void {
    this.#socket.terminate();
  }

  #ping(): void {
    if (this.#unheard >= SILENT_PINGS) {
      this.#socket.terminate();
      return;
    }
    this.#unheard += 1;
    if (this.#socket.readyState === this.#socket.OPEN) this.#socket.ping();
  }

  #take(text: string | undefined): void {
    if (this.isClosing) return;
    const frame = text === undefined ? undefined : frameIn(text);
    if (frame === undefined) this.cut('protocol', 'not a frame');
    else this.#options.heard(this, frame);
  }
}

function frameIn(text: string): ClientFrame | undefined {
  try {
    return clientFrameSchema.safeParse(JSON.parse(text)).data;
  } catch {
    return;
  }
}
