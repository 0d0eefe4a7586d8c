import type { CSSProperties, ReactNode } from 'react';
import './Empty.css';

/** One sentence where a list has nothing, in a panel that has something. A panel with nothing at all draws nothing. */
export function Empty({ children, style }: { readonly children: ReactNode; readonly style?: CSSProperties }) {
  return (
    <p className="kit-empty" style={style}>
      {children}
    </p>
  );
}
