import { steerwrightTriesAgain } from '../../shared/i18n/messages.ts';
import type { ReplyLine } from '../../shared/records/conversation.ts';
import { plainProblem } from '../../shared/words/plainProblem.ts';

/**
 * What went wrong, in words for the captain and never the provider's own. Who hears that the app serves their message again
 * doesn't write it twice.
 */
export function problemLine(error: string, triesAgain = false): ReplyLine {
  const text = [plainProblem(error), ...(triesAgain ? [steerwrightTriesAgain()] : [])].join(' ');
  return { text, problem: true };
}
