import type WebSocket from 'ws';
import { errorWords } from '../../shared/common/errorWords.ts';
import { CONTRACT_CHANGES } from '../../shared/contract/contractChanges.ts';
import { PROTOCOL_VERSION } from '../../shared/contract/version.ts';
import { formatTime } from '../../shared/i18n/language.ts';
import {
  linkHome,
  linkMaybeArrived,
  linkOutOfReach,
  linkOutOfReachSince,
  linkRemoved,
} from '../../shared/i18n/messages.ts';
import {
  type ClientFrame,
  CONNECTION_CLOSE,
  FIRST_HOME_NUMBER,
  type HomeFrame,
  homeFrameSchema,
  type LinkCursor,
  REMOVED_AFTER,
} from '../../shared/link/frames.ts';
import type { DeviceGrant } from '../../shared/records/device.ts';
import { Listeners } from '../common/listeners.ts';
import { type DialledHome, dialHome } from './dialHome.ts';
import { watchLine } from './lineWatch.ts';
import { HomeOutOfReachError, HomeRefusalError, MaybeArrivedError } from './linkErrors.ts';
import { LINK_PACE, Outbox } from './outbox.ts';
import type { Ask, HomeLinkState, WorkHome } from './workLink.ts';

export const HOME_WELCOME_TIMEOUT_MS = 15_000;
/** Each wait before the next dial; the last one repeats. */
export const DEFAULT_RETRY_MS: readonly number[] = [250, 1_000, 2_000, 5_000, 10_000, 30_000];
const PING_MS = 10_000;
/** How many pings in a row may stay without an answer. */
const SILENT_PINGS = 2;
/** How long a line has to prove itself after this computer woke. */
const WAKE_MS = 3_000;
const LEAVE_MS = 5_000;

export interface LinkPush {
  readonly channel: string;
  readonly payload: unknown;
  /** It was missed, and comes late. */
  readonly isMissed: boolean;
}

