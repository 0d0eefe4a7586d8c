import { isAuthFailureMessage } from '../../shared/authFailure.ts';
import { recordOf, type SessionEntry } from '../session/records/sessionFile.ts';
import { textOf } from '../tasks/transcript/sessionStory.ts';
import { servedTurns } from './servedTurns.ts';
import { addTurns, entriesIn, newTranscript, type Transcript, usageTurn } from './transcript.ts';

const USAGE_NAMES = { input: 'input', output: 'output', cacheRead: 'cacheRead', cacheWrite: 'cacheWrite' };
/** How a provider refuses a credential, beside what is known of its words. */
const REFUSED_CREDENTIAL = /\b40[13]\b|\bunauthorized\b|\bcredentials? (?:has |have )?expired\b/i;

/** Reads the lines of an in-process runtime's conversation, after those that were read before. */
export function parseSessionJsonl(text: string, transcript: Transcript = newTranscript()): Transcript {
  for (const entry of entriesIn(text)) {
    if (entry.type === 'session' && typeof entry.id === 'string') transcript.sessionId = entry.id;
    else if (entry.type === 'compaction') {
      const summary = typeof entry.summary === 'string' ? entry.summary : '';
      addTurns(transcript, entry, [{ kind: 'compaction', text: summary }]);
    } else if (entry.type === 'message') addMessage(transcript, entry, recordOf(entry.message) ?? {});
  }
  return transcript;
}

function addMessage(transcript: Transcript, entry: SessionEntry, message: SessionEntry): void {
  const text = textOf(message.content);
  if (message.role === 'user') addTurns(transcript, entry, servedTurns(text));
  else if (message.role === 'toolResult') {
    const toolName = typeof message.toolName === 'string' ? { toolName: message.toolName } : {};
    const [shown] = addTurns(transcript, entry, [{ kind: 'tool', text, ...toolName }]);
    if (message.isError === true) transcript.error = shown?.text ?? null;
  } else if (message.role === 'assistant') {
    const usage = recordOf(message.usage);
    const counted = usageTurn(usage, USAGE_NAMES, recordOf(usage?.cost)?.total ?? usage?.cost);
    addTurns(transcript, entry, [...(text === '' ? [] : [{ kind: 'assistant' as const, text }]), ...counted]);
    if (message.stopReason !== 'error') transcript.authFailure = false;
    else {
      const words = typeof message.errorMessage === 'string' ? message.errorMessage : '';
      const failure = { kind: 'error', text: words } as const;
      const [shown] = addTurns(transcript, { ...entry, id: `${entry.id}/error` }, [failure]);
      transcript.error = shown?.text ?? null;
      transcript.authFailure = isAuthFailureMessage(words) || REFUSED_CREDENTIAL.test(words);
    }
  }
}
