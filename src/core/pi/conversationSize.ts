import type { Message } from '@earendil-works/pi-ai';
import type { AgentSession } from '@earendil-works/pi-coding-agent';
import { runtimeLibrary } from './runtimeLibrary.ts';

export type ConversationMessages = AgentSession['messages'];

/** How many tokens a model would read, as far as can be told before it did. */
export type CountTokens = (messages: ConversationMessages) => number;

/**
 * Counts from the last answer's own usage, and estimates what came after it. Without one, the prompt and the
 * tools count once, however often the record declares them.
 */
export async function tokenCounter(): Promise<CountTokens> {
  const { agent, ai } = await runtimeLibrary();
  const { estimateContextTokens } = await import('@earendil-works/pi-ai/utils/estimate');
  return (messages) => {
    const read = agent.convertToLlm(messages);
    const estimate = estimateContextTokens(read);
    if (estimate.lastUsageIndex !== null) return estimate.tokens;
    const said = read.filter((message) => message.role !== 'system');
    const declared: Message[] = [ai.getCurrentSystemMessage(read) ?? []].flat();
    return estimateContextTokens([...declared, ...said]).tokens;
  };
}