export interface HomeLinkOptions {
  readonly grant: DeviceGrant;
  /** Which part this connection plays, where the device was paired for both. */
  readonly as: 'view' | 'work';
  readonly onPush: (push: LinkPush) => void;
  /** Told at each welcome, before what was missed follows as so many pushes; or else it has to be read again. */
  readonly onCatchUp?: (how: 'reload' | 'replay', missed: number) => void;
  readonly system?: { readonly system: string; readonly chip?: string };
  readonly appVersion?: string;
  /** The commit that runs, where one can be named. */
  readonly build?: string | undefined;
  readonly dial?: (grant: DeviceGrant, reachedAt: string, signal: AbortSignal) => Promise<DialledHome>;
  readonly now: () => number;
  readonly retryMs?: readonly number[];
  readonly pingMs?: number;
  readonly welcomeTimeoutMs?: number;
  /** Which home of this record the device followed last. */
  readonly homeNumber?: number;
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
  #homeNumber: number;
  #socket: WebSocket | undefined;
  #out: Outbox | undefined;
  #heardAt: number | undefined;
  #cursor: LinkCursor | undefined;
  /** The newest push that was made before this connection was welcomed. */
  #missedUpTo = 0;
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
    this.#homeNumber = options.homeNumber ?? FIRST_HOME_NUMBER;
  }

  readonly onState = this.#states.subscribe;

  state(): HomeLinkState {
    return this.#state;
  }

  /** Where the home answered last, and then wherever else it said that it can be reached. */
  addresses(): readonly string[] {
    return [...new Set([this.#reachedAt, ...this.#addresses])];
  }

  start(): void {
    this.#running ??= this.#run();
  }

  get grant(): DeviceGrant {
    return this.#options.grant;
  }

  /** Ends a line that is known to be dead, and makes another. */
  breakLine(): void {
    this.#socket?.terminate();
    this.#wake.resolve();
  }

  /** The home answers under a new number from now on, and at another address where one is told. */
  // Waits for a steerwright that moves to another computer.
  tookOver(at: string | undefined, homeNumber: number): void {
    this.#homeNumber = homeNumber;
    if (at !== undefined) {
      this.#reachedAt = at;
      this.#addresses = [at];
    }
    this.breakLine();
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
    if (this.#leaving) return this.#leaving.promise;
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
    const { retryMs = DEFAULT_RETRY_MS, now } = this.#options;
    const waits = retryMs.length > 0 ? retryMs : DEFAULT_RETRY_MS;
    const endWatch = watchLine(() => this.#proveLine(), now);
    for (let failed = 0; !this.#closing.signal.aborted && !this.#state.removed; ) {
      const wasWelcomed = await this.#connect();
      failed = wasWelcomed ? 0 : failed + 1;
      if (this.#closing.signal.aborted || this.#state.removed) break;
      this.#change({ contact: 'closed' });
      await this.#pause(waits[Math.min(Math.max(failed - 1, 0), waits.length - 1)] ?? 0);
      if (!this.#closing.signal.aborted) this.#change({ contact: 'reaching' });
    }
    endWatch();
  }

  async #pause(ms: number): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#wake = { promise, resolve, reject: () => {} };
    const timer = setTimeout(resolve, ms);
    this.#closing.signal.addEventListener('abort', () => resolve(), { once: true });
    await promise;
    clearTimeout(timer);
  }

  /** This computer woke, or changed its network: the line answers soon, or another is made at once. */
  #proveLine(): void {
    const socket = this.#socket;
    if (!socket) {
      this.#wake.resolve();
      return;
    }
    let isHeard = false;
    const end = () => {
      if (!isHeard) socket.terminate();
    };
    // After a busy moment the answer may lie here unread.
    const silent = setTimeout(() => setImmediate(end), WAKE_MS);
    socket.once('pong', () => {
      isHeard = true;
      clearTimeout(silent);
    });
    socket.once('close', () => clearTimeout(silent));
    this.#out?.probe();
  }

  /** One connection, from its dial to its end. Answers whether the home had welcomed it. */
  async #connect(): Promise<boolean> {
    const { dial = dialHome, grant, welcomeTimeoutMs = HOME_WELCOME_TIMEOUT_MS, now } = this.#options;
    let dialled: DialledHome;
    try {
      const known = { ...grant, also: [...this.#addresses] };
      dialled = await dial(known, this.#reachedAt, this.#closing.signal);
      this.#refusals = 0;
    } catch (error) {
      this.#refusals = error instanceof HomeRefusalError && error.status === 401 ? this.#refusals + 1 : 0;
      // The home looked its list up, and this device isn't there. Any other refusal says nothing about that.
      if (this.#refusals >= REMOVED_AFTER) this.#unlisted();
      return false;
    }
    const { socket, address = this.#reachedAt } = dialled;
    if (this.#closing.signal.aborted) {
      socket.terminate();
      return false;
    }
    this.#socket = socket;
    this.#out = new Outbox(socket, { ...LINK_PACE, now });
    const ended = Promise.withResolvers<number>();
    const welcome = setTimeout(() => socket.terminate(), welcomeTimeoutMs);
    let unheard = 0;
    const pinging = setInterval(() => {
      if (unheard >= SILENT_PINGS) socket.terminate();
      else this.#out?.probe();
      unheard += 1;
    }, this.#options.pingMs ?? PING_MS);
    let wasWelcomed = false;
    const heard = () => {
      unheard = 0;
      if (wasWelcomed) this.#heardAt = now();
    };
    socket.on('pong', heard);
    socket.on('ping', heard);
    socket.on('message', (data) => {
      heard();
      const frame = frameIn(data.toString());
      if (!frame) return;
      if (frame.t === 'welcome') {
        clearTimeout(welcome);
        if (this.#isOlderHome(frame, address)) {
          socket.terminate();
          return;
        }
        wasWelcomed = true;
        this.#reachedAt = address;
      }
      if (wasWelcomed) this.#hear(frame);
    });
    socket.on('error', () => {});
    socket.on('close', (code) => ended.resolve(code));
    this.#hello();
    const code = await ended.promise;
    clearTimeout(welcome);
    clearInterval(pinging);
    this.#socket = undefined;
    this.#out = undefined;
    if (code === CONNECTION_CLOSE.unpaired && wasWelcomed) this.#unlisted();
    this.#lost(code === CONNECTION_CLOSE.closing);
    return wasWelcomed;
  }

  #hello(): void {
    const { as, system, appVersion, build } = this.#options;
    this.#write({
      ...{ t: 'hello', protocolVersion: PROTOCOL_VERSION, changes: [...CONTRACT_CHANGES.names], as },
      ...(system && { system }),
      ...(appVersion !== undefined && { appVersion }),
      ...(build !== undefined && { build }),
      ...(this.#cursor && { cursor: this.#cursor }),
    });
  }

  /** A home that another one took over may still run. It is tried again last. */
  #isOlderHome({ homeNumber = FIRST_HOME_NUMBER }: Welcome, address: string): boolean {
    if (homeNumber >= this.#homeNumber) {
      this.#homeNumber = homeNumber;
      return false;
    }
    const others = this.addresses().filter((each) => each !== address);
    this.#addresses = [...others, address];
    this.#reachedAt = others[0] ?? address;
    return true;
  }

  #hear(frame: HomeFrame): void {
    switch (frame.t) {
      case 'welcome':
        this.#welcomed(frame);
        return;
      case 'push':
        // Each push counts once, whatever was sent again.
        if (!this.#cursor || frame.seq <= this.#cursor.seq) return;
        this.#cursor = { ...this.#cursor, seq: frame.seq };
        this.#tellPush(frame, frame.seq <= this.#missedUpTo);
        return;
      case 'live':
        this.#tellPush(frame, false);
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
        this.#unlisted();
        this.#socket?.close();
    }
  }

  #welcomed(welcome: Welcome): void {
    const { name, access, protocolVersion, changes, epoch, seq, catchUp, addresses } = welcome;
    const missed = catchUp === 'replay' ? seq - (this.#cursor?.seq ?? seq) : 0;
    if (catchUp === 'reload') this.#cursor = { epoch, seq };
    this.#missedUpTo = seq;
    if (addresses.length > 0) this.#addresses = addresses;
    this.#heardAt = this.#options.now();
    this.#options.onCatchUp?.(catchUp, missed);
    this.#change({ contact: 'in-reach', name, access, protocolVersion, changes, quit: undefined });
    for (const [id, asked] of this.#asked) if (asked.waits) this.#send(id, asked);
  }

  #tellPush({ channel, payload }: Pick<LinkPush, 'channel' | 'payload'>, isMissed: boolean): void {
    this.#options.onPush({ channel, payload, isMissed });
  }

  async #obey(id: number, channel: string, args: readonly unknown[]): Promise<void> {
    const socket = this.#socket;
    let answer: ClientFrame;
    try {
      if (!this.#orders) throw new Error('This computer takes no orders yet.');
      answer = { t: 'result', id, ok: true, value: (await this.#orders(channel, args)) ?? null };
    } catch (error) {
      answer = { t: 'result', id, ok: false, error: errorWords(error) };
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
    this.#out?.send(JSON.stringify(frame));
  }

  #lost(isQuit: boolean): void {
    this.#change({ contact: 'closed', ...(isQuit && { quit: true }) });
    for (const [id, { waits, isSent, answer }] of this.#asked) {
      if (waits && !this.#state.removed) continue;
      this.#asked.delete(id);
      answer.reject(
        isSent ? new MaybeArrivedError(linkMaybeArrived({ computer: this.#name })) : this.#outOfReach(),
      );
    }
  }

  /** The home lists this device no more: it left, or was removed. Either way it dials no longer. */
  #unlisted(): void {
    if (this.#closing.signal.aborted) return;
    if (this.#leaving) {
      this.#leaving.resolve(true);
      this.#closing.abort(new HomeOutOfReachError('This computer left its home.'));
      return;
    }
    this.#change({ removed: true });
    for (const { answer } of this.#asked.values()) answer.reject(this.#outOfReach());
  }

  #change(change: Partial<HomeLinkState>): void {
    const { contact, removed } = this.#state;
    this.#state = { ...this.#state, heardAt: this.#heardAt, ...change };
    if (change.contact === contact && this.#state.removed === removed) return;
    this.#states.tell(this.#state);
  }

  get #name(): string {
    return this.#state.name ?? linkHome();
  }

  #outOfReach(): HomeOutOfReachError {
    const { removed, heardAt } = this.#state;
    const computer = this.#name;
    if (removed) return new HomeOutOfReachError(linkRemoved({ computer }));
    return new HomeOutOfReachError(
      heardAt === undefined
        ? linkOutOfReach({ computer })
        : linkOutOfReachSince({ computer, time: formatTime(heardAt) }),
    );
  }
}

type Welcome = Extract<HomeFrame, { readonly t: 'welcome' }>;

function frameIn(text: string): HomeFrame | undefined {
  try {
    return homeFrameSchema.safeParse(JSON.parse(text)).data;
  } catch {
    return;
  }
}
