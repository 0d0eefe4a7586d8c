import { z } from 'zod';
import type { ShellPreferences } from '../../shared/channels/settings.ts';
import { Listeners } from '../common/listeners.ts';
import type { Setting } from '../storage/settings/setting.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';

/** Whether the captain wants panels that aren't the app's own. */
export const PANELS: Setting<boolean> = { key: 'panels', schema: z.boolean(), fallback: true };

/** Says whether panels that aren't the app's own may run, and tells whoever runs them of each change. */
export class PanelsSwitch {
  readonly #settings: Pick<SettingsStore, 'get' | 'set'>;
  readonly #changes = new Listeners<[enabled: boolean]>();
  #offReason: string | null = null;

  constructor(settings: Pick<SettingsStore, 'get' | 'set'>) {
    this.#settings = settings;
  }

  get subscribe() {
    return this.#changes.subscribe;
  }

  get(): ShellPreferences['panels'] {
    const enabled = this.#offReason === null && this.#settings.get(PANELS);
    return { enabled, offReason: this.#offReason };
  }

  set(enabled: boolean): void {
    this.#settings.set(PANELS, enabled);
    this.#offReason = null;
    this.#changes.tell(enabled);
  }

  /** Keeps them off until the captain turns them on, or until the next start. What they chose stays saved. */
  holdOff(reason: string): void {
    this.#offReason = reason;
    this.#changes.tell(false);
  }
}
