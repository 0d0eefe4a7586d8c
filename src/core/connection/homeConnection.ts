// Waits for the window that shows another home.

import type { IncomingMessage, ServerResponse } from 'node:http';
import type { WebSocket } from 'ws';
import { CONTRACT_CHANGES, contractChange, listsChange } from '../../shared/contract/contractChanges.ts';
import { contractAccess, homeHearsWhileReading, takesWork } from '../../shared/contract/gates.ts';
import { PROTOCOL_VERSION, speaksSince, VIEW_FLOOR } from '../../shared/contract/version.ts';
import { type ChangingChannel, declarationOf, isInvokeChannel, PUSH_CHANNELS } from '../../shared/ipc.ts';
import { splitDialAddress } from '../../shared/link/dialAddress.ts';
import type { ClientFrame } from '../../shared/link/frames.ts';
import type { DeviceView } from '../../shared/records/device.ts';
import type { BrowserViewer, CoreActor } from '../actor.ts';
import { Listeners } from '../common/listeners.ts';
import { settledWithin } from '../common/settledWithin.ts';
import { throwLater } from '../common/throwLater.ts';
import type { CoreEventBus } from '../events.ts';
import { HomeServer, shownPin } from './homeServer.ts';
import type { KeyIdentity } from './keyIdentity.ts';
import { LinkClient, type LinkDevice } from './linkClient.ts';
import { type JournalBounds, PushJournal, pushFrame } from './pushJournal.ts';
import {
  DeviceOutOfReachError,
  type WorkDeviceContact,
  type WorkDevices,
  type WorkVersion,
} from './workLink.ts';

const REMOVAL_GRACE_MS = 2_000;
const PING_MS = 30_000;
const CLOSING_GRACE_MS = 2_000;
const CLAIM_BYTES = 4 * 1024;
export const CLAIM_PATH = '/claim';

/** What the link needs of the paired devices. */
export interface LinkDevices {
  identity(): KeyIdentity;
  any(): boolean;
  admit(keyPin: string | undefined): LinkDevice | undefined;
  holds(id: string): boolean;
  claim(
    request: unknown,
    shown: { readonly keyPin: string | undefined; readonly isLoopback: boolean },
  ): { readonly ok: boolean };
  remove(id: string): DeviceView;
  noteSystem(id: string, said: { readonly system: string; readonly chip?: string | undefined }): void;
  offerTargets(): readonly string[];
  subscribe(listener: () => void): () => void;
  readonly isUnreadable: boolean;
  port: number;
}

export type LinkDispatch = (
  channel: string,
  args: readonly unknown[],
  actor: CoreActor,
  viewer?: BrowserViewer,
) => Promise<unknown>;

export interface HomeConnectionOptions {
  readonly dispatch: LinkDispatch;
  readonly events: Pick<CoreEventBus, 'subscribe'>;
  readonly devices: LinkDevices;
  readonly name: () => string;
  readonly now: () => number;
  readonly onProblem: (line: string) => void;
  /** The addresses to listen at, besides this computer's own loopback. */
  readonly addresses?: () => readonly string[];
  readonly pingMs?: number;
  readonly removalGraceMs?: number;
  readonly journal?: JournalBounds;
  readonly protocolVersion?: string;
  readonly viewFloor?: number;
}

/** Pushes of this computer alone: about its own window, or about pages that open in one. */
const OWN_PUSHES: ReadonlySet<string> = new Set([
  'amx:own-window:ask',
  'amx:presence:dock',
  'amx:window:captain-on-phone',
]);
/** They open a page, so only one window gets them, and none later on. */
const ONE_WINDOW_PUSHES: ReadonlySet<string> = new Set(['amx:app:open-page', 'amx:app:sign-in-page']);

/**
 * The home's end of every connection. It listens only while somebody could come, lets in none but paired keys, and cuts a
 * removed device off in the very call that removes it.
 */
