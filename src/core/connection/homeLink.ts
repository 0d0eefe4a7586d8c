// Waits for the window that shows another home.

import type WebSocket from 'ws';
import { CONTRACT_CHANGES } from '../../shared/contract/contractChanges.ts';
import { PROTOCOL_VERSION } from '../../shared/contract/version.ts';
import {
  type ClientFrame,
  CONNECTION_CLOSE,
  type HomeFrame,
  homeFrameSchema,
  type LinkCursor,
} from '../../shared/link/frames.ts';
import type { DeviceGrant } from '../../shared/records/device.ts';
import { Listeners } from '../common/listeners.ts';
import { dialPinned, webSocketOver } from './pinnedSocket.ts';
import type { Ask, HomeLinkState, WorkHome } from './workLink.ts';

export const HOME_WELCOME_TIMEOUT_MS = 15_000;
/** Each wait before the next dial; the last one repeats. */
export const DEFAULT_RETRY_MS: readonly number[] = [250, 1_000, 2_000, 5_000, 10_000, 30_000];
const PING_MS = 10_000;
/** How many pings in a row may stay without an answer. */
const SILENT_PINGS = 2;
const LEAVE_MS = 5_000;
/** A home that refuses a device so often in a row has removed it. */
const REMOVED_AFTER = 2;

/** The home can't be reached now, and nothing was sent. */
export class HomeOutOfReachError extends Error {
  override readonly name: string = 'HomeOutOfReachError';
}

/** The line broke after the request had left: nobody knows whether it arrived, and it isn't sent again. */
export class MaybeArrivedError extends HomeOutOfReachError {
  override readonly name = 'MaybeArrivedError';

  constructor() {
    super(
      'The connection broke after this was sent, so it may have arrived. Look how things stand before you try again.',
    );
  }
}

/** The home answered, and refused. */
export class HomeRefusalError extends Error {
  override readonly name = 'HomeRefusalError';
  readonly status: number | undefined;

  constructor(words: string, status?: number) {
    super(words);
    this.status = status;
  }
}

export interface LinkPush {
  readonly channel: string;
  readonly payload: unknown;
}

export interface HomeLinkOptions {
  readonly grant: DeviceGrant;
  /** Which part this connection plays, where the device was paired for both. */
  readonly as: 'view' | 'work';
  readonly onPush: (push: LinkPush) => void;
  /** What was missed follows as pushes, or has to be read again. */
  readonly onCatchUp?: (how: 'reload' | 'replay') => void;
  readonly system?: { readonly system: string; readonly chip?: string };
  readonly appVersion?: string;
  readonly dial?: (grant: DeviceGrant, reachedAt: string, signal: AbortSignal) => Promise<WebSocket>;
  readonly now: () => number;
  readonly retryMs?: readonly number[];
  readonly pingMs?: number;
  readonly welcomeTimeoutMs?: number;
}

interface Asked {
  readonly channel: string;
  readonly args: readonly unknown[];
  readonly answer: PromiseWithResolvers<unknown>;
  /** Asked anew after a break: the home knows the call by its own id. */
  readonly waits: boolean;
  isSent: boolean;
}

/** The device's end: one connection to its home, made again for as long as it lasts. */
export class HomeLink implements WorkHome {
  readonly #options: HomeLinkOptions;
  readonly #states = new Listeners<[HomeLinkState]>();
  readonly #asked = new Map<number, Asked>();
  readonly #closing = new AbortController();
  #state: HomeLinkState = { contact: 'reaching', removed: false };
  #reachedAt: string;
  #addresses: readonly string[];
  #socket: WebSocket | undefined;
  #cursor: LinkCursor | undefined;
  #count = 0;
  #refusals = 0;
  #leaving: PromiseWithResolvers<boolean> | undefined;
  #orders: Ask | undefined;
  #running: Promise<void> | undefined;
  #wake = Promise.withResolvers<void>();

  constructor(options: HomeLinkOptions) {
    this.#options = options;
    const { at, also = [] } = options.grant;
    this.#reachedAt = at;
    this.#addresses = [at, ...also];
  }

  readonly onState = this.#states.subscribe;

  state(): HomeLinkState {
    return this.#state;
  }

  start(): void {
    this.#running ??= this.#run();
  }

  get grant(): DeviceGrant {
    return this.#options.grant;
  }

  /** Ends a line that went dead unnoticed, as after a sleep, and makes another. */
  breakLine(): void {
    this.#socket?.terminate();
    this.retryNow();
  }

  /** Dials now, without waiting for its next turn: the computer woke, or its network changed. */
  retryNow(): void {
    this.#wake.resolve();
  }

