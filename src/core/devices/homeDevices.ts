import { z } from 'zod';
import { devicesNotListening, devicesUnknown, devicesWorkSlow } from '../../shared/i18n/messages.ts';
import type { DeviceView } from '../../shared/records/device.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import { deviceLabel } from '../../shared/words/deviceWords.ts';
import { currentActor } from '../actor.ts';
import type { RecordFile } from '../common/recordFile.ts';
import { settledWithin } from '../common/settledWithin.ts';
import type { CoreEventSink } from '../events.ts';
import type { DeviceLink } from './deviceLink.ts';
import type { DevicePairing, Invite, InviteRequest, JoinedFrom } from './devicePairing.ts';

export interface HomeDevicesOptions {
  readonly pairing: DevicePairing;
  readonly link: DeviceLink;
  readonly emit: CoreEventSink;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly now: () => number;
  readonly seen: RecordFile<SeenDevices>;
  readonly dropMs?: typeof DROP_MS;
}

/** When each device was last in reach, by its id. */
export const seenSchema = z.record(z.string(), z.int());
type SeenDevices = z.infer<typeof seenSchema>;

/** A computer of the captain's, and which version of the app runs there. */
export interface ComputerVersion {
  readonly id: string;
  readonly name: string;
  readonly role: string;
  readonly connected: boolean;
  readonly version: string | null;
}

export interface Drop {
  /** The device goes whatever is lost with it. */
  readonly isForced: boolean;
}

/** How long a device may take to hand over what is there, and how long one that goes in any case. */
const DROP_MS = { asked: 2 * 60_000, forced: 10_000 };

/** Has to end well before a device goes; its refusal keeps the device, unless the captain gives up what is there. */
export type BeforeDrop = (device: DeviceView, drop: Drop) => Promise<void>;

/** The computers and phones that belong to this home. Every window hears the whole list after each change. */
export class HomeDevices {
  readonly #options: HomeDevicesOptions;
  readonly #seenAt: Map<string, number>;
  readonly #beforeDrop: BeforeDrop[] = [];
  #told = '[]';

  constructor(options: HomeDevicesOptions) {
    this.#options = options;
    const { pairing, link, now, seen } = options;
    this.#seenAt = new Map(Object.entries(seen.read()));
    this.#told = JSON.stringify(this.list());
    pairing.subscribe(() => this.#tell());
    link.onWorkDevice(({ deviceId }) => pairing.noteWork(deviceId));
    for (const follow of [link.onViewDevice, link.onWorkDevice]) {
      follow(({ deviceId }) => {
        this.#seenAt.set(deviceId, now());
        this.#keepSeen();
        this.#tell();
      });
    }
  }

  list(): DeviceView[] {
    const { pairing, link } = this.#options;
    return pairing.list().map((device) => {
      const controlling = link.viewInReach(device.id);
      const inReach = controlling || link.inReach(device.id);
      const seenAt = this.#seenAt.get(device.id);
      return { ...device, inReach, controlling, ...(seenAt !== undefined && { seenAt }) };
    });
  }

  /** Which version each of them runs. What isn't connected says nothing. */
  versions(): readonly ComputerVersion[] {
    const running = this.#options.link.runningVersions();
    return this.list().flatMap(({ id, name, kind }): readonly ComputerVersion[] => {
      const there = running.filter(({ deviceId }) => deviceId === id);
      if (there.length === 0) return [{ id, name, role: kind, connected: false, version: null }];
      return there.map(({ role, version }) => ({ id, name, role, connected: true, version }));
    });
  }

  /** Makes a link, and answers it once the home listens for whoever takes it. */
  async invite(request: InviteRequest): Promise<Invite> {
    const { pairing, link } = this.#options;
    const actor = currentActor();
    const madeBy = actor?.kind === 'captain' ? actor.view : undefined;
    const make = () => pairing.invite(request, { madeBy });
    const { port } = pairing;
    const invite = make();
    const listening = await link.listening();
    if (listening.length === 0) {
      pairing.stop(invite.id);
      throw new Error(devicesNotListening());
    }
    if (pairing.port === port) return invite;
    // Another program had the port that this link names.
    pairing.stop(invite.id);
    return make();
  }

  stopInvite(id: string): void {
    this.#options.pairing.stop(id);
  }

  /** Cuts a device off. It hears and asks nothing more by the time this answers. */
  async remove(id: string, drop: Drop = { isForced: false }): Promise<DeviceView> {
    const { link } = this.#options;
    // While its work comes home, nobody who has that computer may control this one.
    const letBack = link.inReach(id) ? link.holdViews(id) : () => {};
    try {
      return await this.#drop(id, drop);
    } finally {
      letBack();
    }
  }

  async #drop(id: string, drop: Drop): Promise<DeviceView> {
    const { pairing } = this.#options;
    const device = this.list().find((one) => one.id === id);
    if (!device) throw new Error(devicesUnknown());
    for (const before of this.#beforeDrop) await this.#mayDrop(before(device, drop), device, drop);
    if (pairing.holds(id)) pairing.remove(id, { farewell: true });
    if (this.#seenAt.delete(id)) this.#keepSeen();
    return device;
  }

  /** A device goes by itself. */
  async leave(id: string): Promise<void> {
    const { kind, name } = await this.#drop(id, { isForced: false });
    this.#options.broadcastEvent({ type: 'device_left', deviceId: id, kind, name });
  }

  /** Has something end well before any device goes. */
  beforeDrop(before: BeforeDrop): void {
    this.#beforeDrop.push(before);
  }

  joined(device: DeviceView, { found, again }: JoinedFrom): void {
    const { id, name, kind, user, onThisMac } = device;
    this.#options.broadcastEvent({
      ...{ type: 'device_joined', deviceId: id, name, kind },
      ...(user !== undefined && { user }),
      ...(onThisMac && { onThisMac }),
      ...(found && { found }),
      ...(again && { again }),
    });
  }

  /** Whoever has a stolen computer could have it answer nothing. What waits for it fails once it is cut off. */
  async #mayDrop(before: Promise<void>, device: DeviceView, { isForced }: Drop): Promise<void> {
    const { asked, forced } = this.#options.dropMs ?? DROP_MS;
    const ended = before.then(() => true);
    if (!isForced) {
      if (!(await settledWithin(ended, asked)))
        throw new Error(devicesWorkSlow({ device: deviceLabel(device) }));
      return;
    }
    await settledWithin(ended, forced).catch((error: unknown) => {
      console.error(`[devices] ${device.id} goes without what was to come first:`, error);
    });
  }

  #keepSeen(): void {
    const { pairing, seen } = this.#options;
    try {
      seen.write(Object.fromEntries([...this.#seenAt].filter(([id]) => pairing.holds(id))));
    } catch (error) {
      console.error('[devices] when a device was last seen was not kept:', error);
    }
  }

  #tell(): void {
    const list = this.list();
    const text = JSON.stringify(list);
    // A link that was made or ended changes no device.
    if (text === this.#told) return;
    this.#told = text;
    this.#options.emit('amx:devices:list', list);
  }
}
