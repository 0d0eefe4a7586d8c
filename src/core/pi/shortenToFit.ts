import type { AgentSession } from '@earendil-works/pi-coding-agent';
import type { CountTokens } from './conversationSize.ts';
import { runtimeLibrary } from './runtimeLibrary.ts';

/** The share of the window that the summarised conversation may take, and that what stays whole may take. */
const SHARE = 0.5;
const CHARACTERS_PER_TOKEN = 3;

/**
 * Puts a summary in the place of a conversation that no longer fits its model's window. The person's latest
 * words stay as they are; a result that is too large reaches the summarising request as an excerpt only.
 * Answers what the summary used; throws when the conversation cannot be shortened.
 */
export async function shortenToFit(
  { sessionManager, agent, model }: Pick<AgentSession, 'sessionManager' | 'agent' | 'model'>,
  count: CountTokens,
  signal: AbortSignal | undefined,
) {
  const { agent: library, ai } = await runtimeLibrary();
  if (model === undefined) throw new Error('it has no model');
  const room = model.contextWindow * SHARE;
  const { entries, messages } = sessionManager.buildSessionProjection();
  const latest = entries.findLastIndex((entry) => entry.messages.some(({ role }) => role === 'user'));
  const recent = latest === -1 ? [] : entries.slice(latest).flatMap((entry) => entry.messages);
  const keep = recent.length > 0 && count(recent) <= room ? latest : entries.length;
  const earlier = entries
    .slice(0, keep)
    .flatMap((entry) => entry.messages.filter(({ role }) => role !== 'system'));
  if (!earlier.some(({ role }) => role === 'assistant'))
    throw new Error('the latest words alone are too long');
  const said = excerpt(
    library.serializeConversation(library.convertToLlm(earlier)),
    room * CHARACTERS_PER_TOKEN,
  );
  const summary = await library.generateSummaryWithUsage(
    [{ role: 'user', content: said, timestamp: Date.now() }],
    model,
    undefined,
    undefined,
    undefined,
    signal,
    undefined,
    undefined,
    agent.state.thinkingLevel,
    agent.streamFunction,
  );
  const request = recent.flatMap((message) =>
    message.role === 'user' ? ai.contentText(message.content, '') : [],
  );
  const words =
    keep === latest || request.length === 0
      ? ''
      : `\n\nThe latest request, word for word:\n${excerpt(request.join('\n\n'), (room / 2) * CHARACTERS_PER_TOKEN)}`;
  const kept = entries[keep]?.sourceEntry.id ?? null;
  sessionManager.appendCompaction(
    `${summary.text}${words}`,
    kept,
    count(messages),
    undefined,
    false,
    summary.usage,
  );
  return summary.usage;
}

/** The beginning and the end, which tell what was asked and where it stands. */
function excerpt(text: string, length: number): string {
  if (text.length <= length) return text;
  const half = Math.floor(length / 2);
  return `${text.slice(0, half)}\n\n[… ${text.length - 2 * half} characters left out …]\n\n${text.slice(-half)}`;
}
