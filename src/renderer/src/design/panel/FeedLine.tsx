import type { CSSProperties, ReactNode } from 'react';
import type { Tone } from '../core/tone.ts';
import { useRestWords } from '../core/useRestWords.tsx';
import '../core/tones.css';
import './FeedLine.css';

export type FeedLineTone = Tone;

export interface FeedLineProps {
  /** One factual sentence. */
  readonly children: ReactNode;
  /** What sort of line it is, for whoever can't see the dot's colour. */
  readonly kind: string;
  /** How long ago, such as "4m". */
  readonly time?: string;
  readonly taskKey?: ReactNode;
  readonly tone?: FeedLineTone;
  readonly style?: CSSProperties;
}

/** One thing that happened, on two lines at most. */
export function FeedLine({ children, kind, time, taskKey, tone = 'neutral', style }: FeedLineProps) {
  const { trigger, words } = useRestWords<HTMLSpanElement>(children, { isName: true, onlyWhenCut: true });
  return (
    <div className="kit-feed-line" style={style}>
      <span className="kit-feed-line-dot" data-tone={tone} role="img" aria-label={kind} />
      <span {...trigger} className="kit-feed-line-words" dir="auto">
        {children}
      </span>
      {taskKey && <span className="kit-feed-line-fact">{taskKey}</span>}
      {time && <span className="kit-feed-line-fact">{time}</span>}
      {words}
    </div>
  );
}
