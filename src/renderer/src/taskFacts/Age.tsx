import { formatDateTime } from '../../../shared/i18n/language.ts';
import { checksFinishedAgo } from '../../../shared/taskWords/checksSpan.ts';
import { feedRelativeAge } from '../../../shared/words/relativeAge.ts';
import { RestingWords } from './RestingWords.tsx';

export interface AgeProps {
  readonly at: number;
  readonly now: number;
  readonly focusable?: boolean;
  /** After a duration: "5m ago" in place of "5m". */
  readonly ago?: boolean;
}

/** How long ago something was, with the exact time on rest. A time that lies ahead reads as no time passed. */
export function Age({ at, now, focusable = false, ago = false }: AgeProps) {
  const since = Math.max(now, at);
  const words = ago ? checksFinishedAgo(at, since) : feedRelativeAge(at, since);
  return (
    <time className="fact-age" dateTime={new Date(at).toISOString()}>
      <RestingWords words={words} rest={formatDateTime(at)} focusable={focusable} />
    </time>
  );
}
