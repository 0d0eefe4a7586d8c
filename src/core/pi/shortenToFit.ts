import type { AgentSession } from '@earendil-works/pi-coding-agent';
import type { ConversationMessages, CountTokens } from './conversationSize.ts';
import { runtimeLibrary } from './runtimeLibrary.ts';

/** The share of the window that the latest words may take with all that came after them, to stay as they are. */
const KEPT_SHARE = 0.8;
/** The share that the conversation may take in the request that summarises it. */
const SUMMARISED_SHARE = 0.5;
const CHARACTERS_PER_TOKEN = 3;

type Conversation = Pick<AgentSession, 'sessionManager' | 'agent' | 'model'>;

interface Plan {
  readonly summarised: ConversationMessages;
  /** The entry from which on the conversation stays, or nothing of it. */
  readonly keptFrom: string | null;
  /** The person's latest words, where they do not stay as they are. */
  readonly words: string;
}

/**
 * Puts a summary in the place of a conversation that no longer fits its model's window. A result that is too
 * large reaches the summarising request as an excerpt only. Answers what the summary used; throws when the
 * conversation cannot be shortened.
 */
export async function shortenToFit(
  conversation: Conversation,
  count: CountTokens,
  signal: AbortSignal | undefined,
) {
  const { sessionManager, agent, model } = conversation;
  if (model === undefined) throw new Error('it has no model');
  const { agent: library } = await runtimeLibrary();
  const { summarised, keptFrom, words } = await plan(conversation, count, model.contextWindow);
  const said = library.serializeConversation(library.convertToLlm(summarised));
  const length = model.contextWindow * SUMMARISED_SHARE * CHARACTERS_PER_TOKEN;
  const summary = await library.generateSummaryWithUsage(
    [{ role: 'user', content: excerpt(said, length), timestamp: Date.now() }],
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
  const text =
    words === '' ? summary.text : `${summary.text}\n\nThe latest request, word for word:\n${words}`;
  const before = count(sessionManager.buildSessionProjection().messages);
  sessionManager.appendCompaction(text, keptFrom, before, undefined, false, summary.usage);
  return summary.usage;
}

/** Keeps the latest words with all that followed them, or the words alone where a result is too large. */
async function plan({ sessionManager }: Conversation, count: CountTokens, window: number): Promise<Plan> {
  const { ai } = await runtimeLibrary();
  const { entries, messages } = sessionManager.buildSessionProjection();
  const isSaid = ({ role }: ConversationMessages[number]) => role !== 'system';
  const fixed = count(messages.filter((message) => !isSaid(message)));
  const latest = entries.findLastIndex((entry) => entry.messages.some(({ role }) => role === 'user'));
  const recent = latest === -1 ? [] : entries.slice(latest).flatMap((entry) => entry.messages);
  const whole = recent.length > 0 && fixed + count(recent) <= window * KEPT_SHARE;
  const keep = whole ? latest : entries.length;
  const summarised = entries.slice(0, keep).flatMap((entry) => entry.messages.filter(isSaid));
  const asked = sessionManager
    .getBranch()
    .flatMap((entry) => (entry.type === 'message' && entry.message.role === 'user' ? [entry.message] : []))
    .slice(-1);
  if (summarised.length === 0 || (!whole && fixed + count(asked) > window * SUMMARISED_SHARE)) {
    throw new Error('the latest words alone are too long');
  }
  return {
    summarised,
    keptFrom: entries[keep]?.sourceEntry.id ?? null,
    words: whole ? '' : asked.map(({ content }) => ai.contentText(content, '')).join(''),
  };
}

/** The beginning and the end, which tell what was asked and where it stands. */
function excerpt(text: string, length: number): string {
  if (text.length <= length) return text;
  const half = Math.floor(length / 2);
  return `${text.slice(0, half)}\n\n[… ${text.length - 2 * half} characters left out …]\n\n${text.slice(-half)}`;
}
