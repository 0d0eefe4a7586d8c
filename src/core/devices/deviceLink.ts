import { Listeners } from '../common/listeners.ts';
import type { HomeConnection } from '../connection/homeConnection.ts';
import {
  DeviceOutOfReachError,
  type WorkDeviceContact,
  type WorkDevices,
  type WorkVersion,
} from '../connection/workLink.ts';

/** What the home's services ask of its end of the link. */
export type ConnectedHome = Pick<
  HomeConnection,
  | 'ask'
  | 'inReach'
  | 'version'
  | 'onWorkDevice'
  | 'onViewDevice'
  | 'viewInReach'
  | 'liveToView'
  | 'settled'
  | 'listening'
>;

/**
 * The way of the home's services to other computers. The program that holds the core connects it once it listens; until
 * then, and in a program that never does, no computer is in reach.
 */
export class DeviceLink implements WorkDevices {
  readonly #workContacts = new Listeners<[WorkDeviceContact]>();
  readonly #viewContacts = new Listeners<[WorkDeviceContact]>();
  #home: ConnectedHome | undefined;

  readonly onWorkDevice = this.#workContacts.subscribe;
  readonly onViewDevice = this.#viewContacts.subscribe;

  connect(home: ConnectedHome): void {
    this.#home = home;
    home.onWorkDevice(this.#workContacts.tell);
    home.onViewDevice(this.#viewContacts.tell);
  }

  get isConnected(): boolean {
    return this.#home !== undefined;
  }

  ask(...order: Parameters<WorkDevices['ask']>): Promise<unknown> {
    return this.#home?.ask(...order) ?? Promise.reject(new DeviceOutOfReachError());
  }

  inReach(deviceId: string): boolean {
    return this.#home?.inReach(deviceId) ?? false;
  }

  viewInReach(deviceId: string): boolean {
    return this.#home?.viewInReach(deviceId) ?? false;
  }

  version(deviceId: string): WorkVersion | undefined {
    return this.#home?.version(deviceId);
  }

  liveToView(...sent: Parameters<ConnectedHome['liveToView']>): boolean {
    return this.#home?.liveToView(...sent) ?? false;
  }

  /** Resolves once the home listens for whoever is paired, with where it does. */
  async listening(): Promise<readonly string[]> {
    await this.#home?.settled();
    return this.#home?.listening() ?? [];
  }
}