  async close(): Promise<void> {
    this.#closing.abort(new HomeOutOfReachError('The connection to the home was closed.'));
    this.#socket?.terminate();
    for (const { answer } of this.#asked.values()) answer.reject(this.#outOfReach());
    this.#asked.clear();
    await this.#running;
  }

  answerOrders(answer: Ask): void {
    this.#orders = answer;
  }

  /**
   * Asks the home. Work requests wait for it, until the signal ends the wait; any other is refused at once while it is
   * away, and never sent twice.
   */
  async invoke(channel: string, args: readonly unknown[], signal?: AbortSignal): Promise<unknown> {
    signal?.throwIfAborted();
    const waits = channel.startsWith('amx:work:');
    const isHere = this.#state.contact === 'in-reach';
    if (this.#state.removed || this.#closing.signal.aborted || (!isHere && !waits)) throw this.#outOfReach();
    this.#count += 1;
    const id = this.#count;
    const asked: Asked = { ...{ channel, args, waits }, answer: Promise.withResolvers(), isSent: false };
    this.#asked.set(id, asked);
    const abort = () => asked.answer.reject(signal?.reason);
    signal?.addEventListener('abort', abort, { once: true });
    if (isHere) this.#send(id, asked);
    try {
      return await asked.answer.promise;
    } finally {
      this.#asked.delete(id);
      signal?.removeEventListener('abort', abort);
    }
  }

  /** Takes this device off the home's list. False where the home is away, and still lists it. */
  async leave(timeoutMs = LEAVE_MS): Promise<boolean> {
    if (this.#state.contact !== 'in-reach') return false;
    const leaving = Promise.withResolvers<boolean>();
    this.#leaving = leaving;
    this.#write({ t: 'leave' });
    const timer = setTimeout(() => leaving.resolve(false), timeoutMs);
    const hasLeft = await leaving.promise;
    clearTimeout(timer);
    this.#leaving = undefined;
    return hasLeft;
  }

  async #run(): Promise<void> {
    const { retryMs = DEFAULT_RETRY_MS } = this.#options;
    const waits = retryMs.length > 0 ? retryMs : DEFAULT_RETRY_MS;
    for (let failed = 0; !this.#closing.signal.aborted && !this.#state.removed; ) {
      const wasWelcomed = await this.#connect();
      failed = wasWelcomed ? 0 : failed + 1;
      if (this.#closing.signal.aborted || this.#state.removed) return;
      await this.#pause(waits[Math.min(Math.max(failed - 1, 0), waits.length - 1)] ?? 0);
      this.#change({ contact: 'reaching' });
    }
  }

  async #pause(ms: number): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#wake = Promise.withResolvers();
    const timer = setTimeout(resolve, ms);
    this.#closing.signal.addEventListener('abort', () => resolve(), { once: true });
    await Promise.race([promise, this.#wake.promise]);
    clearTimeout(timer);
  }

  /** One connection, from its dial to its end. Answers whether the home had welcomed it. */
  async #connect(): Promise<boolean> {
    const { dial = dialHome, grant, welcomeTimeoutMs = HOME_WELCOME_TIMEOUT_MS } = this.#options;
    let socket: WebSocket;
    try {
      const known = { ...grant, also: [...this.#addresses] };
      socket = await dial(known, this.#reachedAt, this.#closing.signal);
      this.#refusals = 0;
    } catch (error) {
      this.#refusals = error instanceof HomeRefusalError && error.status === 401 ? this.#refusals + 1 : 0;
      // The home looked its list up, and this device isn't there. Any other refusal says nothing about that.
      if (this.#refusals >= REMOVED_AFTER) this.#removed();
      return false;
    }
    if (this.#closing.signal.aborted) {
      socket.terminate();
      return false;
    }
    this.#socket = socket;
    const ended = Promise.withResolvers<number>();
    const welcome = setTimeout(() => socket.terminate(), welcomeTimeoutMs);
    let unheard = 0;
    const pinging = setInterval(() => {
      if (unheard >= SILENT_PINGS) socket.terminate();
      else if (socket.readyState === socket.OPEN) socket.ping();
      unheard += 1;
    }, this.#options.pingMs ?? PING_MS);
    let wasWelcomed = false;
    const heard = () => {
      unheard = 0;
      if (wasWelcomed) this.#heardAt = this.#options.now();
    };
    socket.on('pong', heard);
    socket.on('ping', heard);
    socket.on('message', (data) => {
      heard();
      const frame = frameIn(data.toString());
      if (!frame) return;
      if (frame.t === 'welcome') {
        clearTimeout(welcome);
        wasWelcomed = true;
      }
      this.#hear(frame);
    });
    socket.on('error', () => {});
    socket.on('close', (code) => ended.resolve(code));
    this.#hello();
    const code = await ended.promise;
    clearTimeout(welcome);
    clearInterval(pinging);
    if (this.#socket === socket) this.#socket = undefined;
    if (code === CONNECTION_CLOSE.unpaired && wasWelcomed && !this.#leaving) this.#removed();
    this.#lost(code === CONNECTION_CLOSE.closing);
    return wasWelcomed;
  }

  #heardAt: number | undefined;

  #hello(): void {
    const { as, system, appVersion } = this.#options;
    this.#write({
      ...{ t: 'hello', protocolVersion: PROTOCOL_VERSION, changes: [...CONTRACT_CHANGES.names], as },
      ...(system && { system }),
      ...(appVersion !== undefined && { appVersion }),
      ...(this.#cursor && { cursor: this.#cursor }),
    });
  }

  #hear(frame: HomeFrame): void {
    switch (frame.t) {
      case 'welcome': {
        const { name, access, protocolVersion, changes, epoch, seq, catchUp, addresses } = frame;
        if (catchUp === 'reload') this.#cursor = { epoch, seq };
        if (addresses.length > 0) this.#addresses = [...new Set([this.#reachedAt, ...addresses])];
        this.#heardAt = this.#options.now();
        this.#change({ contact: 'in-reach', name, access, protocolVersion, changes, quit: undefined });
        this.#options.onCatchUp?.(catchUp);
        for (const [id, asked] of this.#asked) if (asked.waits) this.#send(id, asked);
        return;
      }
      case 'push':
        if (this.#cursor) this.#cursor = { ...this.#cursor, seq: Math.max(this.#cursor.seq, frame.seq) };
        this.#options.onPush(frame);
        return;
      case 'live':
        this.#options.onPush(frame);
        return;
      case 'result': {
        const asked = this.#asked.get(frame.id);
        if (frame.ok) asked?.answer.resolve(frame.value);
        else asked?.answer.reject(new HomeRefusalError(frame.error));
        return;
      }
      case 'invoke':
        void this.#obey(frame.id, frame.channel, frame.args);
        return;
      case 'unpaired':
        if (this.#leaving) this.#leaving.resolve(true);
        else this.#removed();
        this.#socket?.close();
    }
  }

  async #obey(id: number, channel: string, args: readonly unknown[]): Promise<void> {
    const socket = this.#socket;
    let answer: ClientFrame;
    try {
      if (!this.#orders) throw new Error('This computer takes no orders yet.');
      answer = { t: 'result', id, ok: true, value: (await this.#orders(channel, args)) ?? null };
    } catch (error) {
      answer = { t: 'result', id, ok: false, error: error instanceof Error ? error.message : String(error) };
    }
    // The home asks again over the next connection, by the order's own id.
    if (this.#socket === socket) this.#write(answer);
  }

  #send(id: number, asked: Asked): void {
    asked.isSent = true;
    const { channel } = asked;
    // Without what was left out at the end. In between it travels as null.
    const args = asked.args.slice(0, asked.args.findLastIndex((arg) => arg !== undefined) + 1);
    this.#write({ t: 'invoke', id, channel, args: args.map((arg) => arg ?? null) });
  }

  #write(frame: ClientFrame): void {
    if (this.#socket?.readyState === this.#socket?.OPEN) this.#socket?.send(JSON.stringify(frame));
  }

  #lost(isQuit: boolean): void {
    if (this.#state.contact === 'closed') return;
    this.#change({ contact: 'closed', ...(isQuit && { quit: true }) });
    for (const [id, { waits, isSent, answer }] of this.#asked) {
      if (waits && !this.#state.removed) continue;
      this.#asked.delete(id);
      answer.reject(isSent ? new MaybeArrivedError() : this.#outOfReach());
    }
  }

  #removed(): void {
    this.#change({ removed: true });
    for (const { answer } of this.#asked.values()) answer.reject(this.#outOfReach());
  }

  #change(change: Partial<HomeLinkState>): void {
    this.#state = { ...this.#state, heardAt: this.#heardAt, ...change };
    this.#states.tell(this.#state);
  }

  #outOfReach(): HomeOutOfReachError {
    const { name = 'The home', removed, heardAt } = this.#state;
    if (removed) return new HomeOutOfReachError(`${name} no longer lists this computer.`);
    const since =
      heardAt === undefined ? '' : ` It was last heard at ${new Date(heardAt).toLocaleTimeString()}.`;
    return new HomeOutOfReachError(`${name} is out of reach now.${since}`);
  }
}

/** Tries the address that answered last, and then each that is known. */
export async function dialHome(
  { at, also = [], homeKey, key, cert }: DeviceGrant,
  reachedAt: string,
  signal?: AbortSignal,
): Promise<WebSocket> {
  let last: unknown = new HomeOutOfReachError('The home has no address.');
  for (const address of new Set([reachedAt, at, ...also])) {
    try {
      const socket = await dialPinned({ address, homeKey, identity: { key, cert }, signal });
      return await opened(webSocketOver(socket));
    } catch (error) {
      signal?.throwIfAborted();
      // The home itself answered: no other address of its will say anything else.
      if (error instanceof HomeRefusalError) throw error;
      last = error;
    }
  }
  throw last;
}

export async function opened(socket: WebSocket): Promise<WebSocket> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  socket.once('open', resolve);
  socket.once('error', reject);
  socket.once('unexpected-response', (_, response) => {
    reject(
      new HomeRefusalError(`The home refused the connection (${response.statusCode}).`, response.statusCode),
    );
    response.destroy();
  });
  try {
    await promise;
    return socket;
  } catch (error) {
    socket.on('error', () => {});
    socket.terminate();
    throw error;
  }
}

function frameIn(text: string): HomeFrame | undefined {
  try {
    return homeFrameSchema.safeParse(JSON.parse(text)).data;
  } catch {
    return;
  }
}
