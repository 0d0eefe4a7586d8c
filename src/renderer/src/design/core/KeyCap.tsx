import type { ReactNode } from 'react';
import './KeyCap.css';

export interface KeyCapProps {
  readonly children: ReactNode;
  /** Both are drawn alike. */
  readonly size?: 'sm' | 'md';
  /** The key is pressed, and waits for the next. */
  readonly lit?: boolean;
}

export function KeyCap({ children, size = 'md', lit = false }: KeyCapProps) {
  return (
    <kbd className="kit-key-cap" data-size={size} data-lit={lit}>
      {children}
    </kbd>
  );
}
