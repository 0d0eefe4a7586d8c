import { claudeClientMissing, claudeClientOutdated } from '../../../shared/i18n/messages.ts';

/** The one wording of a missing client, in the person's language at each call. */
export const CLAUDE_CLIENT_MISSING_TEXT = claudeClientMissing;

export function claudeClientOutdatedText(version: string, floor: string): string {
  return claudeClientOutdated({ version, floor });
}
