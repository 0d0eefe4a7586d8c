import { useStore } from 'zustand';
import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import { hearEmote } from './heardEmotes.ts';
import { createShellStore, type ShellState } from './shellStore.ts';

declare global {
  /** The page's way to the program. */
  var ambrovex: SteerwrightApi;
}

/** The one store of this page. */
export const shellStore = createShellStore({
  api: ambrovex,
  keySystem: /\bMac OS X\b/.test(navigator.userAgent) ? 'mac' : 'ctrl',
  storage: localStorage,
  playEmote: ({ emote }) => hearEmote(emote),
});

/** What a component draws of the shell's state: it is drawn again only when that changes. */
export function useShellStore<Drawn>(select: (state: ShellState) => Drawn): Drawn {
  return useStore(shellStore, select);
}
