import { plainLine } from '../../shared/answer/plainLine.ts';
import { excerpt } from '../../shared/common/cutText.ts';
import { steerwrightTriesAgain } from '../../shared/i18n/messages.ts';
import type { ReplyLine } from '../../shared/records/conversation.ts';
import { plainProblem } from '../../shared/words/plainProblem.ts';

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

/**
 * What went wrong, in words for the captain and never the provider's own. Who hears that the app serves their message again
 * doesn't write it twice.
 */
export function problemLine(error: string, triesAgain = false): ReplyLine {
  const text = [plainProblem(error), ...(triesAgain ? [steerwrightTriesAgain()] : [])].join(' ');
  return { text, problem: true };
}
