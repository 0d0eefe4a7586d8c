import { type CSSProperties, type ReactNode, useId, useState } from 'react';
import { ChevronGlyph } from '../core/icons.tsx';
import { useInPlaceReveal } from '../motion/useInPlaceReveal.ts';
import { Label } from './Label.tsx';
import '../core/controls.css';
import './Disclosure.css';

export interface DisclosureProps {
  readonly label: ReactNode;
  /** What opening the group brings, shown while it is closed. */
  readonly count?: number;
  readonly defaultOpen?: boolean;
  /** Given, the caller holds the state, and hears of each change through `onToggle`. */
  readonly open?: boolean;
  readonly onToggle?: (open: boolean) => void;
  readonly children: ReactNode;
  readonly style?: CSSProperties;
}

/** A group that is calm until someone opens it. */
export function Disclosure({
  label,
  count,
  defaultOpen = false,
  open,
  onToggle,
  children,
  style,
}: DisclosureProps) {
  const [own, setOwn] = useState(defaultOpen);
  const shown = open ?? own;
  const revealed = useInPlaceReveal(shown);
  const body = useId();
  return (
    <section style={style}>
      <button
        type="button"
        className="kit-disclosure-head"
        aria-expanded={shown}
        aria-controls={shown ? body : undefined}
        onClick={() => {
          setOwn(!shown);
          onToggle?.(!shown);
        }}
      >
        <ChevronGlyph size={12} />
        <Label count={shown ? undefined : count}>{label}</Label>
      </button>
      {shown && (
        <div id={body} data-in-place-reveal={revealed ? 'drift' : undefined}>
          {children}
        </div>
      )}
    </section>
  );
}
