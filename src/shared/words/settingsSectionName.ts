/*
 * Finds the title of a Settings section through a table of message functions.
 */
import {
  panelSettingsAppearance,
  panelSettingsAutomation,
  panelSettingsDevices,
  panelSettingsGeneral,
  panelSettingsIntegrations,
  panelSettingsIntelligence,
  panelSettingsKeyboard,
  panelSettingsPanels,
  panelSettingsProjects,
  panelSettingsRunbooks,
  panelSettingsSecrets,
  panelSettingsUsage,
} from '../i18n/messages.ts';
import type { SettingsSectionName } from '../records/settingsSections.ts';

/**
 * A section without an entry doesn't compile. Keys and messages may differ in name: subscriptions
 * is titled by panelSettingsIntelligence.
 */
const NAMES: Readonly<Record<SettingsSectionName, () => string>> = {
  general: panelSettingsGeneral,
  appearance: panelSettingsAppearance,
  panels: panelSettingsPanels,
  runbooks: panelSettingsRunbooks,
  keyboard: panelSettingsKeyboard,
  projects: panelSettingsProjects,
  integrations: panelSettingsIntegrations,
  secrets: panelSettingsSecrets,
  automation: panelSettingsAutomation,
  subscriptions: panelSettingsIntelligence,
  usage: panelSettingsUsage,
  devices: panelSettingsDevices,
};

/** A section of Settings as its tab names it. */
export function settingsSectionName(section: SettingsSectionName): string {
  // The message function runs at each call, so no title is fixed when the module loads.
  return NAMES[section]();
}
