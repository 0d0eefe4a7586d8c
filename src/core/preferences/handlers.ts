/*
 * Maps settings channels to what answers them. The first group goes through the preferences
 * service and the panels switch, whose changes also push the new state to the windows. The second
 * works mostly on the store itself and emits its own events where it has any. Setters written out
 * here read the value back after the write, so the caller gets what is now in force.
 */
import { ownThemesRead } from '../../shared/looks/themes.ts';
import type { SummaryPointView } from '../../shared/records/summaryPoint.ts';
import { handlers, OK } from '../dispatcher/handlers.ts';
import type { CoreEventSink } from '../events.ts';
import { SETTINGS } from '../storage/settings/records.ts';
import { settingHandlers } from '../storage/settings/settingHandlers.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import { NOTIFICATIONS } from './notifications.ts';
import type { PanelsSwitch } from './panelsSwitch.ts';
import type { ShellPreferencesService } from './shellPreferences.ts';

export interface PreferenceServices {
  readonly preferences: ShellPreferencesService;
  readonly panelsSwitch: Pick<PanelsSwitch, 'get' | 'set'>;
}

export function preferenceHandlers({ preferences, panelsSwitch }: PreferenceServices) {
  // An appearance without a crewGrouping reads as 'computer'. The fallback is applied on reading
  // and isn't saved by it.
  const crewGrouping = () => ({ grouping: preferences.get().appearance.crewGrouping ?? 'computer' });
  return handlers({
    'amx:shell:preferences': () => preferences.get(),
    'amx:settings:appearance:get': () => preferences.get().appearance,
    'amx:settings:appearance:set': (look) => preferences.setAppearance(look),
    'amx:settings:own-themes:get': () => ownThemesRead(preferences.get().appearance),
    'amx:settings:layout:get': () => preferences.get().layout,
    'amx:settings:layout:set': (layout) => preferences.setLayout(layout),
    'amx:settings:panels:get': () => panelsSwitch.get(),
    'amx:settings:panels:set': (enabled) => {
      // This also clears the reason for which panels were held off, so the answer below carries
      // offReason null.
      panelsSwitch.set(enabled);
      return panelsSwitch.get();
    },
    'amx:settings:keys:get': () => preferences.keymap(),
    'amx:settings:keys:set': (keymap) => preferences.setKeymap(keymap),
    'amx:settings:crew-grouping:get': crewGrouping,
    'amx:settings:crew-grouping:set': ({ grouping }) => {
      // setAppearance takes the whole appearance, so the current one is spread first; the grouping
      // alone would leave out theme, size and the rest.
      preferences.setAppearance({ ...preferences.get().appearance, crewGrouping: grouping });
      return crewGrouping();
    },
  });
}

/** The choices that their services read from the store when they need them. */
export function settingsHandlers(
  settings: Pick<
    SettingsStore,
    'get' | 'set' | 'getDictation' | 'setDictation' | 'getSummaryPoint' | 'setSummaryPoint'
  >,
  emit: CoreEventSink,
  priceSteps: () => Promise<SummaryPointView['steps']>,
) {
  const summaryPoint = async () => ({ point: settings.getSummaryPoint(), steps: await priceSteps() });
  return handlers({
    'amx:settings:dictation:get': () => settings.getDictation(),
    'amx:settings:dictation:set': (dictation) => {
      settings.setDictation(dictation);
      // Sent behind the write, so that a listener that reads the store finds the new value.
      emit('amx:settings:dictation', dictation);
      return settings.getDictation();
    },
    'amx:settings:show': (section, item) => {
      // Nothing is stored here. An absent or empty item leaves its key out of the event
      // altogether.
      emit('amx:event', { type: 'settings_shown', section, ...(item && { item }) });
      return OK;
    },
    ...settingHandlers(settings, 'notifications', NOTIFICATIONS),
    ...settingHandlers(settings, 'personal-resources', SETTINGS.personalResources),
    'amx:settings:summary-point:get': summaryPoint,
    'amx:settings:summary-point:set': (point) => {
      settings.setSummaryPoint(point);
      return summaryPoint();
    },
  });
}
