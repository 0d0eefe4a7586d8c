// Loaded late, since it brings the reader of markdown.

import { plainLine } from '../../shared/answer/plainLine.ts';
import { excerpt } from '../../shared/common/cutText.ts';
import type { ReplyLine } from '../../shared/records/conversation.ts';

/** The most characters of an answer that its one line holds; the rest is read in the conversation. */
const LINE_LIMIT = 400;

/**
 * An answer as it stands beside its message: one line without the marks of its markdown, and the words whole where the line
 * is not all of them.
 */
export function answerLine(words: string): ReplyLine {
  const text = excerpt(plainLine(words), LINE_LIMIT);
  return { text, ...(text !== words && { words }), eligibility: 'completed' };
}
