import { privateSiteOf, whyNoSite } from '../../shared/browser/privateSites.ts';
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
