import { withoutAwsEnvironment } from '../../../shared/common/environment.ts';
import { type ChildEnvironment, hostEnv } from '../../processes/hostEnv.ts';
import { defaultClaudeConfigDir } from '../configDir.ts';

/**
 * What would let a client use another login than the person's own on this computer, send its work to another provider
 * that bills for it, or take itself for the child of a client that this app was started from.
 */
const NEVER_FOR_CLIENTS: ReadonlySet<string> = new Set([
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'CLAUDE_CODE_USE_VERTEX',
  'CLAUDE_CODE_USE_FOUNDRY',
  'CLAUDE_CODE_USE_MANTLE',
  'CLAUDE_CODE_USE_ANTHROPIC_AWS',
  'CLAUDE_CODE_USE_ANTHROPIC_GOOGLE_CLOUD',
  'ANTHROPIC_FOUNDRY_API_KEY',
  'ANTHROPIC_FOUNDRY_AUTH_TOKEN',
  'CLAUDECODE',
  'CLAUDE_CODE_SESSION_ID',
  'CLAUDE_CODE_SSE_PORT',
  'CLAUDE_CONFIG_DIR',
]);

/**
 * An environment as every client gets it: it names this app as the caller, carries no sign-in of its own and
 * leads to the given configuration folder. The default folder is never named, since a client that is told its
 * folder looks elsewhere for the login that the person made without naming one.
 */
export function clientEnvironment(base: ChildEnvironment, configDir: string): ChildEnvironment {
  const kept = Object.entries(withoutAwsEnvironment(base)).filter(([name]) => !NEVER_FOR_CLIENTS.has(name));
  return {
    ...Object.fromEntries(kept),
    CLAUDE_CODE_ENTRYPOINT: 'ambrovex',
    ...(configDir === defaultClaudeConfigDir(base) ? {} : { CLAUDE_CONFIG_DIR: configDir }),
  };
}

/** For the commands that the app runs beside its sessions. */
export function directEnvironment(configDir?: string): ChildEnvironment {
  const base = hostEnv();
  return clientEnvironment(base, configDir ?? defaultClaudeConfigDir(base));
}
