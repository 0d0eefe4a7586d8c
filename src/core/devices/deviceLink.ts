import { Listeners } from '../common/listeners.ts';
import { settledWithin } from '../common/settledWithin.ts';
import type { HomeConnection, RunningDeviceVersion } from '../connection/homeConnection.ts';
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
  | 'holdViews'
  | 'settled'
  | 'listening'
  | 'runningVersions'
>;

/** A window that has just opened connects its core a moment later. */
const CONNECTED_MS = 3_000;

/**
 * The way of the home's services to other computers. The program that holds the core connects it once it listens; until
 * then, and in a program that never does, no computer is in reach.
 */
export class DeviceLink implements WorkDevices {
  readonly #workContacts = new Listeners<[WorkDeviceContact]>();
  readonly #viewContacts = new Listeners<[WorkDeviceContact]>();
  readonly #connected = Promise.withResolvers<void>();
  #home: ConnectedHome | undefined;

  readonly onWorkDevice = this.#workContacts.subscribe;
  readonly onViewDevice = this.#viewContacts.subscribe;

  connect(home: ConnectedHome): void {
    this.#home = home;
    this.#connected.resolve();
    home.onWorkDevice(this.#workContacts.tell);
    home.onViewDevice(this.#viewContacts.tell);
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

  runningVersions(): readonly RunningDeviceVersion[] {
    return this.#home?.runningVersions() ?? [];
  }

  liveToView(...sent: Parameters<ConnectedHome['liveToView']>): boolean {
    return this.#home?.liveToView(...sent) ?? false;
  }

  holdViews(deviceId: string): () => void {
    return this.#home?.holdViews(deviceId) ?? (() => {});
  }

  /** Resolves once the home listens for whoever is paired, with where it does. */
  async listening(): Promise<readonly string[]> {
    await settledWithin(this.#connected.promise, CONNECTED_MS);
    await this.#home?.settled();
    return this.#home?.listening() ?? [];
  }
}
