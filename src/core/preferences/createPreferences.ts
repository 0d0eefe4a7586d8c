import type { CoreEventBus } from '../events.ts';
import { type ShellPreferencesOptions, ShellPreferencesService } from './shellPreferences.ts';

export interface PreferencesGround extends Pick<ShellPreferencesOptions, 'settings' | 'speak'> {
  readonly events: Pick<CoreEventBus, 'emit'>;
}

/** How the windows look. From here on the core speaks the language that the person chose. */
export function createPreferences({ settings, speak, events }: PreferencesGround) {
  speak(settings.getAppearance().language);
  return { preferences: new ShellPreferencesService({ settings, emit: events.emit, speak }) };
}
