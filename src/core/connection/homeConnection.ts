import type { Writable } from 'node:stream';
import type { WebSocket } from 'ws';
import { errorWords } from '../../shared/common/errorWords.ts';
import { isRecord } from '../../shared/common/isRecord.ts';
import { CONTRACT_CHANGES, contractChange, listsChange } from '../../shared/contract/contractChanges.ts';
import { contractAccess, homeHearsWhileReading, takesWork } from '../../shared/contract/gates.ts';
import { PROTOCOL_VERSION, speaksSince, VIEW_FLOOR } from '../../shared/contract/version.ts';
import { linkReadsOnly } from '../../shared/i18n/messages.ts';
import { type ChangingChannel, declarationOf, isInvokeChannel } from '../../shared/ipc.ts';
import type { ClientFrame } from '../../shared/link/frames.ts';
import { type BrowserViewer, type CoreActor, currentActor } from '../actor.ts';
import { Listeners } from '../common/listeners.ts';
import { settledWithin } from '../common/settledWithin.ts';
import type { CoreEventBus } from '../events.ts';
import { HomeListener, type HomeListenerOptions, type ListenerDevices } from './homeListener.ts';
import { LinkClient, type LinkDevice } from './linkClient.ts';
import { pictureLine } from './pictureLine.ts';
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
/** The line broke: the other end agreed to no end. */
const BROKEN = 1006;
const REMOVAL_NOTICE = contractChange('removal-notice');

/** What the link needs of the paired devices. */
export interface LinkDevices extends ListenerDevices {
  holds(id: string): boolean;
  /** A device that was removed knows it now. */
  heardRemoval(id: string): void;
  noteSystem(id: string, said: { readonly system: string; readonly chip?: string | undefined }): void;
  subscribe(listener: () => void): () => void;
  readonly homeNumber: number;
}

export type LinkDispatch = (
  channel: string,
  args: readonly unknown[],
  actor: CoreActor,
  viewer?: BrowserViewer,
) => Promise<unknown>;

export interface HomeConnectionOptions extends Omit<HomeListenerOptions, 'connected'> {
  readonly dispatch: LinkDispatch;
  readonly events: Pick<CoreEventBus, 'subscribe'>;
  readonly devices: LinkDevices;
  /** Takes a device off the list that goes by itself. */
  readonly leave: (deviceId: string) => Promise<void>;
  readonly name: () => string;
  readonly now: () => number;
  readonly pingMs?: number;
  readonly removalGraceMs?: number;
  readonly journal?: JournalBounds;
  readonly protocolVersion?: string;
  readonly viewFloor?: number;
}

/** For this computer's own windows alone: what its program does, and what each computer's window keeps as its own. */
const OWN_PUSHES: ReadonlySet<string> = new Set([
  'amx:own-window:ask',
  'amx:presence:dock',
  'amx:settings:key-reminders',
  'amx:window:captain-on-phone',
]);
/** They open a page, so only one window gets them, and none later on. */
const ONE_WINDOW_PUSHES: ReadonlySet<string> = new Set(['amx:app:open-page', 'amx:app:sign-in-page']);
/** What ends the hold itself. */
const START_HERE: string = 'amx:home-move:start-here';

/** What a device that is in reach said of the app that it runs. */
export interface RunningDeviceVersion {
  readonly deviceId: string;
  readonly role: 'view' | 'work';
  readonly version: string | null;
}

export interface LiveSend {
  /** Only windows that listed this change of the contract. */
  readonly change?: string;
  /** The one that was used last. */
  readonly one?: boolean;
}

/**
 * The home's end of every connection. It listens only while somebody could come, lets in none but paired keys, and cuts a
 * removed device off in the very call that removes it.
 */
export class HomeConnection implements WorkDevices {
  readonly #options: HomeConnectionOptions;
  readonly #journal: PushJournal;
  readonly #listener: HomeListener;
  readonly #clients = new Set<LinkClient>();
  readonly #workContacts = new Listeners<[WorkDeviceContact]>();
  readonly #viewContacts = new Listeners<[WorkDeviceContact]>();
  readonly #orders = new Map<number, { client: LinkClient; answer: PromiseWithResolvers<unknown> }>();
  readonly #stops: readonly (() => void)[];
  #orderCount = 0;
  #hadClient = false;
  #hold: string | undefined;
  /** The devices that are being removed, whose windows are kept out already. */
  readonly #heldViews = new Set<string>();

