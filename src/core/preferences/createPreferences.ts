/*
 * Sets the core to the saved language, then builds the panels switch and the preferences service
 * over the same settings.
 */
import type { CoreEventBus } from '../events.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import { PanelsSwitch } from './panelsSwitch.ts';
import { type ShellPreferencesOptions, ShellPreferencesService } from './shellPreferences.ts';

export interface PreferencesGround extends Pick<ShellPreferencesOptions, 'speak'> {
  readonly settings: ShellPreferencesOptions['settings'] & Pick<SettingsStore, 'get' | 'set'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
}

/** How the windows look. From here on the core speaks the language that the person chose. */
export function createPreferences({ settings, speak, events }: PreferencesGround) {
  speak(settings.getAppearance().language);
  // The service subscribes to this very instance, so a change made through the returned switch
  // reaches the windows as a push.
  const panelsSwitch = new PanelsSwitch(settings);
  return {
    panelsSwitch,
    preferences: new ShellPreferencesService({ settings, panels: panelsSwitch, emit: events.emit, speak }),
  };
}
