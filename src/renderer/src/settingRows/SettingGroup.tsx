import { type ReactNode, useId } from 'react';
import './SettingGroup.css';

export interface SettingGroupProps {
  readonly title: ReactNode;
  /** What the whole group is about, in a sentence. */
  readonly line?: ReactNode;
  /** Stands at the end of the title. */
  readonly aside?: ReactNode;
  readonly children: ReactNode;
}

/** Settings that belong together, on one card. */
export function SettingGroup({ title, line, aside, children }: SettingGroupProps) {
  const titleId = useId();
  return (
    <section className="setting-group" aria-labelledby={titleId}>
      <header className="setting-group-head">
        <h2 id={titleId}>{title}</h2>
        {aside}
        {line && <p>{line}</p>}
      </header>
      <div className="setting-group-card">{children}</div>
    </section>
  );
}
