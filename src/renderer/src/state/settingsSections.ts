import {
  panelSettingsAppearance,
  panelSettingsGeneral,
  panelSettingsIntelligence,
  panelSettingsKeyboard,
  panelSettingsUsage,
} from '../../../shared/i18n/messages.ts';

/** The sections of this window's Settings, in the order of their tabs, each with its label. */
export const SETTINGS_SECTIONS = {
  general: panelSettingsGeneral,
  appearance: panelSettingsAppearance,
  keyboard: panelSettingsKeyboard,
  subscriptions: panelSettingsIntelligence,
  usage: panelSettingsUsage,
} as const satisfies Readonly<Record<string, () => string>>;

export type SettingsSectionId = keyof typeof SETTINGS_SECTIONS;

export function isSettingsSection(id: string): id is SettingsSectionId {
  return Object.hasOwn(SETTINGS_SECTIONS, id);
}
