import { withoutAwsEnvironment } from '../../../shared/common/environment.ts';
import { type ChildEnvironment, hostEnv } from '../../hostEnv.ts';

/**
 * What would let a client use another sign-in than the person's Claude login, or take itself for the child of a
 * client that this app was started from.
 */
const NEVER_FOR_CLIENTS: ReadonlySet<string> = new Set([
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'CLAUDECODE',
  'CLAUDE_CODE_SESSION_ID',
  'CLAUDE_CODE_SSE_PORT',
]);

/** An environment as every client gets it: it names this app as the caller and carries no sign-in of its own. */
export function clientEnvironment(base: ChildEnvironment): ChildEnvironment {
  const kept = Object.entries(withoutAwsEnvironment(base)).filter(([name]) => !NEVER_FOR_CLIENTS.has(name));
  return { ...Object.fromEntries(kept), CLAUDE_CODE_ENTRYPOINT: 'ambrovex' };
}

/** For the commands that the app runs beside its sessions. */
export function directEnvironment(): ChildEnvironment {
  return clientEnvironment(hostEnv());
}
