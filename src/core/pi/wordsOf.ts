import type { AssistantMessage } from '@earendil-works/pi-ai';

/** What an answer says, without its thoughts and calls. */
export function wordsOf({ content }: Pick<AssistantMessage, 'content'>): string {
  return content
    .map((part) => (part.type === 'text' ? part.text : ''))
    .join('')
    .trim();
}
