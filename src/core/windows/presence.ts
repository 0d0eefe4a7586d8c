import { z } from 'zod';
import { corePartMissing } from '../../shared/i18n/messages.ts';
import type { CoreEventSink } from '../events.ts';
import type { HostCapabilities } from '../host.ts';
import type { Setting } from '../storage/settings/setting.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { OwnWindow } from './ownWindow.ts';

/** What the system last said of the entry that starts the app at login, for when it can't be asked. */
const STARTS_AT_LOGIN: Setting<boolean> = { key: 'start-at-login', schema: z.boolean(), fallback: false };

export interface PresenceSettings {
  readonly startAtLogin: boolean;
  readonly showInDock: boolean;
}

export interface PresenceOptions {
  readonly settings: Pick<SettingsStore, 'get' | 'set' | 'getShowInDock' | 'setShowInDock'>;
  readonly ownWindow: Pick<OwnWindow, 'ask'>;
  readonly host: Pick<HostCapabilities, 'app' | 'presence' | 'startAtLogin'>;
  readonly emit: CoreEventSink;
}

/** Whether the app starts at login and shows in the Dock. */
export class Presence {
  readonly #options: PresenceOptions;

  constructor(options: PresenceOptions) {
    this.#options = options;
  }

  /** The captain may have changed in a terminal what starts at login. */
  async get(): Promise<PresenceSettings> {
    const { settings } = this.#options;
    const startAtLogin = await this.#startAtLogin().catch(() => settings.get(STARTS_AT_LOGIN));
    return { startAtLogin, showInDock: settings.getShowInDock() };
  }

  /** Answers what holds now, which the system may have decided otherwise. */
  async set({ startAtLogin, showInDock }: PresenceSettings): Promise<PresenceSettings> {
    const { settings, host, emit } = this.#options;
    let holds = (await this.get()).startAtLogin;
    if (startAtLogin !== holds) {
      holds = await this.#startAtLogin(startAtLogin);
      settings.set(STARTS_AT_LOGIN, holds);
    }
    if (showInDock !== settings.getShowInDock()) {
      settings.setShowInDock(showInDock);
      host.presence.setShowInDock(showInDock);
      emit('amx:presence:dock', { showInDock });
    }
    return { startAtLogin: holds, showInDock };
  }

  /** A program without a window can't tell what the person starts at login: the window beside it can. */
  async #startAtLogin(set?: boolean): Promise<boolean> {
    const { ownWindow, host } = this.#options;
    if (!host.app.ownWindow) return (await ownWindow.ask({ kind: 'start-at-login', set })).enabled;
    if (!host.startAtLogin) throw new Error(corePartMissing());
    return host.startAtLogin(set);
  }
}
