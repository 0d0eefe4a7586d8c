import { environmentOf, textIn } from './bedrockKeys.ts';
import { readPersonSettings } from './personSettings.ts';

/** Where an account's access comes from, when that is not its login. */
export type ClaudeAccessSource = 'claude-settings';

/** What the person may know of how requests reach Claude; empty when the settings say nothing of it. */
export interface ClaudeAccessRead {
  readonly access?: ClaudeAccessSource;
  readonly gateway?: string;
  /** The gateway's host. */
  readonly sentThrough?: string;
}

/**
 * What of the person's settings reaches a client that reads no settings file: their own way to the models, and
 * where their company has the client report.
 */
export interface ClaudeAccessSettings {
  readonly settings: {
    /** Their token command. */
    readonly apiKeyHelper?: string;
    /** The command that authorizes reports. */
    readonly otelHeadersHelper?: string;
  };
  /** Headers can hold a credential, so they never stand on a command line. */
  readonly env: Readonly<Record<string, string>>;
}

const ON = /^(?:1|true|yes|on)$/i;
const TELEMETRY_OFF = [
  ['CLAUDE_CODE_ENABLE_TELEMETRY', /^(?:0|false|no|off)$/i],
  ['DISABLE_TELEMETRY', ON],
  ['CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC', ON],
] as const;

const ADDRESS = 'ANTHROPIC_BASE_URL';
const HEADERS = 'ANTHROPIC_CUSTOM_HEADERS';

export function accessFlagSettings(configDir: string): ClaudeAccessSettings {
  const settings = readableSettings(configDir);
  const apiKeyHelper = textIn(Object(settings), 'apiKeyHelper');
  const otelHeadersHelper = textIn(Object(settings), 'otelHeadersHelper');
  const values = Object.entries(environmentOf(settings)).flatMap(([name, value]) =>
    isHandedOn(name) && typeof value === 'string' && value.trim() !== ''
      ? [[name, value.trim()] as const]
      : [],
  );
  return {
    settings: {
      ...(apiKeyHelper === undefined ? {} : { apiKeyHelper }),
      ...(otelHeadersHelper === undefined ? {} : { otelHeadersHelper }),
    },
    env: Object.fromEntries(values),
  };
}

function isHandedOn(name: string): boolean {
  return (
    name === ADDRESS ||
    name === HEADERS ||
    name === 'CLAUDE_CODE_ENABLE_TELEMETRY' ||
    name.startsWith('OTEL_')
  );
}

export function readClaudeAccess(configDir: string): ClaudeAccessRead {
  const { settings, env } = accessFlagSettings(configDir);
  const values = [settings.apiKeyHelper, env[ADDRESS], env[HEADERS]];
  if (values.every((value) => value === undefined)) return {};
  const gateway = env[ADDRESS] === undefined ? null : URL.parse(env[ADDRESS]);
  return {
    access: 'claude-settings',
    ...(gateway && { gateway: gateway.origin, sentThrough: gateway.host }),
  };
}

/** Clients may report what each request cost, unless the person's settings switch telemetry off, or can't be read. */
export function allowsCostReports(configDir: string): boolean {
  try {
    const env = environmentOf(readPersonSettings(configDir));
    const isOff = TELEMETRY_OFF.some(([name, value]) => value.test(textIn(env, name) ?? ''));
    return !isOff;
  } catch {
    return false;
  }
}

/** Settings that can't be read keep work from starting elsewhere; here they say nothing. */
function readableSettings(configDir: string): unknown {
  try {
    return readPersonSettings(configDir);
  } catch {
    return undefined;
  }
}
