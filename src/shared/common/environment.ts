/** A setting's variable starts with the first; those who set up an earlier edition still name the second. */
export const SETTING_PREFIXES = ['AMBROVEX_', 'ZW3000_'] as const;

/** A setting by its name without prefix. One that is set to nothing is set: the older name no longer counts. */
export function settingFrom(
  environment: Readonly<Record<string, string | undefined>>,
  name: string,
): string | undefined {
  return SETTING_PREFIXES.map((prefix) => environment[prefix + name]).find((value) => value !== undefined);
}
