import { randomBytes, randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { errorWords } from '../../shared/common/errorWords.ts';
import { FIRST_HOME_NUMBER, REMOVED_AFTER } from '../../shared/link/frames.ts';
import {
  buildPairingLink,
  CONNECTION_PORT,
  PAIRING_LINK_ALSO_MAX,
  PAIRING_LINK_MS,
} from '../../shared/link/pairingLink.ts';
import {
  type DeviceKind,
  type DeviceView,
  deviceKindSchema,
  deviceNameSchema,
} from '../../shared/records/device.ts';
import { Listeners } from '../common/listeners.ts';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { RecordFile } from '../common/recordFile.ts';
import { type KeyIdentity, loadOrCreateHomeIdentity } from '../connection/keyIdentity.ts';
import { type Interfaces, privateTargets } from './dialTargets.ts';

const pairedSchema = z.object({
  id: z.string(),
  kind: deviceKindSchema,
  name: z.string(),
  pairedAt: z.number(),
  /** The pin of the key that the device showed when it joined. */
  keyPin: z.string(),
  user: z.string().optional(),
  onThisMac: z.boolean().optional(),
  remoteLogin: z.string().optional(),
  runsWork: z.boolean().optional(),
});
type PairedDevice = z.infer<typeof pairedSchema>;
/** A device that was removed, and may not know it yet. */
const farewellSchema = z.object({ id: z.string(), keyPin: z.string(), at: z.number() });
type Farewell = z.infer<typeof farewellSchema>;
const listSchema = z.object({
  version: z.literal(1),
  devices: z.array(pairedSchema),
  farewells: z.array(farewellSchema).default([]),
});
/** So long the home listens for a removed device alone, which would else look for its home for ever. */
const FAREWELL_MS = 30 * 24 * 60 * 60_000;

/** Where devices know this home: the port in every grant, and which home of its record it is. */
const placeSchema = z.object({
  port: z.int().min(1).max(65_535).optional(),
  homeNumber: z.int().positive().optional(),
});

const systemSchema = z.object({ system: z.string().max(32), chip: z.string().max(32).optional() });
const systemsSchema = z.record(z.string(), systemSchema);
export type DeviceSystem = z.infer<typeof systemSchema>;

/** Whose work it will be on that computer: a user by number, or on Windows by their security identifier. */
const userSchema = z.union([
  z.strictObject({ name: z.string().min(1).max(256), uid: z.int().nonnegative() }),
  z.strictObject({ name: z.string().min(1).max(256), sid: z.string().min(1).max(256) }),
]);
const claimSchema = z.object({
  code: z.string(),
  kind: deviceKindSchema,
  name: deviceNameSchema,
  user: userSchema.optional(),
  /** It joined from its window. */
  window: z.boolean().optional(),
  system: z.string().max(32).optional(),
  again: z.boolean().optional(),
});

export const CLAIM_REFUSALS = [
  'malformed',
  'unknown',
  'used',
  'expired',
  'kind',
  'same-user',
  'paired',
] as const;
export type ClaimRefusal = (typeof CLAIM_REFUSALS)[number];

export type ClaimAnswer =
  | { readonly ok: true; readonly grant: { readonly deviceId: string; readonly kind: DeviceKind } }
  | { readonly ok: false; readonly refused: ClaimRefusal };

/** What a connection shows of whoever made it. */
export interface ShownPeer {
  readonly keyPin: string | undefined;
  readonly isLoopback: boolean;
}

export interface InviteRequest {
  readonly kind: DeviceKind;
  /** The address that the link names first. */
  readonly at?: string | undefined;
  readonly phone?: boolean;
  /** Whom the join command is for: another account of this computer dials loopback, on whatever network it is. */
  readonly command?: 'another-user' | 'another-mac';
}

export interface InviteOptions {
  readonly remoteLogin?: string;
  readonly via?: 'ssh';
  readonly locality?: 'this-computer' | 'elsewhere';
  /** The device on which the link was asked for: it ends with that device's pairing. */
  readonly madeBy?: string | undefined;
}

export interface Invite {
  readonly id: string;
  readonly kind: DeviceKind;
  readonly expiresAt: number;
  readonly link: string;
}

interface OpenLink extends InviteOptions {
  readonly id: string;
  readonly kind: DeviceKind;
  readonly code: string;
  readonly expiresAt: number;
  readonly stopTimer: () => void;
  deviceId?: string;
}

export interface JoinedFrom {
  readonly found: boolean;
  readonly again: boolean;
  readonly window: boolean;
}

export interface DevicePairingOptions {
  readonly dir: string;
  readonly onProblem: (line: string) => void;
  readonly interfaces: () => Interfaces;
  readonly ownUid: number | undefined;
  readonly now: () => number;
  /** Runs something later, and answers what calls it off. */
  readonly schedule: (ms: number, run: () => void) => () => void;
  /** Told once of each device that joined, when the list holds it. */
  readonly onJoined?: (device: DeviceView, from: JoinedFrom) => void;
  readonly port?: number;
}

/** Who may reach this home: the links that are open, and the devices that joined with one. */
export class DevicePairing {
  readonly #options: DevicePairingOptions;
  readonly #changes = new Listeners<[]>();
  readonly #links = new Map<string, OpenLink>();
  readonly #names = new Set<string>();
  #devices: readonly PairedDevice[] = [];
  #farewells: readonly Farewell[] = [];
  /** How often each removed device was refused in this run, by its id. */
  readonly #refusals = new Map<string, number>();
  /** The list couldn't be read: it is left as it is, and nobody counts as removed. */
  readonly isUnreadable: boolean = false;
  #systems: Readonly<Record<string, DeviceSystem>> | undefined;
  #identity: KeyIdentity | undefined;
  readonly #place: RecordFile<z.infer<typeof placeSchema>>;
  #port: number;
  readonly homeNumber: number;

  constructor(options: DevicePairingOptions) {
    this.#options = options;
    this.#place = new RecordFile(join(options.dir, 'place.json'), placeSchema, {});
    const { port = options.port ?? CONNECTION_PORT, homeNumber = FIRST_HOME_NUMBER } = this.#place.read();
    this.#port = port;
    this.homeNumber = homeNumber;
    const list = readList(this.#listPath);
    if (list) {
      this.#devices = list.devices;
      this.#farewells = list.farewells.filter(({ at }) => options.now() - at < FAREWELL_MS);
    } else {
      this.isUnreadable = true;
      options.onProblem(
        'The list of paired devices cannot be read, so none of them is let in. It was left as it is.',
      );
    }
    this.#systems = readSystems(this.#systemsPath);
    if (!this.#systems) {
      options.onProblem('What each device is cannot be read; Devices names each one a computer.');
    }
  }

  get #listPath(): string {
    return join(this.#options.dir, 'devices.json');
  }

  get #systemsPath(): string {
    return join(this.#options.dir, 'systems.json');
  }

  readonly subscribe = this.#changes.subscribe;

  /** The port that the home really has. Every grant names it, so it stays that one. */
  get port(): number {
    return this.#port;
  }

  set port(port: number) {
    this.#port = port;
    try {
      this.#place.write({ ...this.#place.read(), port });
    } catch (error) {
      this.#options.onProblem(`the port ${port} could not be kept: ${errorWords(error)}`);
    }
  }

  /** Whether any device has a grant. */
  get isPaired(): boolean {
    return this.#devices.length > 0;
  }

  identity(): KeyIdentity {
    this.#identity ??= loadOrCreateHomeIdentity(this.#options.dir);
    return this.#identity;
  }

  /** Opens a link for one device. */
  invite(request: InviteRequest, options: InviteOptions = {}): Invite {
    if (this.isUnreadable) throw new Error('The list of paired devices cannot be read, so none can join.');
    const { madeBy } = options;
    // Its request was on its way while it was removed.
    if (madeBy !== undefined && !this.holds(madeBy)) throw new Error('A removed device makes no link.');
    const { kind, at, command } = request;
    const { now, schedule } = this.#options;
    const targets = this.offerTargets();
    const loopback = `127.0.0.1:${this.port}`;
    const first = at ?? (command === 'another-user' ? loopback : (targets[0] ?? loopback));
    const also = targets.filter((target) => target !== first).slice(0, PAIRING_LINK_ALSO_MAX);
    const [id, code] = [randomUUID(), randomBytes(32).toString('base64url')];
    const expire = () => {
      this.#links.delete(id);
      this.#changes.tell();
    };
    const link: OpenLink = {
      ...options,
      ...{ id, kind, code, expiresAt: now() + PAIRING_LINK_MS, stopTimer: schedule(PAIRING_LINK_MS, expire) },
    };
    this.#links.set(id, link);
    this.#changes.tell();
    const text = buildPairingLink({
      ...{ kind, at: first, also: command === 'another-user' ? [] : also },
      ...{ key: this.identity().pin, code },
      ...(options.via && { via: options.via }),
    });
    return { id, kind, expiresAt: link.expiresAt, link: text };
  }

  /** Closes an open link. One that was used stays known as used. */
  stop(id: string): void {
    const link = this.#links.get(id);
    if (!link || link.deviceId !== undefined) return;
    link.stopTimer();
    this.#links.delete(id);
    this.#changes.tell();
  }

  /** Whether anybody may reach this home, could join it now, or has yet to hear that it was removed. */
  any(): boolean {
    const isMissed = this.#farewells.some(({ at }) => this.#options.now() - at < FAREWELL_MS);
    return this.#devices.length > 0 || isMissed || this.#openLinks().length > 0;
  }

  phoneMayJoin(): boolean {
    return this.#openLinks().some(
      ({ kind, remoteLogin, via }) => kind !== 'work' && remoteLogin === undefined && via === undefined,
    );
  }

  /** Whether a code opens a link for a computer that runs work; it is spent by nothing but a claim. */
  opened({ code }: { readonly code: unknown }): null | 'malformed' | 'unknown' | 'used' | 'expired' | 'kind' {
    if (typeof code !== 'string') return 'malformed';
    const link = this.#linkOf(code);
    if (!link) return 'unknown';
    if (link.deviceId !== undefined) return 'used';
    if (this.#options.now() >= link.expiresAt) return 'expired';
    return link.kind === 'work' ? null : 'kind';
  }

  /** A device joins with a link. Refusals spend nothing; an answer that was lost is given again to the same key. */
  claim(request: unknown, { keyPin, isLoopback }: ShownPeer): ClaimAnswer {
    const { data } = claimSchema.safeParse(request);
    if (!data || keyPin === undefined) return refused('malformed');
    const { kind, name, user, system, again = false, window: fromWindow = false } = data;
    const link = this.#linkOf(data.code);
    if (!link) return refused('unknown');
    const known = this.#devices.find((device) => device.keyPin === keyPin);
    if (link.deviceId !== undefined) {
      return known?.id === link.deviceId ? granted(known) : refused('used');
    }
    if (this.#options.now() >= link.expiresAt) return refused('expired');
    if (kind !== link.kind) return refused('kind');
    const onThisMac = link.locality === undefined ? isLoopback : link.locality === 'this-computer';
    const isOwnUser = user !== undefined && 'uid' in user && user.uid === this.#options.ownUid;
    const runsWork = kind === 'work' || (kind === 'mac' && !fromWindow);
    if (runsWork && onThisMac && isOwnUser) return refused('same-user');
    if (known) {
      if (!again || link.remoteLogin === undefined) return refused('paired');
      this.#save(
        this.#devices.map((one) => (one === known ? { ...one, remoteLogin: link.remoteLogin } : one)),
      );
      this.#spend(link, known.id);
      this.#options.onJoined?.(this.#viewOf(known), { found: true, again: true, window: fromWindow });
      return granted(known);
    }
    const device: PairedDevice = {
      ...{ id: randomUUID(), kind, name, pairedAt: this.#options.now(), keyPin },
      ...(user && { user: user.name }),
      ...(onThisMac && { onThisMac }),
      ...(link.remoteLogin !== undefined && { remoteLogin: link.remoteLogin }),
    };
    this.#save([...this.#devices, device]);
    if (system !== undefined) this.noteSystem(device.id, { system });
    this.#spend(link, device.id);
    const found = link.remoteLogin !== undefined;
    this.#options.onJoined?.(this.#viewOf(device), { found, again: false, window: fromWindow });
    return granted(device);
  }

  // Waits for computers that are added by their address.
  claimedBy(linkId: string): string | undefined {
    return this.#links.get(linkId)?.deviceId;
  }

  /** Whose key that is. */
  admit(
    keyPin: string | undefined,
  ): { readonly id: string; readonly kind: DeviceKind; readonly onThisMac?: boolean } | undefined {
    const device = keyPin === undefined ? undefined : this.#devices.find((one) => one.keyPin === keyPin);
    if (!device) {
      this.#noteRefusal(keyPin);
      return;
    }
    const { id, kind, onThisMac } = device;
    return { id, kind, ...(onThisMac !== undefined && { onThisMac }) };
  }

  holds(id: string): boolean {
    return this.#devices.some((device) => device.id === id);
  }

  list(): readonly DeviceView[] {
    return this.#devices.map((device) => this.#viewOf(device));
  }

  /**
   * Takes a device off the list, and with it the links that it made. By the time this answers it is cut off. With a farewell,
   * one that is away hears of it the next time it dials.
   */
  remove(id: string, { farewell = false }: { readonly farewell?: boolean } = {}): DeviceView {
    const device = this.#devices.find((one) => one.id === id);
    if (!device) throw new Error('No device with that id');
    const view = this.#viewOf(device);
    const { keyPin } = device;
    this.#save(
      this.#devices.filter((one) => one !== device),
      farewell ? [...this.#farewells, { id, keyPin, at: this.#options.now() }] : this.#farewells,
    );
    for (const link of [...this.#links.values()]) {
      if (link.madeBy !== id) continue;
      link.stopTimer();
      this.#links.delete(link.id);
    }
    this.#changes.tell();
    return view;
  }

  /** A device that was removed knows it now. */
  heardRemoval(id: string): void {
    const left = this.#farewells.filter((farewell) => farewell.id !== id);
    if (left.length === this.#farewells.length) return;
    try {
      this.#save(this.#devices, left);
    } catch (error) {
      this.#options.onProblem(`a removed device is still waited for: ${errorWords(error)}`);
      return;
    }
    this.#changes.tell();
  }

  /** What a device said it is. */
  noteSystem(id: string, { system, chip }: DeviceSystem): void {
    if (!this.#systems) return;
    const known = this.#systems[id];
    if (known?.system === system && known.chip === chip) return;
    const left = Object.entries(this.#systems).filter(([device]) => this.holds(device));
    this.#systems = { ...Object.fromEntries(left), [id]: { system, ...(chip !== undefined && { chip }) } };
    try {
      writeOwnerOnlyFile(this.#systemsPath, `${JSON.stringify(this.#systems, null, 2)}\n`);
    } catch (error) {
      // It says so again after the next start, and is let in all the same.
      this.#options.onProblem(`what a device is could not be kept: ${errorWords(error)}`);
    }
  }

  /** The device has come to run work. */
  noteWork(id: string): void {
    if (!this.#devices.some((device) => device.id === id && !device.runsWork)) return;
    this.#save(this.#devices.map((device) => (device.id === id ? { ...device, runsWork: true } : device)));
  }

  // Waits for computers that find each other in a network.
  noteNetworkName(name: string): void {
    this.#names.add(name);
  }

  /** Where this home can be reached, in the order in which a device tries it. */
  offerTargets(): readonly string[] {
    return privateTargets(this.#options.interfaces(), [...this.#names], this.port);
  }

  dispose(): void {
    for (const { stopTimer } of this.#links.values()) stopTimer();
  }

  #openLinks(): readonly OpenLink[] {
    const now = this.#options.now();
    return [...this.#links.values()].filter((link) => link.deviceId === undefined && now < link.expiresAt);
  }

  #linkOf(code: string): OpenLink | undefined {
    return [...this.#links.values()].find((link) => link.code === code);
  }

  #noteRefusal(keyPin: string | undefined): void {
    const farewell = this.#farewells.find((one) => one.keyPin === keyPin);
    if (!farewell) return;
    const refusals = (this.#refusals.get(farewell.id) ?? 0) + 1;
    this.#refusals.set(farewell.id, refusals);
    if (refusals >= REMOVED_AFTER) this.heardRemoval(farewell.id);
  }

  #spend(link: OpenLink, deviceId: string): void {
    link.deviceId = deviceId;
    this.#changes.tell();
  }

  #save(devices: readonly PairedDevice[], farewells = this.#farewells): void {
    const saved = { version: 1, devices, ...(farewells.length > 0 && { farewells }) };
    writeOwnerOnlyFile(this.#listPath, `${JSON.stringify(saved, null, 2)}\n`);
    this.#devices = devices;
    this.#farewells = farewells;
  }

  #viewOf({ keyPin: _, ...device }: PairedDevice): DeviceView {
    return { ...device, ...this.#systems?.[device.id] };
  }
}

function granted({ id, kind }: PairedDevice): ClaimAnswer {
  return { ok: true, grant: { deviceId: id, kind } };
}

function refused(why: ClaimRefusal): ClaimAnswer {
  return { ok: false, refused: why };
}

/** Nothing where the list is there and can't be read: an empty one would tell every device that it was removed. */
function readList(path: string): Omit<z.infer<typeof listSchema>, 'version'> | undefined {
  if (!existsSync(path)) return { devices: [], farewells: [] };
  try {
    return listSchema.parse(JSON.parse(readFileSync(path, 'utf8')));
  } catch {
    return;
  }
}

function readSystems(path: string): Readonly<Record<string, DeviceSystem>> | undefined {
  if (!existsSync(path)) return {};
  try {
    return systemsSchema.parse(JSON.parse(readFileSync(path, 'utf8')));
  } catch {
    return;
  }
}