export class HomeConnection implements WorkDevices {
  readonly #options: HomeConnectionOptions;
  readonly #journal: PushJournal;
  readonly #clients = new Set<LinkClient>();
  readonly #servers = new Map<string, HomeServer>();
  readonly #workContacts = new Listeners<[WorkDeviceContact]>();
  readonly #viewContacts = new Listeners<[WorkDeviceContact]>();
  readonly #listening = new Listeners<[readonly string[]]>();
  readonly #orders = new Map<number, { client: LinkClient; answer: PromiseWithResolvers<unknown> }>();
  readonly #stops: readonly (() => void)[];
  #orderCount = 0;
  #reconciled: Promise<void> = Promise.resolve();
  #hold: string | undefined;
  #isClosed = false;

  constructor(options: HomeConnectionOptions) {
    this.#options = options;
    this.#journal = new PushJournal(options.journal);
    this.#stops = [
      options.events.subscribe((channel, payload) => this.#push(channel, payload)),
      options.devices.subscribe(() => this.#devicesChanged()),
    ];
    this.#follow();
  }

  readonly onWorkDevice = this.#workContacts.subscribe;
  readonly onViewDevice = this.#viewContacts.subscribe;
  readonly onListening = this.#listening.subscribe;

  /** Resolves once the listener fits what is paired. */
  async settled(): Promise<void> {
    await this.#reconciled;
  }

  listening(): readonly string[] {
    return [...this.#servers.keys()];
  }

  /** Refuses what a view would change, with these words, until it is called with none. */
  hold(words: string | undefined): void {
    this.#hold = words;
  }

  /** Lets somebody in whose connection was checked elsewhere, such as this computer's own window. */
  adopt(socket: WebSocket): void {
    this.#take(socket, undefined);
  }

  inReach(deviceId: string): boolean {
    return this.#workClient(deviceId) !== undefined;
  }

  viewInReach(deviceId: string): boolean {
    return this.#views().some(({ device }) => device?.id === deviceId);
  }

  version(deviceId: string): WorkVersion | undefined {
    const hello = this.#workClient(deviceId)?.hello;
    if (!hello) return;
    const { appVersion = '', protocolVersion, changes = [] } = hello;
    return { app: appVersion, protocolVersion, changes };
  }

  async ask(
    deviceId: string,
    channel: string,
    args: readonly unknown[],
    signal?: AbortSignal,
  ): Promise<unknown> {
    signal?.throwIfAborted();
    const client = this.#workClient(deviceId);
    if (!client) throw new DeviceOutOfReachError();
    this.#orderCount += 1;
    const id = this.#orderCount;
    const answer = Promise.withResolvers<unknown>();
    this.#orders.set(id, { client, answer });
    const abort = () => answer.reject(signal?.reason);
    signal?.addEventListener('abort', abort, { once: true });
    client.send({ t: 'invoke', id, channel, args });
    try {
      return await answer.promise;
    } finally {
      this.#orders.delete(id);
      signal?.removeEventListener('abort', abort);
    }
  }

  /** Sends something for now alone to a device's windows, or to one of them. Answers whether any got it. */
  liveToView(deviceId: string, channel: string, payload: unknown, isForOne = false): boolean {
    const windows = this.#views().filter(({ device }) => device?.id === deviceId);
    const chosen = isForOne ? windows.slice(-1) : windows;
    for (const client of chosen) client.send({ t: 'live', channel, payload });
    return chosen.length > 0;
  }

  /** Says goodbye to every device, and waits for none longer than a moment. */
  async close(): Promise<void> {
    this.#isClosed = true;
    for (const stop of this.#stops) stop();
    await this.#reconciled;
    for (const server of this.#servers.values()) server.stop();
    const left = [...this.#clients];
    for (const client of left) client.cut('closing', 'the home is closing');
    await settledWithin(Promise.all(left.map(({ ended }) => ended)), CLOSING_GRACE_MS);
    for (const client of this.#clients) client.terminate();
    for (const server of this.#servers.values()) server.endAll();
    this.#servers.clear();
  }

  #views(): readonly LinkClient[] {
    return [...this.#clients].filter((client) => client.isOpen && client.role === 'view');
  }

  #workClient(deviceId: string): LinkClient | undefined {
    return [...this.#clients].findLast(
      (client) => client.isOpen && client.role === 'work' && client.device?.id === deviceId,
    );
  }

  #devicesChanged(): void {
    const { devices, removalGraceMs = REMOVAL_GRACE_MS } = this.#options;
    for (const client of this.#clients) {
      if (!client.device || devices.holds(client.device.id) || client.isClosing) continue;
      const hears = client.isWelcomed && listsChange(client.hello?.changes, contractChange('removal-notice'));
      if (hears) client.farewell(removalGraceMs);
      else client.cut('unpaired', 'unpaired');
      this.#gone(client);
    }
    this.#follow();
  }

  /** One change of the listener at a time. */
  #follow(): void {
    this.#reconciled = this.#reconciled
      .then(() => this.#reconcile())
      .catch((error: unknown) => {
        const words = error instanceof Error ? error.message : String(error);
        this.#options.onProblem(`stopped following pairing: ${words}`);
      });
  }

  async #reconcile(): Promise<void> {
    if (this.#isClosed) return;
    const { devices } = this.#options;
    const before = this.listening().join();
    const wanted = devices.any() ? this.#wantedAddresses() : [];
    for (const [address, server] of this.#servers) {
      if (wanted.includes(address)) continue;
      this.#servers.delete(address);
      server.stop();
    }
    for (const address of wanted) {
      if (!this.#servers.has(address)) await this.#listen(address);
    }
    const now = this.listening();
    if (now.join() !== before) this.#listening.tell(now);
  }

  #wantedAddresses(): readonly string[] {
    const { devices, addresses = () => devices.offerTargets(), onProblem } = this.#options;
    const offered = addresses().filter((address) => {
      const isEvery = /^(?:0\.0\.0\.0|\[::\])(?::|$)/.test(address);
      if (isEvery)
        onProblem('not listening: The connection never listens on every address at once. Choose one.');
      // Names lead to addresses that stand here as well.
      return !isEvery && /^(?:\[|[\d.]+:)/.test(address);
    });
    return [...new Set([`127.0.0.1:${devices.port}`, ...offered])];
  }

  async #listen(address: string): Promise<void> {
    const { devices, onProblem } = this.#options;
    const server = new HomeServer({
      identities: [devices.identity()],
      // A list that can't be read says of nobody that they were removed.
      admit: (request) => (devices.isUnreadable ? 503 : devices.admit(shownPin(request)) ? 0 : 401),
      connected: (socket, request) => this.#take(socket, devices.admit(shownPin(request))),
      request: (request, response) => void this.#claim(request, response),
    });
    try {
      const { host, port } = splitDialAddress(address) ?? { host: address, port: devices.port };
      await server.listen(host, port);
      this.#servers.set(address, server);
    } catch (error) {
      server.endAll();
      const isTaken = error instanceof Error && 'code' in error && error.code === 'EADDRINUSE';
      if (isTaken && this.#servers.size === 0) return this.#listenElsewhere();
      // An address of a network that this computer has just left.
      onProblem(`not listening at ${address}: ${error instanceof Error ? error.message : String(error)}`);
    }
  }

  /** Another program has the port: the home takes a free one, which its links and its welcomes name. */
  async #listenElsewhere(): Promise<void> {
    const { devices } = this.#options;
    const free = new HomeServer({
      identities: [],
      admit: () => 404,
      connected: () => {},
      request: () => {},
    });
    const found = await free.listen('127.0.0.1', 0).finally(() => free.endAll());
    devices.port = found;
    await this.#reconcile();
  }

  async #claim(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const answer = (status: number, body: object) => {
      const text = JSON.stringify(body);
      response.writeHead(status, { 'content-type': 'application/json', connection: 'close' }).end(text);
    };
    if (request.headers.origin !== undefined) return answer(403, {});
    if (request.method !== 'POST' || request.url !== CLAIM_PATH) return answer(404, {});
    const claim = await bodyOf(request);
    const { devices } = this.#options;
    const isLoopback = /^(?:::ffff:)?127\.|^::1$/.test(request.socket.remoteAddress ?? '');
    const outcome = devices.claim(claim, { keyPin: shownPin(request), isLoopback });
    answer(outcome.ok ? 200 : 409, outcome);
  }

  #take(socket: WebSocket, device: LinkDevice | undefined): void {
    const client = new LinkClient(socket, {
      ...{ device, now: this.#options.now, pingMs: this.#options.pingMs ?? PING_MS },
      heard: (from, frame) => this.#hear(from, frame),
      ended: (from) => {
        this.#clients.delete(from);
        for (const { client: asked, answer } of this.#orders.values()) {
          if (asked === from) answer.reject(new DeviceOutOfReachError());
        }
        this.#gone(from);
      },
    });
    this.#clients.add(client);
  }

  #hear(client: LinkClient, frame: ClientFrame): void {
    if (frame.t === 'hello') {
      if (client.hello) client.cut('protocol', 'a second hello');
      else this.#greet(client, frame);
      return;
    }
    if (!client.isWelcomed) client.cut('protocol', 'no hello yet');
    else if (frame.t === 'invoke') void this.#answer(client, frame);
    else if (frame.t === 'leave') this.#leave(client);
    else this.#ordered(client, frame);
  }

  #ordered(client: LinkClient, frame: Extract<ClientFrame, { t: 'result' }>): void {
    const order = this.#orders.get(frame.id);
    // Only whoever was asked can answer.
    if (order?.client !== client) return;
    if (frame.ok) order.answer.resolve(frame.value);
    else order.answer.reject(new Error(frame.error));
  }

  #greet(client: LinkClient, hello: Extract<ClientFrame, { t: 'hello' }>): void {
    const { devices, name, protocolVersion = PROTOCOL_VERSION, viewFloor = VIEW_FLOOR } = this.#options;
    const { device } = client;
    const role = client.isLocal ? 'view' : roleOf(device?.kind, hello.as);
    if (!role) {
      client.cut('protocol', 'it was paired for something else');
      return;
    }
    client.hello = hello;
    client.role = role;
    if (device && hello.system) devices.noteSystem(device.id, hello.system);
    const isPhone = hello.system?.system === 'ios';
    const worksHere = role === 'work' && takesWork(hello.protocolVersion, protocolVersion);
    const kind = client.isLocal ? 'local' : role === 'work' ? 'work' : isPhone ? 'phone' : 'view';
    const reaches =
      hello.viewFloor !== undefined &&
      speaksSince(hello.protocolVersion, protocolVersion) &&
      hello.viewFloor <= Number(protocolVersion.split('.')[0]);
    client.access =
      reaches && role === 'view'
        ? 'full'
        : contractAccess({ version: hello.protocolVersion, kind }, { version: protocolVersion, viewFloor });
    const missed = role === 'view' ? this.#journal.after(hello.cursor) : [];
    client.isWelcomed = true;
    client.send({
      ...{ t: 'welcome', protocolVersion, epoch: this.#journal.epoch, seq: this.#journal.seq },
      ...{ catchUp: missed ? 'replay' : 'reload', access: client.access, changes: CONTRACT_CHANGES.names },
      ...{ addresses: devices.offerTargets(), name: name() },
      ...(role === 'work' && { takesWork: worksHere, onHomeMac: device?.onThisMac ?? false }),
    });
    if (role === 'view') for (const push of missed ?? []) client.send(pushFrame(push));
    if (!device) return;
    const contacts = role === 'work' ? this.#workContacts : this.#viewContacts;
    contacts.tell({ deviceId: device.id, contact: 'in-reach' });
  }

  #gone(client: LinkClient): void {
    const { device, role, isWelcomed } = client;
    if (!device || !role || !isWelcomed || client.isToldGone) return;
    client.isToldGone = true;
    const isStill = role === 'work' ? this.inReach(device.id) : this.viewInReach(device.id);
    if (isStill) return;
    const contacts = role === 'work' ? this.#workContacts : this.#viewContacts;
    contacts.tell({ deviceId: device.id, contact: 'gone' });
  }

