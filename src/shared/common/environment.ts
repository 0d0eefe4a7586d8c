/** A setting's variable starts with the first; those who set up an earlier edition still name the second. */
export const SETTING_PREFIXES = ['AMBROVEX_', 'ZW3000_'] as const;

/** A setting by its name without prefix. One that is set to nothing is set: the older name no longer counts. */
export function settingFrom(
  environment: Readonly<Record<string, string | undefined>>,
  name: string,
): string | undefined {
  return SETTING_PREFIXES.map((prefix) => environment[prefix + name]).find((value) => value !== undefined);
}

/**
 * The environment without the AWS sign-ins that a person's shell may carry, so that a session for anything but
 * Amazon Bedrock is never billed to one. The environment given stays as it is.
 */
export function withoutAwsEnvironment<Value>(
  environment: Readonly<Record<string, Value>>,
): Record<string, Value> {
  return Object.fromEntries(
    Object.entries(environment).filter(([name]) => !isAwsSetting(name.toUpperCase())),
  );
}

function isAwsSetting(name: string): boolean {
  return name.startsWith('AWS_') || name === 'CLAUDE_CODE_USE_BEDROCK';
}
