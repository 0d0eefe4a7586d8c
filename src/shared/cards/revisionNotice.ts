import { formatTime } from '../i18n/language.ts';
import { cardPartsRemoved, cardRevisedAt, cardRewrittenAt } from '../i18n/messages.ts';
import type { CardChanges } from './card.ts';

/** What a revised card says of its change: when it was, and how many parts are gone. */
export function revisionNotice({ at, rewritten, removed }: CardChanges): string {
  const time = formatTime(at);
  const when = rewritten ? cardRewrittenAt({ time }) : cardRevisedAt({ time });
  return removed > 0 ? `${when} · ${cardPartsRemoved({ count: removed })}` : when;
}
