import type { PanelMount } from '../../../shared/panels/panelMounts.ts';
import type { BrowserViewer } from '../../actor.ts';
import { Listeners } from '../../common/listeners.ts';

/** What the open windows say of their panels, each window its newest word on all of them. */
export class PanelMountsHolder {
  readonly #windows = new Map<BrowserViewer | undefined, readonly PanelMount[]>();
  readonly #changes = new Listeners<[]>();

  note(window: BrowserViewer | undefined, mounts: readonly PanelMount[]): void {
    if (!this.#windows.has(window)) window?.onGone(() => this.#windows.delete(window));
    // The window that spoke last stands last, and is the one that is believed.
    this.#windows.delete(window);
    this.#windows.set(window, mounts);
    this.#changes.tell();
  }

  /** Whether any window tells how its panels stand. */
  get hasWindow(): boolean {
    return this.#windows.size > 0;
  }

  /** What the window says that spoke last. */
  get newest(): readonly PanelMount[] {
    return [...this.#windows.values()].at(-1) ?? [];
  }

  /** The newest word on a panel, or on what a crewmate still builds of it. */
  of(id: string, { draft = false } = {}): PanelMount | undefined {
    const windows = [...this.#windows.values()].reverse();
    return windows.flatMap((mounts) =>
      mounts.filter((mount) => mount.id === id && (mount.draft ?? false) === draft),
    )[0];
  }

  /** Settles with the first word that fits, or with nothing once the time is over. */
  async wordOn(
    id: string,
    fits: (mount: PanelMount) => boolean,
    waitMs: number,
    which: { readonly draft?: boolean } = {},
  ): Promise<PanelMount | undefined> {
    const fitting = () => {
      const mount = this.of(id, which);
      return mount && fits(mount) ? mount : undefined;
    };
    const { promise, resolve } = Promise.withResolvers<PanelMount | undefined>();
    const look = () => {
      const mount = fitting();
      if (mount) resolve(mount);
    };
    const stop = this.#changes.subscribe(look);
    const timer = setTimeout(resolve, waitMs, undefined);
    look();
    try {
      return await promise;
    } finally {
      clearTimeout(timer);
      stop();
    }
  }
}
