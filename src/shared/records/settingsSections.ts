/** The sections of Settings. A computer that can't keep secrets has no Secrets. */
export const SETTINGS_SECTION_NAMES = [
  'general',
  'appearance',
  'panels',
  'runbooks',
  'keyboard',
  'projects',
  'integrations',
  'secrets',
  'automation',
  'subscriptions',
  'usage',
  'devices',
] as const;
export type SettingsSectionName = (typeof SETTINGS_SECTION_NAMES)[number];
