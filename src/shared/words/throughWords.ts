import { conversationFromCommand } from '../i18n/messages.ts';
import { CAPTAIN_COMMAND, type Through } from '../records/through.ts';

/** Where the captain's words came from, unless a window sent them. */
export function throughWords({ through }: { readonly through?: Through | undefined }): string | undefined {
  return through && conversationFromCommand({ command: CAPTAIN_COMMAND });
}
