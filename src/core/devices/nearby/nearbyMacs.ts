/*
 * Keeps the list of nearby computers that announce SSH, fed by the output of a discovery program.
 * Asking starts a browse and a lease; a line that can be read becomes a sighting that adds a name,
 * removes it or gives it an address, and what this changes in the view goes out through `changed`.
 * With `dns-sd`, addresses come from separate lookups, while `avahi-browse` gives them in the
 * browse itself. Beginning and ending a look both raise `#look`, and callbacks compare the value
 * they started with, so that output arriving late is dropped.
 */
import type { NearbyMacsView } from '../../../shared/records/device.ts';
import { deviceNameSchema } from '../../../shared/records/device.ts';
import { avahiSighting, dnsSdSighting, type Sighting } from './discoveryLines.ts';
import type { DiscoveryRun } from './discoveryRun.ts';

export interface NearbyMacsOptions {
  readonly program: 'avahi-browse' | 'dns-sd';
  readonly run: DiscoveryRun;
  /** This computer's own names in the network. */
  readonly ownNames: () => Promise<readonly string[]>;
  readonly user: string;
  readonly changed: (view: NearbyMacsView) => void;
  /** Runs something later, and answers what calls it off. */
  readonly later: (ms: number, run: () => void) => () => void;
}

/** So long it looks after somebody last asked. */
export const NEARBY_LEASE_MS = 60_000;
const LOOKUP_MS = 5_000;
const LOOKUPS_AT_ONCE = 4;
const AGAIN_MS = 1_000;
/** Anybody in the network can announce computers without end. */
const NAMES_MAX = 100;

const SERVICE = '_ssh._tcp';
const OFF: NearbyMacsView = { state: 'off', user: null, macs: [] };

interface Found {
  /** The networks in which it is announced now. */
  readonly places: Set<string>;
  at?: string;
  isLookedUp?: boolean;
}

/** Lists the computers nearby that let somebody sign in over SSH, for as long as somebody looks at the list. */
export class NearbyMacs {
  readonly #options: NearbyMacsOptions;
  readonly #found = new Map<string, Found>();
  readonly #lookups = new Map<string, () => void>();
  #state: NearbyMacsView['state'] = 'off';
  #ownNames: ReadonlySet<string> | undefined;
  /** What an earlier look still tells changes nothing. */
  #look = 0;
  /**
   * Stops the running program or, between two browses, calls off the wait for the next one.
   */
  #stopBrowsing: (() => void) | undefined;
  #endLease: (() => void) | undefined;

  constructor(options: NearbyMacsOptions) {
    this.#options = options;
  }

  view(): NearbyMacsView {
    if (this.#state === 'off') return OFF;
    const own = this.#ownNames;
    // Until the own names are known nothing is listed, since this computer can find itself too. A
    // name without an address stays out as well.
    const macs = [...this.#found].flatMap(([name, { at }]) =>
      own && at !== undefined && !own.has(at.toLowerCase()) ? { name, at } : [],
    );
    const { user } = this.#options;
    // A user name of another form is withheld as null: `ada` passes, `ada b` or `-a` doesn't.
    return { state: this.#state, user: /^[a-z_][\w.-]*$/i.test(user) ? user : null, macs };
  }

  /** Looks for a minute more, or no longer. */
  ask(on: boolean): NearbyMacsView {
    this.#endLease?.();
    this.#endLease = on ? this.#options.later(NEARBY_LEASE_MS, () => this.#end()) : undefined;
    if (!on) this.#end();
    else if (this.#state === 'off') this.#begin();
    return this.view();
  }

  #begin(): void {
    this.#look += 1;
    this.#state = 'looking';
    const look = this.#look;
    this.#options.ownNames().then((names) => {
      this.#ownNames = new Set(names.map((name) => name.toLowerCase()));
      // Computers that got their address before the own names came were held back until now.
      if (look === this.#look && this.#found.size > 0) this.#tell();
    });
    this.#browse();
  }

  #end(): void {
    if (this.#state === 'off') return;
    // Raised before anything is stopped, so that what the stopped programs still report belongs to
    // an older look.
    this.#look += 1;
    this.#state = 'off';
    this.#stopBrowsing?.();
    for (const stop of this.#lookups.values()) stop();
    this.#lookups.clear();
    this.#found.clear();
    this.#tell();
  }

  #browse(): void {
    const look = this.#look;
    const isAvahi = this.#options.program === 'avahi-browse';
    const read = isAvahi ? avahiSighting : dnsSdSighting;
    const args = isAvahi ? ['--parsable', '--no-db-lookup', '--resolve', SERVICE] : ['-B', SERVICE, 'local.'];
    const run = this.#options.run(args, {
      line: (text) => {
        const sighting = read(text);
        if (sighting && look === this.#look) this.#see(sighting);
      },
      ended: (finished) => {
        if (look !== this.#look) return;
        // A browse that ended well keeps what was found and starts again after a second.
        if (!finished) this.#fail('failed');
        else this.#stopBrowsing = this.#options.later(AGAIN_MS, () => look === this.#look && this.#browse());
      },
    });
    this.#stopBrowsing = run.stop;
  }

  #see(sighting: Sighting): void {
    if (sighting.kind === 'refused') this.#fail(sighting.isDenied ? 'not-allowed' : 'failed');
    else if (sighting.kind === 'added') this.#add(sighting);
    else if (sighting.kind === 'removed') this.#remove(sighting);
    else if (sighting.name !== undefined) this.#reach(sighting.name, sighting.at);
  }

