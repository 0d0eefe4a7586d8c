import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import type { ShellStore } from '../shellStore.ts';
import type { SettingsArrival } from './screenSlice.ts';

export interface HomePushes extends Pick<SteerwrightApi, 'on'> {
  readonly browser: Pick<SteerwrightApi['browser'], 'onFact'>;
  readonly cards: Pick<SteerwrightApi['cards'], 'onList' | 'onNotified' | 'onThread' | 'takeNotified'>;
  readonly devices: Pick<SteerwrightApi['devices'], 'onThisMac'>;
  readonly models: Pick<SteerwrightApi['models'], 'onChanged'>;
  readonly settings: Pick<
    SteerwrightApi['settings'],
    'answerKeyReminders' | 'onKeyReminders' | 'onShellPreferences'
  >;
  readonly tasks: Pick<SteerwrightApi['tasks'], 'onBoard'>;
  readonly update: Pick<SteerwrightApi['update'], 'onNotes'>;
}

/** Fills the store with what the home holds and keeps it so, until the returned function is called. */
export function followHome(store: ShellStore, api: HomePushes): () => void {
  const {
    applyBoardPush,
    applyCards,
    applyEvent,
    applyLayout,
    applyThisMac,
    applyThread,
    loadFirstRun,
    loadHome,
    loadKeys,
  } = store.getState();
  const ends = [
    api.on(applyEvent),
    api.on((event) => {
      const { openSettings, openRecord, focusCard } = store.getState();
      if (event.type === 'settings_shown') {
        const { section, item = null } = event;
        openSettings(section, settingsArrival(section, item));
      } else if (event.type === 'task_record_shown') {
        openRecord(event.taskId);
      } else if (event.type === 'open_card_shown') {
        // The home has brought it back already, where it was put aside.
        focusCard(event.cardId);
      }
    }),
    api.on(({ type }) => {
      // The third crewmate that finishes is a moment of its own.
      if (type === 'task_finished' && store.getState().firstRun?.thirdCrewmateDoneAt === null)
        void loadFirstRun();
    }),
    api.settings.onShellPreferences(({ layout }) => applyLayout(layout)),
    api.settings.onKeyReminders(({ id, set }) => {
      if (set !== undefined) store.getState().setKeyReminders(set);
      void api.settings.answerKeyReminders(id, store.getState().keyReminders.on);
    }),
    api.cards.onList((cards) => applyCards(cards)),
    api.cards.onThread(({ cardId, messages }) => {
      if (store.getState().threads[cardId]) applyThread(cardId, messages);
    }),
    api.browser.onFact(({ taskId, fact }) => store.getState().applyBrowser(taskId, fact)),
    api.cards.onNotified(() => void showNotifiedCard(store, api)),
    api.devices.onThisMac(applyThisMac),
    api.tasks.onBoard(applyBoardPush),
    api.update.onNotes((releaseNotes) => store.setState({ releaseNotes })),
    // The steerwright may have a model now that it can answer with, or have lost its last one.
    api.models.onChanged(() => void loadFirstRun()),
  ];
  void loadKeys();
  // The window may have opened by a click on a notice.
  void loadHome().then(() => showNotifiedCard(store, api));
  return () => {
    for (const end of ends) end();
  };
}

/** What Settings opens within a section. */
export function settingsArrival(section: string, item: string | null): SettingsArrival {
  if (section === 'automation') return { pendingAutomation: item };
  if (section === 'secrets') return { pendingSecret: item };
  if (section === 'integrations') return { pendingIntegration: item };
  if (section === 'devices') return { pendingDeviceArrival: item === null ? null : { show: item } };
  return { pendingProject: item };
}

/** Shows the card whose notice was clicked, however the captain had left it. */
async function showNotifiedCard(store: ShellStore, { cards }: Pick<HomePushes, 'cards'>): Promise<void> {
  const { cardId = null } = await cards.takeNotified().catch(() => ({ cardId: null }));
  if (cardId === null) return;
  const { bringBackCard, focusCard, openPastCard, setView } = store.getState();
  setView('home');
  if (store.getState().cards.some(({ id, minimized }) => id === cardId && minimized))
    await bringBackCard(cardId);
  else if (!focusCard(cardId)) openPastCard(cardId);
}