  async #answer(client: LinkClient, frame: Extract<ClientFrame, { t: 'invoke' }>): Promise<void> {
    const { id, channel, args } = frame;
    const { device, hello } = client;
    try {
      const refusal = this.#refusalOf(client, channel, args);
      if (refusal !== undefined) throw new Error(refusal);
      const actor: CoreActor =
        client.role === 'work' && device
          ? { kind: 'device', deviceId: device.id }
          : {
              kind: 'captain',
              ...(device && {
                ...{ view: device.id, viewVersion: hello?.protocolVersion ?? '' },
                viewChanges: hello?.changes ?? [],
              }),
            };
      const value = await this.#options.dispatch(channel, args, actor);
      client.send({ t: 'result', id, ok: true, value: value ?? null });
    } catch (error) {
      client.send({
        t: 'result',
        id,
        ok: false,
        error: error instanceof Error ? error.message : String(error),
      });
    }
  }

  #refusalOf(client: LinkClient, channel: string, args: readonly unknown[]): string | undefined {
    if (client.role === 'work' || !isInvokeChannel(channel)) return;
    const isChange = declarationOf(channel).effect === 'change';
    if (!isChange) return;
    if (this.#hold !== undefined && channel !== START_HERE) return this.#hold;
    if (client.access === 'full') return;
    const { protocolVersion = PROTOCOL_VERSION } = this.#options;
    const { protocolVersion: theirs, changes } = client.hello ?? {};
    const isPlainMessage = channel === ('amx:converse' satisfies ChangingChannel) && args.length === 1;
    if (isPlainMessage && homeHearsWhileReading(theirs, changes)) return;
    return `This window only reads from a home on ${protocolVersion} until it is updated.`;
  }

  #leave(client: LinkClient): void {
    const { device } = client;
    if (!device) {
      client.cut('protocol', 'nothing to leave');
      return;
    }
    try {
      this.#options.devices.remove(device.id);
    } catch (error) {
      this.#options.onProblem(
        `a device could not leave: ${error instanceof Error ? error.message : String(error)}`,
      );
    }
  }

  #push(channel: string, payload: unknown): void {
    if (!PUSHES.has(channel)) return;
    if (OWN_PUSHES.has(channel)) {
      for (const client of this.#views()) if (client.isLocal) client.send({ t: 'live', channel, payload });
      return;
    }
    // Whoever asked for the page hears of it first; it never opens on every computer at once.
    if (ONE_WINDOW_PUSHES.has(channel)) {
      this.#views().at(-1)?.send({ t: 'live', channel, payload });
      return;
    }
    const frame = pushFrame(this.#journal.add(channel, payload));
    for (const client of this.#views()) {
      try {
        client.send(frame);
      } catch (error) {
        throwLater(error);
      }
    }
  }
}

const PUSHES: ReadonlySet<string> = new Set(PUSH_CHANNELS);
/** What ends the hold itself. */
const START_HERE: string = 'amx:home-move:start-here';

function roleOf(
  kind: LinkDevice['kind'] | undefined,
  as: 'view' | 'work' | undefined,
): 'view' | 'work' | undefined {
  if (kind === 'mac') return as ?? 'view';
  return as === undefined || as === kind ? kind : undefined;
}

async function bodyOf(request: IncomingMessage): Promise<unknown> {
  const pieces: Buffer[] = [];
  let size = 0;
  try {
    for await (const piece of request) {
      size += piece.length;
      if (size > CLAIM_BYTES) return;
      pieces.push(piece);
    }
    return JSON.parse(Buffer.concat(pieces).toString('utf8'));
  } catch {
    return;
  }
}
