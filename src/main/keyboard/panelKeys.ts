import type { KeySystem } from '../../shared/keyboard/chords.ts';
import type { PanelCommandId } from '../../shared/keyboard/commands.ts';
import { type CommandKeys, panelCommandKeys } from '../../shared/keyboard/keymap.ts';
import { DEFAULT_SAVED_KEYMAP, type SavedKeymap } from '../../shared/records/keymap.ts';
import type { WebWindow } from '../webview/webview.ts';

export interface PanelCommandOffer {
  readonly id: PanelCommandId;
  readonly suggestedKey?: string | undefined;
}

export interface PanelKeys {
  /** Takes the commands that a window's panels bring now. */
  readonly offer: (window: WebWindow, commands: readonly PanelCommandOffer[]) => void;
  /** The same object for as long as neither they nor the person's keys change. */
  readonly of: (window: WebWindow) => readonly CommandKeys<PanelCommandId>[];
}

/** The keys of the commands that each window's panels bring. */
export function createPanelKeys(readSaved: () => SavedKeymap | undefined, system: KeySystem): PanelKeys {
  const offers = new WeakMap<WebWindow, readonly PanelCommandOffer[]>();
  const known = new WeakMap<WebWindow, { readonly text: string; readonly keys: PanelKeysOf }>();
  return {
    offer: (window, commands) => void offers.set(window, commands),
    of(window) {
      const saved = readSaved() ?? DEFAULT_SAVED_KEYMAP;
      const offered = offers.get(window) ?? [];
      const text = JSON.stringify([saved, offered]);
      const before = known.get(window);
      if (before?.text === text) return before.keys;
      const commands = offered.map(({ id, suggestedKey }) => ({ id, ...(suggestedKey && { suggestedKey }) }));
      const keys = panelCommandKeys(commands, saved, system);
      known.set(window, { text, keys });
      return keys;
    },
  };
}

type PanelKeysOf = ReturnType<PanelKeys['of']>;
