/*
 * Lays out a line as a mark beside its body, with kind, id and tone as data attributes. The mark
 * is hidden from screen readers, so whatever it tells them has to stand in the children too.
 */
import type { ReactNode } from 'react';
import type { CrewLine } from '../../../shared/records/crewTranscript.ts';

export type LineTone = 'hot' | 'captain' | 'danger';

export interface LineProps {
  readonly kind: CrewLine['kind'];
  readonly id: string;
  readonly mark?: string;
  /**
   * Undefined leaves `data-tone` off the element altogether.
   */
  readonly tone?: LineTone | undefined;
  readonly children: ReactNode;
}

/** One line of a crewmate's conversation, behind its mark. */
export function Line({ kind, id, mark = '', tone, children }: LineProps) {
  return (
    <div className="crewmate-line" data-crew-line={kind} data-crew-id={id} data-tone={tone}>
      <span className="crewmate-mark" aria-hidden="true">
        {mark}
      </span>
      <div className="crewmate-body">{children}</div>
    </div>
  );
}
