import type { ReactNode } from 'react';
import './ComposerShell.css';

export interface ComposerShellProps {
  readonly size: 'main-message' | 'reply';
  /** The field, between whatever stands before and after it. */
  readonly children: ReactNode;
}

/** The frame of a message's field, which shows that the field has the focus. */
export function ComposerShell({ size, children }: ComposerShellProps) {
  return (
    <div className="kit-composer-shell" data-size={size}>
      {children}
    </div>
  );
}
