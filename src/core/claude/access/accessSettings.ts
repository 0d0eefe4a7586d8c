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

/** The person's own way to the models, handed to a client that reads no settings file. */
export interface ClaudeAccessSettings {
  /** Their token command. */
  readonly settings: { readonly apiKeyHelper?: string };
  /** Address and gateway headers. Headers can hold a credential, so they never stand on a command line. */
  readonly env: Readonly<Record<string, string>>;
}

const ADDRESS = 'ANTHROPIC_BASE_URL';
const HEADERS = 'ANTHROPIC_CUSTOM_HEADERS';

export function accessFlagSettings(configDir: string): ClaudeAccessSettings {
  const settings = readableSettings(configDir);
  const env = environmentOf(settings);
  const apiKeyHelper = textIn(Object(settings), 'apiKeyHelper');
  const values = [ADDRESS, HEADERS].flatMap((name) => {
    const value = textIn(env, name);
    return value === undefined ? [] : [[name, value] as const];
  });
  return {
    settings: apiKeyHelper === undefined ? {} : { apiKeyHelper },
    env: Object.fromEntries(values),
  };
}

export function readClaudeAccess(configDir: string): ClaudeAccessRead {
  const { settings, env } = accessFlagSettings(configDir);
  if (settings.apiKeyHelper === undefined && Object.keys(env).length === 0) return {};
  const gateway = env[ADDRESS] === undefined ? null : URL.parse(env[ADDRESS]);
  return {
    access: 'claude-settings',
    ...(gateway && { gateway: gateway.origin, sentThrough: gateway.host }),
  };
}

/** Settings that can't be read keep work from starting elsewhere; here they say nothing. */
function readableSettings(configDir: string): unknown {
  try {
    return readPersonSettings(configDir);
  } catch {
    return undefined;
  }
}
