import { excerpt } from '../../shared/common/cutText.ts';
import type { ReplyLine } from '../../shared/records/conversation.ts';
import { plainProblem } from '../../shared/words/plainProblem.ts';

/** The most characters of an answer that its one line holds; the rest is read in the conversation. */
const LINE_LIMIT = 400;

/** An answer as it stands beside its message: one line, and the words whole where the line is not all of them. */
export function answerLine(words: string): ReplyLine {
  const text = excerpt(words.replace(/\s+/g, ' ').trim(), LINE_LIMIT);
  return { text, ...(text !== words && { words }), eligibility: 'completed' };
}

/** What went wrong, in words for the captain and never the provider's own. */
export function problemLine(error: string): ReplyLine {
  return { text: plainProblem(error), problem: true };
}