  #add({ name, where }: { readonly name: string; readonly where: string }): void {
    const known = this.#found.get(name);
    known?.places.add(where);
    // The network is noted before the limit applies: with 100 names found, a known one still gains
    // places while a new one is ignored.
    if (known || this.#found.size >= NAMES_MAX || !deviceNameSchema.safeParse(name).success) return;
    this.#found.set(name, { places: new Set([where]) });
    this.#lookUp();
  }

  #remove({ name, where }: { readonly name: string; readonly where: string }): void {
    const found = this.#found.get(name);
    // Announced in networks 14 and 4, a computer stays when 4 goes and is dropped with 14.
    if (!found?.places.delete(where) || found.places.size > 0) return;
    this.#found.delete(name);
    this.#lookups.get(name)?.();
    // Its lookup, if still running, frees a place for the next name.
    if (this.#lookups.delete(name)) this.#lookUp();
    if (found.at !== undefined) this.#tell();
  }

  #reach(name: string, at: string): void {
    const found = this.#found.get(name);
    if (!found || found.at !== undefined) return;
    found.at = at;
    // An address shows that the network answers, which takes back an earlier refusal or failure.
    this.#state = 'looking';
    this.#tell();
  }

  #fail(state: 'not-allowed' | 'failed'): void {
    if (this.#state === state) return;
    this.#state = state;
    this.#tell();
  }

  /** `avahi-browse` tells where each computer is by itself. `dns-sd` is asked for one after the other. */
  #lookUp(): void {
    if (this.#options.program === 'avahi-browse') return;
    for (const [name, found] of this.#found) {
      if (this.#lookups.size >= LOOKUPS_AT_ONCE) return;
      if (found.isLookedUp) continue;
      // Set before the start and kept for as long as the entry lives, so a name whose lookup ran
      // out isn't asked for again unless it goes and comes back.
      found.isLookedUp = true;
      this.#startLookup(name);
    }
  }

  #startLookup(name: string): void {
    const look = this.#look;
    // The timeout, an answer and the program's own end all lead here. Once the entry is gone, a
    // later call returns without doing anything.
    const end = () => {
      if (look !== this.#look || !this.#lookups.has(name)) return;
      this.#lookups.get(name)?.();
      this.#lookups.delete(name);
      this.#lookUp();
    };
    const forget = this.#options.later(LOOKUP_MS, end);
    const run = this.#options.run(['-L', name, SERVICE, 'local.'], {
      line: (text) => {
        const sighting = look === this.#look ? dnsSdSighting(text) : undefined;
        if (sighting?.kind === 'reached') this.#reach(name, sighting.at);
        else if (sighting?.kind !== 'refused') return;
        else if (sighting.isDenied) this.#fail('not-allowed');
        end();
      },
      ended: end,
    });
    this.#lookups.set(name, () => {
      forget();
      run.stop();
    });
  }

  #tell(): void {
    this.#options.changed(this.view());
  }
}
