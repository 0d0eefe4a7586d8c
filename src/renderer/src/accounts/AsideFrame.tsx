import { type ReactNode, useId } from 'react';
import './ConnectAside.css';

/** What a step of connecting an account stands in. */
export function AsideFrame({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  const titleId = useId();
  return (
    <section className="connect-aside" aria-labelledby={titleId} data-connect-aside>
      <h3 id={titleId}>{title}</h3>
      {children}
    </section>
  );
}
