import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { savedSignInSchema } from '../../../shared/browser/taskBrowser.ts';
import { digestOf } from '../../common/digest.ts';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { randomId } from '../../common/randomId.ts';

const keptSignInSchema = savedSignInSchema.extend({
  /** The hosts of the pages that the captain passed through as they signed in. */
  via: z.array(z.string()),
});
export type KeptSignIn = z.infer<typeof keptSignInSchema>;

/**
 * Which websites the captain stays signed in to for later tasks, each in a file of its own. The sign-ins themselves lie in
 * the browser's own profile.
 */
export class WebSignIns {
  readonly #folder: string;
  readonly #now: () => number;
  readonly #entries = new Map<string, KeptSignIn>();

  constructor(folder: string, now: () => number = Date.now) {
    this.#folder = folder;
    this.#now = now;
    for (const name of existsSync(folder) ? readdirSync(folder) : []) {
      if (!name.endsWith('.json')) continue;
      try {
        const entry = keptSignInSchema.parse(JSON.parse(readFileSync(join(folder, name), 'utf8')));
        this.#entries.set(entry.site, entry);
      } catch (error) {
        console.error(
          `[browser] ${join(folder, name)} can't be read, so its site counts as not kept:`,
          error,
        );
      }
    }
  }

  records(): readonly KeptSignIn[] {
    return [...this.#entries.values()].sort((one, other) => one.site.localeCompare(other.site));
  }

  get(site: string): KeptSignIn | undefined {
    return this.#entries.get(site);
  }

  /** What covers a site: its own entry first, then that of the closest name above or below it. */
  covering(site: string): KeptSignIn | undefined {
    const distance = (entry: KeptSignIn) =>
      entry.site === site ? -1 : Math.abs(hostOf(entry.site).length - hostOf(site).length);
    return this.records()
      .filter((entry) => sameSignInSite(entry.site, site))
      .sort((one, other) => distance(one) - distance(other))[0];
  }

  /** Keeps a site's sign-in, or what is kept of it anew. Pages that it once went through hold their part of it still. */
  record(site: string, automatic: boolean, via: readonly string[]): KeptSignIn {
    const passed = new Set([...(this.get(site)?.via ?? []), ...via]);
    return this.#write({ site, id: randomId(12), savedAt: this.#now(), automatic, via: [...passed] });
  }

  /** False when that entry is kept no longer. */
  setRule(site: string, id: string, automatic: boolean): boolean {
    const entry = this.get(site);
    if (entry?.id !== id) return false;
    this.#write({ ...entry, automatic });
    return true;
  }

  /** A crewmate said that it didn't sign its page in. */
  markFailed(site: string): void {
    const entry = this.get(site);
    if (entry) this.#write({ ...entry, failedAt: this.#now() });
  }

  remove(site: string): void {
    rmSync(this.#fileOf(site), { force: true });
    this.#entries.delete(site);
  }

  /** Also what couldn't be read. */
  removeAll(): void {
    rmSync(this.#folder, { recursive: true, force: true });
    this.#entries.clear();
  }

  #write(entry: KeptSignIn): KeptSignIn {
    writeOwnerOnlyFile(this.#fileOf(entry.site), `${JSON.stringify(entry, null, 2)}\n`);
    this.#entries.set(entry.site, entry);
    return entry;
  }

  /** Names of sites can hold what names of files can't. */
  #fileOf(site: string): string {
    return join(this.#folder, `${digestOf(site)}.json`);
  }
}

/** Whether a sign-in for one site is one for the other: the same host, or a name under it. Ports don't part cookies. */
export function sameSignInSite(one: string, other: string): boolean {
  const [a, b] = [hostOf(one), hostOf(other)];
  return a !== '' && b !== '' && (a === b || a.endsWith(`.${b}`) || b.endsWith(`.${a}`));
}

/** A site without its port. */
export function hostOf(site: string): string {
  return site.replace(/:\d+$/, '');
}
