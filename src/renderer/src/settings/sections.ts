import type { ComponentType } from 'react';
import { fieldNames } from '../../../shared/common/fieldNames.ts';
import {
  panelSettingsAppearance,
  panelSettingsGeneral,
  panelSettingsIntelligence,
  panelSettingsKeyboard,
  panelSettingsProjects,
  panelSettingsUsage,
} from '../../../shared/i18n/messages.ts';
import { type Late, late } from '../common/late.ts';

interface Section {
  readonly label: () => string;
  readonly content: Late<ComponentType>;
}

/** The sections of this window's Settings, in the order of their tabs. */
export const SETTINGS_SECTIONS = {
  general: section(panelSettingsGeneral, async () => (await import('./general/GeneralTab.tsx')).GeneralTab),
  appearance: section(
    panelSettingsAppearance,
    async () => (await import('./appearance/AppearanceTab.tsx')).AppearanceTab,
  ),
  keyboard: section(
    panelSettingsKeyboard,
    async () => (await import('./keyboard/KeyboardTab.tsx')).KeyboardTab,
  ),
  projects: section(
    panelSettingsProjects,
    async () => (await import('./projects/ProjectsTab.tsx')).ProjectsTab,
  ),
  subscriptions: section(
    panelSettingsIntelligence,
    async () => (await import('./intelligence/IntelligenceTab.tsx')).IntelligenceTab,
  ),
  usage: section(panelSettingsUsage, async () => (await import('./usage/UsageTab.tsx')).UsageTab),
} as const satisfies Readonly<Record<string, Section>>;

export const SETTINGS_SECTION_IDS = fieldNames(SETTINGS_SECTIONS);

export type SettingsSectionId = keyof typeof SETTINGS_SECTIONS;

export function isSettingsSection(id: string): id is SettingsSectionId {
  return Object.hasOwn(SETTINGS_SECTIONS, id);
}

function section(label: () => string, load: () => Promise<ComponentType>): Section {
  return { label, content: late(load) };
}
