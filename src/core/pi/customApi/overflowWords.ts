import { getOverflowPatterns } from '@earendil-works/pi-ai/utils/overflow';

const PATTERNS = getOverflowPatterns();

/** Whether a server says, in words of its own, that a conversation is longer than its model takes. */
export function saysTooLong(words: string): boolean {
  return PATTERNS.some((pattern) => pattern.test(words));
}
