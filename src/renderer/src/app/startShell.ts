import { guardStrayFileDrops } from '../attachments/guardStrayFileDrops.ts';
import { followShellCommands } from '../commands/followKeys.ts';
import { followLostFocus } from '../focus/lostFocus.ts';
import { focusRegion } from '../focus/windowRegions.ts';
import { followStripPage } from '../lastTurn/followStripPage.ts';
import { SETTINGS_SECTION_IDS } from '../settings/sections.ts';
import { isGateOpen } from '../state/home/firstRunSlice.ts';
import { followHome } from '../state/home/followHome.ts';
import { shellStore } from '../state/shell.ts';
import { shownEntry } from '../state/stack/stack.ts';
import { followAppearance } from './followAppearance.ts';
import { followLanguage } from './followLanguage.ts';

/** Fills the store, and keeps it and the page in step with the home for as long as the page lives. Resolves once the page can be drawn. */
export async function startShell(): Promise<void> {
  shellStore.getState().offerSettings(SETTINGS_SECTION_IDS);
  followAppearance(shellStore, ambrovex);
  const speaks = followLanguage(shellStore);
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
  await speaks;
}
