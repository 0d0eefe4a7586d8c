import type { ReactNode } from 'react';
import { Label } from '../design/index.ts';

export interface CellProps {
  readonly label: string;
  /** Names the fact for whoever looks it up on the page. */
  readonly fact: string;
  /** The whole value, where its words are cut. */
  readonly title?: string;
  readonly children: ReactNode;
}

/** One fact of the strip: its label over its value. */
export function Cell({ label, fact, title, children }: CellProps) {
  return (
    <div className="fact-cell" data-task-fact={fact} title={title}>
      <Label>{label}</Label>
      <span className="fact-value">{children}</span>
    </div>
  );
}
