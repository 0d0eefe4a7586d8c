import { resultsIn } from '../session/records/completedCalls.ts';
import { recordOf, type SessionEntry } from '../session/records/sessionFile.ts';
import { textOf } from '../tasks/transcript/sessionStory.ts';
import { servedTurns } from './servedTurns.ts';
import { addTurns, entriesIn, newTranscript, type Transcript, usageTurn } from './transcript.ts';

const USAGE_NAMES = {
  input: 'input_tokens',
  output: 'output_tokens',
  cacheRead: 'cache_read_input_tokens',
  cacheWrite: 'cache_creation_input_tokens',
};

/** Reads the lines of a Claude Code client's conversation, after those that were read before. */
export function parseClaudeTranscript(text: string, transcript: Transcript = newTranscript()): Transcript {
  for (const entry of entriesIn(text)) {
    const message = recordOf(entry.message) ?? {};
    if (entry.type === 'assistant') addAnswer(transcript, entry, message);
    else if (entry.type === 'user') addServed(transcript, entry, message);
    else if (entry.type === 'system' && entry.subtype === 'compact_boundary') {
      addTurns(transcript, entry, [{ kind: 'compaction', text: textOf(entry.content) }]);
    }
  }
  return transcript;
}

function addAnswer(transcript: Transcript, entry: SessionEntry, message: SessionEntry): void {
  const text = textOf(message.content);
  const isFailure = entry.isApiErrorMessage === true;
  const shown = addTurns(transcript, entry, [
    ...(text === '' ? [] : [{ kind: 'assistant' as const, text }]),
    ...usageTurn(recordOf(message.usage), USAGE_NAMES),
    ...(isFailure ? [{ kind: 'error' as const, text }] : []),
  ]);
  transcript.authFailure = isFailure && isSignInFailure(entry);
  if (isFailure) transcript.error = shown.at(-1)?.text ?? null;
}

/** Its words never count: a filter of the network can say the same. */
function isSignInFailure(entry: SessionEntry): boolean {
  const { error, apiErrorStatus = entry.api_error_status } = entry;
  return error === 'oauth_org_not_allowed' || (error === 'authentication_failed' && apiErrorStatus !== 403);
}

function addServed(transcript: Transcript, entry: SessionEntry, message: SessionEntry): void {
  const text = textOf(message.content);
  const results = resultsIn(entry);
  const shown = addTurns(transcript, entry, [
    ...results.map(({ content }) => ({ kind: 'tool' as const, text: textOf(content) })),
    ...(text === '' ? [] : servedTurns(text)),
  ]);
  const failure = results.findLastIndex(({ failed }) => failed);
  if (failure !== -1) transcript.error = shown[failure]?.text ?? null;
}
