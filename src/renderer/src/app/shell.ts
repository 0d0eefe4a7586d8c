import { useStore } from 'zustand';
import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import { guardStrayFileDrops } from '../attachments/guardStrayFileDrops.ts';
import { isSettingsSection } from '../settings/sections.ts';
import { followLostFocus } from './focus/lostFocus.ts';
import { focusRegion } from './focus/windowRegions.ts';
import { followAppearance } from './followAppearance.ts';
import { followLanguage } from './followLanguage.ts';
import { isGateOpen } from './home/firstRunSlice.ts';
import { followHome } from './home/followHome.ts';
import { followShellCommands } from './keys/followKeys.ts';
import { followStripPage } from './lastTurn/followStripPage.ts';
import { createShellStore, type ShellState } from './shellStore.ts';
import { shownEntry } from './stack/stack.ts';

declare global {
  /** The page's way to the program. */
  var ambrovex: SteerwrightApi;
}

/** The one store of this page. */
export const shellStore = createShellStore({
  api: ambrovex,
  keySystem: /\bMac OS X\b/.test(navigator.userAgent) ? 'mac' : 'ctrl',
  storage: localStorage,
  offersSection: isSettingsSection,
});

/** What a component draws of the shell's state: it is drawn again only when that changes. */
export function useShellStore<Drawn>(select: (state: ShellState) => Drawn): Drawn {
  return useStore(shellStore, select);
}

/** Fills the store, and keeps it and the page in step with the home for as long as the page lives. */
export function startShell(): void {
  followAppearance(shellStore, ambrovex);
  followLanguage(shellStore);
  followShellCommands(shellStore, ambrovex);
  followHome(shellStore, ambrovex);
  followStripPage(shellStore);
  guardStrayFileDrops();
  followLostFocus([
    {
      land: () => focusRegion('card'),
      isWaiting: () => {
        const state = shellStore.getState();
        return state.view === 'home' && !isGateOpen(state) && shownEntry(state) !== undefined;
      },
    },
    { land: () => focusRegion('settings-tabs'), isWaiting: () => false },
    { land: () => focusRegion('first-run'), isWaiting: () => false },
    { land: () => focusRegion('main-message'), isWaiting: () => false },
  ]);
}