  constructor(options: HomeConnectionOptions) {
    this.#options = options;
    this.#journal = new PushJournal(options.journal);
    this.#listener = new HomeListener({
      ...options,
      connected: (socket, stream, device) => this.#take(socket, stream, device),
    });
    this.#stops = [
      options.events.subscribe((channel, payload) => this.#push(channel, payload)),
      options.devices.subscribe(() => this.#devicesChanged()),
    ];
    this.follow();
  }

  readonly onWorkDevice = this.#workContacts.subscribe;
  readonly onViewDevice = this.#viewContacts.subscribe;

  /** Resolves once the listener fits what is paired. */
  settled(): Promise<void> {
    return this.#listener.settled();
  }

  listening(): readonly string[] {
    return this.#listener.listening();
  }

  /** Looks again where this computer can be reached: it may have changed its network. */
  follow(): void {
    this.#listener.follow();
  }

  /** Refuses what a view would change, with these words, until it is called with none. */
  hold(words: string | undefined): void {
    this.#hold = words;
  }

  /** Cuts off a device's windows, and lets none of them back until what this answers is called. */
  holdViews(deviceId: string): () => void {
    this.#heldViews.add(deviceId);
    for (const client of this.#views()) if (client.device?.id === deviceId) client.cut('behind', 'held');
    return () => this.#heldViews.delete(deviceId);
  }

  /** Lets somebody in whose connection was checked elsewhere, such as this computer's own window. */
  adopt(socket: WebSocket, stream?: Writable): void {
    this.#take(socket, stream, undefined);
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

  /** Each version that runs on another computer now, once for each part that it plays. */
  runningVersions(): readonly RunningDeviceVersion[] {
    const running = [...this.#clients].flatMap(({ isOpen, device, role, hello }) => {
      if (!isOpen || !device || !role) return [];
      const version = hello?.appVersion ?? null;
      return [[`${device.id} ${role} ${version}`, { deviceId: device.id, role, version }] as const];
    });
    return [...new Map(running).values()];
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

  /** Sends something for now alone to a device's windows. Answers whether any got it. */
  liveToView(deviceId: string, channel: string, payload: unknown, { change, one }: LiveSend = {}): boolean {
    const windows = this.#views().filter(
      ({ device, hello }) =>
        device?.id === deviceId && (change === undefined || listsChange(hello?.changes, change)),
    );
    const chosen = one ? windows.slice(-1) : windows;
    for (const client of chosen) client.send({ t: 'live', channel, payload });
    return chosen.length > 0;
  }

  /** Says goodbye to every device, and waits for none longer than a moment. */
  async close(): Promise<void> {
    for (const stop of this.#stops) stop();
    await this.#listener.stop();
    const left = [...this.#clients];
    for (const client of left) client.cut('closing', 'the home is closing');
    await settledWithin(Promise.all(left.map(({ ended }) => ended)), CLOSING_GRACE_MS);
    for (const client of this.#clients) client.terminate();
    this.#listener.endAll();
  }

  /** The windows, the one that was used last at the end. */
  #views(): readonly LinkClient[] {
    return [...this.#clients]
      .filter((client) => client.isOpen && client.role === 'view')
      .toSorted((one, other) => one.usedAt - other.usedAt);
  }

  #workClient(deviceId: string): LinkClient | undefined {
    return [...this.#clients].findLast(
      (client) => client.isOpen && client.role === 'work' && client.device?.id === deviceId,
    );
  }

  #devicesChanged(): void {
    const { devices, removalGraceMs = REMOVAL_GRACE_MS } = this.#options;
    for (const client of this.#clients) {
      const { device } = client;
      if (!device || devices.holds(device.id) || client.isClosing) continue;
      // A window that was held off has yet to hear it when it dials.
      if (client.isWelcomed && !this.#heldViews.has(device.id)) {
        void client.ended.then((code) => code !== BROKEN && devices.heardRemoval(device.id));
      }
      const hears = client.isWelcomed && listsChange(client.hello?.changes, REMOVAL_NOTICE);
      if (hears) client.farewell(removalGraceMs);
      else client.cut('unpaired', 'unpaired');
      this.#gone(client);
    }
    this.follow();
  }

  #take(socket: WebSocket, stream: Writable | undefined, device: LinkDevice | undefined): void {
    const client = new LinkClient(socket, {
      ...{ device, stream, now: this.#options.now, pingMs: this.#options.pingMs ?? PING_MS },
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
    this.#hadClient = true;
  }

  #hear(client: LinkClient, frame: ClientFrame): void {
    if (frame.t === 'hello') {
      if (client.hello) client.cut('protocol', 'a second hello');
      else this.#greet(client, frame);
      return;
    }
    if (!client.isWelcomed) client.cut('protocol', 'no hello yet');
    else if (frame.t === 'invoke') void this.#answer(client, frame);
    else if (frame.t === 'leave') void this.#leave(client);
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
    const { devices, name, protocolVersion = PROTOCOL_VERSION } = this.#options;
    const { device } = client;
    const role = client.isLocal ? 'view' : roleOf(device?.kind, hello.as);
    if (!role) {
      client.cut('protocol', 'it was paired for something else');
      return;
    }
    if (role === 'view' && device && this.#heldViews.has(device.id)) {
      client.cut('behind', 'held');
      return;
    }
    client.hello = hello;
    client.role = role;
    if (role === 'view') client.viewer = pictureLine(client);
    if (device && hello.system) devices.noteSystem(device.id, hello.system);
    client.access = this.#accessOf(client, hello);
    const missed = role === 'view' ? this.#journal.after(hello.cursor) : [];
    client.isWelcomed = true;
    client.usedAt = this.#options.now();
    client.send({
      ...{ t: 'welcome', protocolVersion, epoch: this.#journal.epoch, seq: this.#journal.seq },
      ...{ catchUp: missed ? 'replay' : 'reload', access: client.access, changes: CONTRACT_CHANGES.names },
      ...{ addresses: devices.offerTargets(), name: name(), homeNumber: devices.homeNumber },
      ...(role === 'work' && {
        takesWork: takesWork(hello.protocolVersion, protocolVersion),
        onHomeMac: device?.onThisMac ?? false,
      }),
    });
    for (const push of missed ?? []) client.send(pushFrame(push));
    if (!device) return;
    const contacts = role === 'work' ? this.#workContacts : this.#viewContacts;
    contacts.tell({ deviceId: device.id, contact: 'in-reach' });
  }

  #accessOf(client: LinkClient, hello: Extract<ClientFrame, { t: 'hello' }>): 'full' | 'read' {
    const { protocolVersion = PROTOCOL_VERSION, viewFloor = VIEW_FLOOR } = this.#options;
    const isView = client.role === 'view';
    const reaches =
      hello.viewFloor !== undefined &&
      speaksSince(hello.protocolVersion, protocolVersion) &&
      hello.viewFloor <= Number(protocolVersion.split('.')[0]);
    if (isView && reaches) return 'full';
    const shown = hello.system?.system === 'ios' ? 'phone' : 'view';
    const kind = client.isLocal ? 'local' : isView ? shown : 'work';
    return contractAccess({ version: hello.protocolVersion, kind }, { version: protocolVersion, viewFloor });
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
    // Windows read by themselves whenever something changes.
    if (isChange(channel)) client.usedAt = this.#options.now();
    try {
      const refusal = this.#refusalOf(client, channel, args);
      if (refusal !== undefined) throw new Error(refusal);
      const value = await this.#options.dispatch(channel, args, actorOf(client), client.viewer);
      client.send({ t: 'result', id, ok: true, value: value ?? null });
    } catch (error) {
      client.send({ t: 'result', id, ok: false, error: errorWords(error) });
    }
  }

  #refusalOf(client: LinkClient, channel: string, args: readonly unknown[]): string | undefined {
    if (client.role === 'work' || !isChange(channel)) return;
    if (this.#hold !== undefined && channel !== START_HERE) return this.#hold;
    if (client.access === 'full') return;
    const { protocolVersion = PROTOCOL_VERSION } = this.#options;
    const { protocolVersion: theirs, changes } = client.hello ?? {};
    if (saysWordsAlone(channel, args) && homeHearsWhileReading(theirs, changes)) return;
    return linkReadsOnly({ version: protocolVersion });
  }

  async #leave(client: LinkClient): Promise<void> {
    const { device } = client;
    if (!device) {
      client.cut('protocol', 'nothing to leave');
      return;
    }
    try {
      await this.#options.leave(device.id);
    } catch (error) {
      this.#options.onProblem(`a device could not leave: ${errorWords(error)}`);
    }
  }

  #push(channel: string, payload: unknown): void {
    if (OWN_PUSHES.has(channel)) {
      for (const client of this.#views()) if (client.isLocal) client.send({ t: 'live', channel, payload });
      return;
    }
    if (ONE_WINDOW_PUSHES.has(channel)) {
      const views = this.#views();
      const actor = currentActor();
      // This computer's own window stands on no list, and asks as no view.
      const asker = actor?.kind === 'captain' && views.findLast(({ device }) => device?.id === actor.view);
      (asker || views.at(-1))?.send({ t: 'live', channel, payload });
      return;
    }
    // Nobody could come back for what was missed before anybody was here.
    if (!this.#hadClient && !this.#options.devices.any()) {
      this.#journal.skip();
      return;
    }
    const frame = pushFrame(this.#journal.add(channel, payload));
    for (const client of this.#clients) if (client.isOpen && client.role === 'view') client.send(frame);
  }
}

/** What a view that only reads may say all the same. */
function saysWordsAlone(channel: string, [turn, ...more]: readonly unknown[]): boolean {
  if (channel !== ('amx:converse' satisfies ChangingChannel) || more.length > 0) return false;
  return !isRecord(turn) || !['files', 'images', 'notes', 'replaces'].some((field) => field in turn);
}

function actorOf({ role, device, hello }: LinkClient): CoreActor {
  if (!device) return { kind: 'captain' };
  if (role === 'work') return { kind: 'device', deviceId: device.id };
  const { protocolVersion = '', changes = [] } = hello ?? {};
  return { kind: 'captain', view: device.id, viewVersion: protocolVersion, viewChanges: changes };
}

function isChange(channel: string): boolean {
  return isInvokeChannel(channel) && declarationOf(channel).effect === 'change';
}

function roleOf(
  kind: LinkDevice['kind'] | undefined,
  as: 'view' | 'work' | undefined,
): 'view' | 'work' | undefined {
  if (kind === 'mac') return as ?? 'view';
  return as === undefined || as === kind ? kind : undefined;
}
