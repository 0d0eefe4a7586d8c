// Waits for the browsers of tasks.

import { isIP } from 'node:net';
import { Listeners } from '../common/listeners.ts';

/** Where the list is saved. What it answers is always the present one. */
interface SavedSites {
  read(): readonly string[];
  write(sites: readonly string[]): void;
}

/** What adding a site came to, or why it can't be one: a site has a name of two or more parts, and no address. */
export type AddedSite = 'added' | 'listed' | 'one-part' | 'address';

/**
 * The captain's list of sites whose pages task browsers may open over plain http and at private addresses. An entry that
 * begins with a dot stands for the names under that domain.
 */
export class PrivateSites {
  readonly #saved: SavedSites;
  readonly #changed = new Listeners<[sites: readonly string[]]>();
  readonly onChange = this.#changed.subscribe;

  constructor(saved: SavedSites) {
    this.#saved = saved;
  }

  readonly lists = (host: string): boolean => listsPrivateSite(this.all(), host);

  all(): readonly string[] {
    return this.#saved.read();
  }

  add(text: string): AddedSite {
    const site = privateSiteOf(text);
    const refused = whyNoSite(site);
    if (refused) return refused;
    const sites = this.all();
    if (sites.includes(site)) return 'listed';
    this.#write([...sites, site]);
    return 'added';
  }

  /** False when the list didn't hold it. */
  remove(text: string): boolean {
    const site = privateSiteOf(text);
    const sites = this.all();
    if (!sites.includes(site)) return false;
    this.#write(sites.filter((one) => one !== site));
    return true;
  }

  #write(sites: readonly string[]): void {
    this.#saved.write(sites);
    this.#changed.tell(sites);
  }
}

export function listsPrivateSite(sites: readonly string[], host: string): boolean {
  return sites.some((site) => (site.startsWith('.') ? host.endsWith(site) : host === site));
}

/** The entry that a written name stands for: "*.Corp.example" is ".corp.example". */
export function privateSiteOf(text: string): string {
  return text.trim().toLowerCase().replace(/^\*\./, '.');
}

const NAME = /^\.?[^\s./:@?#[\]*]+(?:\.[^\s./:@?#[\]*]+)+$/;

/** Why an entry names no site. */
export function whyNoSite(site: string): 'one-part' | 'address' | undefined {
  const name = site.replace(/^\./, '');
  // The end of an address is no domain either.
  if (isIP(name.replace(/^\[|\]$/g, '')) || /(?:^|\.)\d+$/.test(name)) return 'address';
  return NAME.test(site) ? undefined : 'one-part';
}
