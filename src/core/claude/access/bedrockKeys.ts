/** What one tier of the client's settings says of Amazon Bedrock; a field is absent when it says nothing. */
export interface BedrockClaudeSetup {
  readonly enabled?: boolean;
  readonly address?: string;
  readonly region?: string;
  readonly profile?: string;
  readonly skipAuth?: boolean;
}

const ON: ReadonlySet<string> = new Set(['1', 'true', 'yes', 'on']);

/** Reads these values of the tier's `env` and no other: never a key. */
export function bedrockKeys(settings: unknown): BedrockClaudeSetup {
  const env = environmentOf(settings);
  const enabled = switchIn(env, 'CLAUDE_CODE_USE_BEDROCK');
  const address = textIn(env, 'ANTHROPIC_BEDROCK_BASE_URL');
  const region = textIn(env, 'AWS_REGION');
  const profile = textIn(env, 'AWS_PROFILE');
  const skipAuth = switchIn(env, 'CLAUDE_CODE_SKIP_BEDROCK_AUTH');
  return {
    ...(enabled === undefined ? {} : { enabled }),
    ...(address === undefined ? {} : { address }),
    ...(region === undefined ? {} : { region }),
    ...(profile === undefined ? {} : { profile }),
    ...(skipAuth === undefined ? {} : { skipAuth }),
  };
}

/** The environment values that a tier of settings gives the client. */
export function environmentOf(settings: unknown): Readonly<Record<string, unknown>> {
  const env =
    typeof settings === 'object' && settings !== null && 'env' in settings ? settings.env : undefined;
  return typeof env === 'object' && env !== null && !Array.isArray(env) ? { ...env } : {};
}

/** A value that is no text, or blank, is missing. */
export function textIn(env: Readonly<Record<string, unknown>>, name: string): string | undefined {
  const { [name]: value } = env;
  return typeof value === 'string' ? value.trim() || undefined : undefined;
}

function switchIn(env: Readonly<Record<string, unknown>>, name: string): boolean | undefined {
  return name in env ? ON.has(String(env[name]).trim().toLowerCase()) : undefined;
}
