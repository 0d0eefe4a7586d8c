import { devicesNotListening, devicesUnknown } from '../../shared/i18n/messages.ts';
import type { DeviceView } from '../../shared/records/device.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import { currentActor } from '../actor.ts';
import type { CoreEventSink } from '../events.ts';
import type { DeviceLink } from './deviceLink.ts';
import type { DevicePairing, Invite, InviteRequest, JoinedFrom } from './devicePairing.ts';

export interface HomeDevicesOptions {
  readonly pairing: DevicePairing;
  readonly link: DeviceLink;
  readonly emit: CoreEventSink;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly now: () => number;
}

/** Has to end well before a device goes; its refusal keeps the device. */
export type BeforeDrop = (device: DeviceView) => Promise<void>;

/** The computers and phones that belong to this home. Every window hears the whole list after each change. */
export class HomeDevices {
  readonly #options: HomeDevicesOptions;
  readonly #seenAt = new Map<string, number>();
  readonly #beforeDrop: BeforeDrop[] = [];
  #told = '[]';

  constructor(options: HomeDevicesOptions) {
    this.#options = options;
    const { pairing, link, now } = options;
    this.#told = JSON.stringify(this.list());
    pairing.subscribe(() => this.#tell());
    for (const follow of [link.onViewDevice, link.onWorkDevice]) {
      follow(({ deviceId }) => {
        this.#seenAt.set(deviceId, now());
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
  async remove(id: string): Promise<DeviceView> {
    const { pairing } = this.#options;
    const device = this.list().find((one) => one.id === id);
    if (!device) throw new Error(devicesUnknown());
    for (const before of this.#beforeDrop) await before(device);
    if (pairing.holds(id)) pairing.remove(id);
    this.#seenAt.delete(id);
    return device;
  }

  /** A device goes by itself. */
  async leave(id: string): Promise<void> {
    const { kind, name } = await this.remove(id);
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

  #tell(): void {
    const list = this.list();
    const text = JSON.stringify(list);
    // A link that was made or ended changes no device.
    if (text === this.#told) return;
    this.#told = text;
    this.#options.emit('amx:devices:list', list);
  }
}
