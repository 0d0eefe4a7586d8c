import type { CardMessage } from '../../../../shared/cards/thread.ts';
import { formatTime } from '../../../../shared/i18n/language.ts';
import { cardRevisedAt } from '../../../../shared/i18n/messages.ts';

/** What a line of a thread says. One that the app wrote of a revision is worded where it is drawn. */
export function lineWords({ text, at, revision }: CardMessage): string {
  return revision ? cardRevisedAt({ time: formatTime(at) }) : text;
}
