import { nameHome } from '../../../shared/i18n/here.ts';
import { guardStrayFileDrops } from '../attachments/guardStrayFileDrops.ts';
import { followShellCommands } from '../commands/followKeys.ts';
import { ignored } from '../common/ignored.ts';
import { takeLentWords } from '../composer/lendMessage.ts';
import { endTypeAhead, typeAhead } from '../composer/typeAhead.ts';
import { focusTakenElsewhere } from '../focus/available.ts';
import { followLostFocus } from '../focus/lostFocus.ts';
import { focusRegion } from '../focus/windowRegions.ts';
import { followStripPage } from '../lastTurn/followStripPage.ts';
import { ownSections } from '../settings/sections.ts';
import { isGateOpen } from '../state/home/firstRunSlice.ts';
import { followHome } from '../state/home/followHome.ts';
import { isView } from '../state/home/place.ts';
import { shellStore } from '../state/shell.ts';
import { shownEntry } from '../state/stack/stack.ts';
import { voiceController } from '../voice/voiceController.ts';
import { followAppearance } from './followAppearance.ts';
import { followDrafts } from './followDrafts.ts';
import { followLanguage } from './followLanguage.ts';
import { followUpdates } from './followUpdates.ts';

/** Fills the store, and keeps it and the page in step with the home for as long as the page lives. Resolves once the page can be drawn. */
export async function startShell(): Promise<void> {
  offerSections();
  nameHome(() => {
    const { thisMac } = shellStore.getState();
    return isView(thisMac) ? thisMac.name : undefined;
  });
  followAppearance(shellStore, ambrovex);
  const speaks = followLanguage(shellStore);
  followShellCommands(shellStore, ambrovex);
  beginInMessage();
  followDrafts(shellStore, ambrovex);
  followHome(shellStore, ambrovex);
  followStripPage(shellStore);
  followUpdates(shellStore);
  voiceController.start();
  takeLentWords(shellStore);
  guardStrayFileDrops();
  followLostFocus([
    {
      land: (left) => leadsToCard(left) && focusRegion('card'),
      isWaiting: (left) => {
        const state = shellStore.getState();
        if (state.view !== 'home' || isGateOpen(state) || !leadsToCard(left)) return false;
        return shownEntry(state) !== undefined;
      },
    },
    { land: () => focusRegion('settings-tabs'), isWaiting: () => false },
    { land: () => focusRegion('first-run'), isWaiting: () => false },
    { land: () => focusRegion('main-message'), isWaiting: () => false },
  ]);
  await speaks;
}

function offerSections(): void {
  const offer = () => shellStore.getState().offerSettings(ownSections(shellStore.getState()));
  offer();
  const take = ({ capabilities }: { readonly capabilities: readonly string[] }) => {
    if (!capabilities.includes('secrets')) return;
    shellStore.setState({ keepsSecrets: true });
    offer();
  };
  ambrovex.app.healthcheck().then(take).catch(ignored);
}

/** Whoever starts the app can write at once, also before the message takes words. */
function beginInMessage(): void {
  typeAhead(shellStore, null);
  const end = shellStore.subscribe((state) => {
    if (!state.firstRunSettled) return;
    end();
    if (state.view === 'home' && !isGateOpen(state) && !focusTakenElsewhere()) state.focusMainMessage();
    else endTypeAhead();
  });
}

/**
 * Whether who was there goes on at the card stack: from a card that they put aside, and from a panel. Everybody else writes
 * next, and their letters must not run a card's commands.
 */
function leadsToCard(left: Element | null): boolean {
  const id = left?.closest<HTMLElement>('[data-entry-id]')?.dataset.entryId;
  if (id === undefined) return left?.matches('[data-window-region^="panel:"]') ?? false;
  const { cards, records } = shellStore.getState();
  return [...cards, ...records].some((entry) => entry.id === id);
}
