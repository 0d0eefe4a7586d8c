import { z } from 'zod';
import type { HostCookie, HostTaskBrowser } from '../../../shared/browser/engine.ts';
import { madeOnce } from '../../common/madeOnce.ts';
import { RecordFile } from '../../common/recordFile.ts';
import { type BrowserGuard, type OpenPage, siteOf } from '../openBrowser.ts';
import { hostOf, sameSignInSite, type WebSignIns } from './webSignIns.ts';

export interface KeptProfileOptions {
  readonly engine: Pick<HostTaskBrowser, 'keptCookies' | 'forget'>;
  readonly signIns: WebSignIns;
  /** Starts the guard that all pages of the profile share. */
  readonly startGuard: () => Promise<BrowserGuard>;
  /** Where the origins are written down that pages of the profile were at. */
  readonly visitedFile: string;
}

/** The browser profile that keeps the captain's sign-ins for later tasks, and what is known of it. */
export class KeptProfile {
  /** The one guard of all its pages. */
  readonly guard: () => Promise<BrowserGuard>;
  /** Ends what an app that was killed left signed in without the captain's leave, before a page goes anywhere there. */
  readonly endLeftovers: () => Promise<void>;
  readonly #options: KeptProfileOptions;
  readonly #visited: RecordFile<readonly string[]>;
  #origins: ReadonlySet<string>;
  #isGuarded = false;

  constructor(options: KeptProfileOptions) {
    this.#options = options;
    this.#visited = new RecordFile(options.visitedFile, z.array(z.string()).readonly(), []);
    this.#origins = new Set(this.#visited.read());
    this.guard = madeOnce(async () => {
      const guard = await options.startGuard();
      this.#isGuarded = true;
      return guard;
    });
    this.endLeftovers = madeOnce(() => this.signOutUnkept([...this.#origins].map(siteOf)));
  }

  /** Remembers where a page of the profile was: what it stored there can only be cleared by that name. */
  visited(url: string): void {
    const { origin = 'null' } = URL.parse(url) ?? {};
    if (origin === 'null' || this.#origins.has(origin)) return;
    this.#keepOrigins(new Set([...this.#origins, origin]));
  }

  /**
   * The site that a page's sign-in belongs to: the widest name above the page's own that has a cookie, so that what was
   * signed in to at one name of a site serves them all.
   */
  async siteOfSignIn(url: string): Promise<string> {
    const site = siteOf(url);
    const host = hostOf(site);
    const above = (await this.#options.engine.keptCookies.all())
      .map(domainOf)
      .filter((domain) => host.endsWith(`.${domain}`))
      .sort((one, other) => one.length - other.length);
    return above[0] ?? site;
  }

  /** Whether the profile holds anything of a site by which it could know the captain. */
  async holdsSignIn(site: string, { page, url }: OpenPage): Promise<boolean> {
    const cookies = await this.#options.engine.keptCookies.all();
    if (cookies.some((cookie) => sameSignInSite(domainOf(cookie), site))) return true;
    return sameSignInSite(siteOf(url), site) && ((await page.storage('local'))?.items.length ?? 0) > 0;
  }

  /** Drops what is kept of a site, and signs the profile out of it. */
  async remove(site: string): Promise<void> {
    const { signIns } = this.#options;
    const via = signIns.get(site)?.via ?? [];
    await this.signOut([site, ...via.filter((host) => !this.#isNeeded(host, site))]);
    signIns.remove(site);
  }

  async removeAll(): Promise<void> {
    const { engine, signIns } = this.#options;
    const cookies = await engine.keptCookies.all();
    await engine.keptCookies.remove(cookies);
    const domains = cookies.flatMap((cookie) => [
      `https://${domainOf(cookie)}`,
      `http://${domainOf(cookie)}`,
    ]);
    await engine.forget([...new Set([...this.#origins, ...domains])]);
    this.#keepOrigins(new Set());
    signIns.removeAll();
  }

  /** Ends the sign-ins that a browser made there and the captain didn't keep. */
  async signOutUnkept(hosts: readonly string[]): Promise<void> {
    const unkept = hosts.filter((host) => !this.#isNeeded(host));
    if (unkept.length > 0) await this.signOut(unkept);
  }

  async signOut(sites: readonly string[]): Promise<void> {
    const { engine } = this.#options;
    const isOfThem = (host: string) => sites.some((site) => sameSignInSite(host, site));
    const cookies = await engine.keptCookies.all();
    await engine.keptCookies.remove(cookies.filter((cookie) => isOfThem(domainOf(cookie))));
    const origins = [...this.#origins].filter((origin) => isOfThem(siteOf(origin)));
    await engine.forget(origins);
    this.#keepOrigins(new Set([...this.#origins].filter((origin) => !origins.includes(origin))));
  }

  async close(): Promise<void> {
    if (this.#isGuarded) await (await this.guard()).close();
  }

  /** Whether a kept sign-in, other than that of a site, goes through a page. */
  #isNeeded(host: string, besides?: string): boolean {
    return this.#options.signIns
      .records()
      .some(
        ({ site, via }) => site !== besides && [site, ...via].some((needed) => sameSignInSite(needed, host)),
      );
  }

  #keepOrigins(origins: ReadonlySet<string>): void {
    this.#origins = origins;
    try {
      this.#visited.write([...origins]);
    } catch (error) {
      console.error('[browser] Where the kept sign-ins were used was not written down:', error);
    }
  }
}

function domainOf({ domain }: HostCookie): string {
  return domain.replace(/^\./, '');
}
