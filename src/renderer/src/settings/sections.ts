/*
 * Lists the sections of Settings in one table that gives each its label and its lazily loaded
 * content. The ids, their type and the check for a valid id all derive from that table, so a
 * section is added in one place. Which of them a window shows is decided apart, from the shell
 * state, and only 'secrets' can be left out.
 */
import type { ComponentType } from 'react';
import { fieldNames } from '../../../shared/common/fieldNames.ts';
import type { SettingsSectionName } from '../../../shared/records/settingsSections.ts';
import { settingsSectionName } from '../../../shared/words/settingsSectionName.ts';
import { type Late, late } from '../common/late.ts';
import { isView } from '../state/home/place.ts';
import type { ShellState } from '../state/shellStore.ts';

interface Section {
  /**
   * A function, so the name is looked up whenever it is drawn and not fixed when the module loads.
   */
  readonly label: () => string;
  readonly content: Late<ComponentType>;
}

/** The sections of this window's Settings, in the order of their tabs. */
export const SETTINGS_SECTIONS = {
  general: section('general', async () => (await import('./general/GeneralTab.tsx')).GeneralTab),
  appearance: section(
    'appearance',
    async () => (await import('./appearance/AppearanceTab.tsx')).AppearanceTab,
  ),
  panels: section('panels', async () => (await import('./panels/PanelsTab.tsx')).PanelsTab),
  runbooks: section('runbooks', async () => (await import('./panels/RunbooksTab.tsx')).RunbooksTab),
  keyboard: section('keyboard', async () => (await import('./keyboard/KeyboardTab.tsx')).KeyboardTab),
  projects: section('projects', async () => (await import('./projects/ProjectsTab.tsx')).ProjectsTab),
  integrations: section(
    'integrations',
    async () => (await import('./integrations/IntegrationsTab.tsx')).IntegrationsTab,
  ),
  secrets: section('secrets', async () => (await import('./secrets/SecretsTab.tsx')).SecretsTab),
  automation: section(
    'automation',
    async () => (await import('./automation/AutomationTab.tsx')).AutomationTab,
  ),
  subscriptions: section(
    'subscriptions',
    async () => (await import('./intelligence/IntelligenceTab.tsx')).IntelligenceTab,
  ),
  usage: section('usage', async () => (await import('./usage/UsageTab.tsx')).UsageTab),
  devices: section('devices', async () => (await import('./devices/DevicesTab.tsx')).DevicesTab),
} as const satisfies Readonly<Record<SettingsSectionName, Section>>;

/**
 * Taken once, as the table does not change; ownSections filters it and so keeps its order.
 */
const SECTION_IDS = fieldNames(SETTINGS_SECTIONS);

export type SettingsSectionId = keyof typeof SETTINGS_SECTIONS;

export function isSettingsSection(id: string): id is SettingsSectionId {
  // Looks at own keys only, so a string such as 'toString', which every object inherits, is not
  // taken for a section.
  return Object.hasOwn(SETTINGS_SECTIONS, id);
}

/** Those that this window has: secrets stay on a home that can keep them. */
export function ownSections({
  thisMac,
  keepsSecrets,
}: Pick<ShellState, 'thisMac' | 'keepsSecrets'>): readonly SettingsSectionId[] {
  // Both conditions must hold for 'secrets': the home keeps them, and this window is not a view by
  // the test of isView.
  return SECTION_IDS.filter((id) => id !== 'secrets' || (keepsSecrets && !isView(thisMac)));
}

/**
 * Must stay a function declaration: the table above calls it while the module loads, which works
 * because declarations are hoisted. A const arrow in this place would throw.
 */
function section(name: SettingsSectionName, load: () => Promise<ComponentType>): Section {
  return { label: () => settingsSectionName(name), content: late(load) };
}
