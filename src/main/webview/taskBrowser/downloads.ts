import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, link, mkdir, rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { HostDownload } from '../../../shared/browser/engine.ts';
import type { DevToolsSession } from '../devtools/pipe.ts';

/** Who hears of a download, and where it goes. */
export interface DownloadOwner {
  readonly downloads: string;
  onDownload(download: HostDownload): void;
}

interface Running {
  readonly owner: DownloadOwner;
  readonly suggested: string;
  readonly browserContextId: string | undefined;
  bytes: number;
}

const NAME_MAX = 150;
const SAME_NAMES_MAX = 1_000;

/** The files that pages have the browser save. It puts them into `folder` under names of its own. */
export class Downloads {
  readonly #browser: DevToolsSession;
  readonly #folder: string;
  readonly #running = new Map<string, Running>();

  constructor(
    browser: DevToolsSession,
    folder: string,
    ownerOf: (
      frameId: string,
    ) => (DownloadOwner & { readonly browserContextId: string | undefined }) | undefined,
  ) {
    this.#browser = browser;
    this.#folder = folder;
    browser.on('Browser.downloadWillBegin', ({ guid, frameId, suggestedFilename: suggested }) => {
      const owner = ownerOf(frameId);
      const browserContextId = owner?.browserContextId;
      if (owner) this.#running.set(guid, { owner, suggested, browserContextId, bytes: 0 });
      else this.#cancel(guid);
    });
    browser.on('Browser.downloadProgress', ({ guid, state, receivedBytes }) => {
      const download = this.#running.get(guid);
      if (!download) return;
      download.bytes = receivedBytes;
      if (state === 'inProgress') return;
      this.#running.delete(guid);
      if (state === 'completed') void this.#keep(guid, download);
      else this.#tellCancelled(guid, download);
    });
  }

  /** Has the pages of a context save files; without one, those of the profile itself. */
  async allow(browserContextId?: string): Promise<void> {
    await this.#browser.send('Browser.setDownloadBehavior', {
      ...{ behavior: 'allowAndName', downloadPath: this.#folder, eventsEnabled: true },
      ...(browserContextId !== undefined && { browserContextId }),
    });
  }

  /** Their page has closed. */
  cancelOf(owner: DownloadOwner): void {
    for (const [guid, download] of this.#running) {
      if (download.owner !== owner) continue;
      this.#running.delete(guid);
      this.#cancel(guid, download.browserContextId);
      this.#tellCancelled(guid, download);
    }
  }

  #cancel(guid: string, browserContextId?: string): void {
    const context = browserContextId === undefined ? {} : { browserContextId };
    this.#browser.send('Browser.cancelDownload', { guid, ...context }).catch(() => {});
  }

  #tellCancelled(guid: string, { owner, suggested, bytes }: Running): void {
    owner.onDownload({ state: 'cancelled', bytes, name: safeName(suggested) });
    rm(join(this.#folder, guid), { force: true }).catch(() => {});
  }

  async #keep(guid: string, download: Running): Promise<void> {
    const { owner, suggested, bytes } = download;
    const saved = join(this.#folder, guid);
    try {
      const name = await moveInto(owner.downloads, saved, safeName(suggested));
      owner.onDownload({ state: 'completed', bytes, name });
      await rm(saved, { force: true });
    } catch {
      this.#tellCancelled(guid, download);
    }
  }
}

/** A name that stays in its folder, hides nothing and fits every disk. */
export function safeName(suggested: string): string {
  const plain = suggested.replace(/[\p{C}/\\:*?"<>|]+/gu, '_').replace(/^[.\s]+|[.\s]+$/g, '');
  const ending = extname(plain).slice(0, 20);
  return (
    `${[...plain.slice(0, plain.length - ending.length)].slice(0, NAME_MAX / 2).join('')}${ending}` ||
    'download'
  );
}

/**
 * Gives a file a place in a folder, never that of a file or a link that is there: the name is taken only as a whole, and by
 * one alone.
 */
async function moveInto(folder: string, file: string, name: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const ending = extname(name);
  const stem = name.slice(0, name.length - ending.length);
  // On another disk the file has to be whole before it gets its name.
  const near = join(folder, `.${randomUUID()}`);
  let from = file;
  try {
    for (let copy = 1; copy <= SAME_NAMES_MAX; copy += 1) {
      const free = copy === 1 ? name : `${stem} (${copy})${ending}`;
      try {
        await link(from, join(folder, free));
        return free;
      } catch (error) {
        const code = error instanceof Error && 'code' in error ? error.code : undefined;
        if (code === 'EEXIST') continue;
        if (from === near) throw error;
        await copyFile(file, near, constants.COPYFILE_EXCL);
        from = near;
        copy -= 1;
      }
    }
    throw new Error(`${folder} holds too many files named ${name}.`);
  } finally {
    await rm(near, { force: true });
  }
}
