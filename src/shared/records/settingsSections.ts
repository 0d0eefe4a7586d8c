/** The sections of Settings that every window has. */
export const SETTINGS_SECTION_NAMES = [
  'general',
  'appearance',
  'panels',
  'runbooks',
  'keyboard',
  'projects',
  'automation',
  'subscriptions',
  'usage',
  'devices',
] as const;
export type SettingsSectionName = (typeof SETTINGS_SECTION_NAMES)[number];
