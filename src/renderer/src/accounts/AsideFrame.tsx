import { type ReactNode, useId } from 'react';
import './ConnectAside.css';

export interface AsideFrameProps {
  readonly title: string;
  /** Stands at the end of the title. */
  readonly end?: ReactNode;
  readonly children: ReactNode;
}

/** What a step of connecting an account stands in. */
export function AsideFrame({ title, end, children }: AsideFrameProps) {
  const titleId = useId();
  return (
    <section className="connect-aside" aria-labelledby={titleId} data-connect-aside>
      <header>
        <h3 id={titleId}>{title}</h3>
        {end}
      </header>
      {children}
    </section>
  );
}
