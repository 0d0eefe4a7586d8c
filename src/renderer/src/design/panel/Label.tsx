import type { ReactNode } from 'react';
import './Label.css';

export interface LabelProps {
  readonly children: ReactNode;
  /** How many things the label stands over. */
  readonly count?: number | undefined;
}

/** The quiet heading of a group. */
export function Label({ children, count }: LabelProps) {
  return (
    <span className="kit-label">
      {children}
      {count !== undefined && <span className="kit-label-count">{count}</span>}
    </span>
  );
}
