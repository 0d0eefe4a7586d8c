import type { Writable } from 'node:stream';
import type { WebSocket } from 'ws';
import { type ClientFrame, CONNECTION_CLOSE, clientFrameSchema } from '../../shared/link/frames.ts';
import type { DeviceKind } from '../../shared/records/device.ts';
import type { BrowserViewer } from '../actor.ts';
import { LINK_PACE, Outbox } from './outbox.ts';

/** A device that has so much to take yet is let go, and comes back for what it missed. */
const BEHIND_BYTES = 128 * 1024 * 1024;
/** How many pings in a row may stay without an answer. */
const SILENT_PINGS = 2;
/** How long the other end has to answer a close. */
const CLOSE_MS = 2_000;

export interface LinkDevice {
  readonly id: string;
  readonly kind: DeviceKind;
  readonly onThisMac?: boolean;
}

type Hello = Extract<ClientFrame, { t: 'hello' }>;

export interface LinkClientOptions {
  readonly device: LinkDevice | undefined;
  /** What carries the frames. */
  readonly stream: Writable | undefined;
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
  #isGathering = false;
  hello: Hello | undefined;
  role: 'view' | 'work' | undefined;
  access: 'full' | 'read' = 'read';
  /** Where it is shown pictures of what a task's browser shows. */
  viewer: BrowserViewer | undefined;
  /** When it was welcomed, or last asked for a change. */
  usedAt = 0;
  isWelcomed = false;
  isClosing = false;
  isToldGone = false;
  /** Resolves to the code with which the connection ended. */
  readonly ended: Promise<number>;

  constructor(socket: WebSocket, options: LinkClientOptions) {
    this.#socket = socket;
    this.#options = options;
    this.device = options.device;
    this.out = new Outbox(socket, { ...LINK_PACE, now: options.now });
    const heard = () => {
      this.#unheard = 0;
    };
    socket.on('pong', heard);
    socket.on('ping', heard);
    socket.on('message', (data, isBinary) => {
      heard();
      this.#take(isBinary ? undefined : data.toString());
    });
    const { promise, resolve } = Promise.withResolvers<number>();
    this.ended = promise;
    socket.on('error', () => {});
    socket.on('close', (code) => {
      resolve(code);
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

  /** A frame, or the bytes of one that several devices get. */
  send(frame: object | Buffer, done?: () => void): void {
    if (this.isClosing) return;
    this.#gather();
    this.out.send(Buffer.isBuffer(frame) ? frame : JSON.stringify(frame), done);
    if (this.out.waiting > BEHIND_BYTES) this.cut('behind', 'too far behind');
  }

  /** Ends it with the home's reason. A second end does nothing. */
  cut(code: keyof typeof CONNECTION_CLOSE, reason: string): void {
    if (this.isClosing) return;
    this.isClosing = true;
    this.#close(code, reason, CLOSE_MS);
  }

  /** Tells a device that it was removed, and lets it go once it has had the time to read that. */
  farewell(graceMs: number): void {
    if (this.isClosing) return;
    this.out.last(JSON.stringify({ t: 'unpaired' }));
    this.isClosing = true;
    const end = setTimeout(() => this.#close('unpaired', 'unpaired', graceMs), graceMs);
    this.#socket.once('close', () => clearTimeout(end));
  }

  /** Without waiting for anybody: a frozen device would hold up the end of the app. */
  terminate(): void {
    this.#socket.terminate();
  }

  /** What is sent in one pass leaves together: a write of its own costs more than what most frames hold. */
  #gather(): void {
    const { stream } = this.#options;
    if (!stream || this.#isGathering) return;
    this.#isGathering = true;
    stream.cork();
    process.nextTick(() => {
      this.#isGathering = false;
      stream.uncork();
    });
  }

  #close(code: keyof typeof CONNECTION_CLOSE, reason: string, graceMs: number): void {
    this.#socket.close(CONNECTION_CLOSE[code], reason);
    const end = setTimeout(() => this.#socket.terminate(), graceMs).unref();
    this.#socket.once('close', () => clearTimeout(end));
  }

  #ping(): void {
    if (this.#unheard >= SILENT_PINGS) {
      this.#socket.terminate();
      return;
    }
    this.#unheard += 1;
    this.out.probe();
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
