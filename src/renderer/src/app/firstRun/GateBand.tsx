import type { ReactNode } from 'react';

export interface GateBandProps {
  readonly title: string;
  readonly lines?: ReactNode;
  /** Leads to the step before. */
  readonly back?: ReactNode;
  readonly children: ReactNode;
}

/** What the gate says, in the room between the steerwright and the main message. */
export function GateBand({ title, lines, back, children }: GateBandProps) {
  return (
    <div className="gate-band">
      <header className="gate-words">
        {back}
        <h1>{title}</h1>
        {lines}
      </header>
      {children}
    </div>
  );
}
