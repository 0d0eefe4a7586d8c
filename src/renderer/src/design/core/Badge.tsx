import type { ReactNode } from 'react';
import type { Tone } from './tone.ts';
import './tones.css';
import './Badge.css';

export interface BadgeProps {
  readonly children: ReactNode;
  readonly tone?: Tone;
  readonly outline?: boolean;
}

/** A word or two about the thing it stands beside. */
export function Badge({ children, tone = 'info', outline = false }: BadgeProps) {
  return (
    <span className="kit-badge" data-tone={tone} data-outline={outline}>
      {children}
    </span>
  );
}
