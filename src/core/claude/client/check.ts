import { compareSemver } from '../../../shared/common/semver.ts';
import type { ChildEnvironment } from '../../processes/hostEnv.ts';
import { primeClaudeExecutable } from './find.ts';
import { readClaudeClientVersion } from './run.ts';
import { CLAUDE_CLIENT_MISSING_TEXT, claudeClientOutdatedText } from './words.ts';

/** The oldest client whose stream and settings the sessions rely on. */
export const CLAUDE_CLIENT_FLOOR = '2.1.200';

export type ClaudeClientCheck =
  | { readonly state: 'ready'; readonly executable: string; readonly version?: string }
  | { readonly state: 'missing' }
  | {
      readonly state: 'outdated';
      readonly executable: string;
      readonly version: string;
      readonly floor: string;
    };

/** What a person reads of a check; nothing when the client is ready. */
export function claudeClientIssueText(check: ClaudeClientCheck): string | undefined {
  if (check.state === 'ready') return undefined;
  return check.state === 'missing'
    ? CLAUDE_CLIENT_MISSING_TEXT()
    : claudeClientOutdatedText(check.version, check.floor);
}

/** Whether the person's client is there and new enough. One that tells no version is taken as it is. */
export async function checkClaudeClient(env: ChildEnvironment): Promise<ClaudeClientCheck> {
  const executable = await primeClaudeExecutable(env);
  if (executable === undefined) return { state: 'missing' };
  const version = await readClaudeClientVersion(executable);
  if (version === undefined) return { state: 'ready', executable };
  const order = compareSemver(version, CLAUDE_CLIENT_FLOOR);
  if (order === null || order >= 0) return { state: 'ready', executable, version };
  return { state: 'outdated', executable, version, floor: CLAUDE_CLIENT_FLOOR };
}
