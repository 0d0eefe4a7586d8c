import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { focusTakenElsewhere } from '../focus/available.ts';

export interface GateBandProps {
  readonly title: string;
  readonly lines?: ReactNode;
  /** Leads to the step before. */
  readonly back?: ReactNode;
  readonly children: ReactNode;
}

/** What the gate says, in the room between the steerwright and the main message. */
export function GateBand({ title, lines, back, children }: GateBandProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  // The choice that led here has gone: whoever uses the keyboard or a screen reader goes on from what is said now.
  useLayoutEffect(() => {
    if (!focusTakenElsewhere()) heading.current?.focus({ preventScroll: true });
  }, []);
  return (
    <div className="gate-band">
      <header className="gate-words">
        {back}
        <h1 ref={heading} tabIndex={-1}>
          {title}
        </h1>
        {lines}
      </header>
      {children}
    </div>
  );
}
