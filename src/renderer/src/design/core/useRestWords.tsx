import { type ReactNode, type RefObject, useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { motionToken } from '../motion/motionToken.ts';
import { layerOf } from './layer.ts';
import { footFor, placeBeside } from './placement.ts';
import './controls.css';
import './RestWords.css';

/** After one label has shown, the next shows at once for this long. */
const SHOWING_ON_MS = 400;
let lastHidden = Number.NEGATIVE_INFINITY;

export interface RestWords<Trigger extends HTMLElement> {
  /** What the described element takes. */
  readonly trigger: {
    readonly ref: RefObject<Trigger | null>;
    readonly onPointerEnter: () => void;
    readonly onPointerLeave: () => void;
    readonly onFocus: () => void;
    readonly onBlur: () => void;
    readonly 'aria-describedby'?: string;
  };
  /** To draw beside it. */
  readonly words: ReactNode;
}

interface RestOptions {
  /** The words only repeat what assistive technology reads anyway. */
  readonly isName?: boolean;
  /** The element shows the words itself, and needs this only where they don't fit. */
  readonly onlyWhenCut?: boolean;
}

/**
 * Words about an element that show when the pointer rests on it or the keyboard reaches it. They describe the
 * element for assistive technology too, unless they only repeat its name.
 */
export function useRestWords<Trigger extends HTMLElement>(
  words: ReactNode,
  { isName = false, onlyWhenCut = false }: RestOptions = {},
): RestWords<Trigger> {
  const id = useId();
  const ref = useRef<Trigger>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [shown, setShown] = useState(false);

  const hide = () => {
    clearTimeout(timer.current);
    if (shown) lastHidden = performance.now();
    setShown(false);
  };
  const show = (element: Trigger | null) => {
    clearTimeout(timer.current);
    if (!element || !words || (onlyWhenCut && !isCut(element))) return;
    const showing = performance.now() - lastHidden < SHOWING_ON_MS;
    timer.current = setTimeout(() => setShown(true), showing ? 0 : motionToken(element, '--delay-label'));
  };
  useEffect(() => () => clearTimeout(timer.current), []);
  useEffect(() => {
    if (!shown) return;
    const onKey = ({ key }: KeyboardEvent) => {
      if (key === 'Escape') setShown(false);
    };
    addEventListener('keydown', onKey, true);
    return () => removeEventListener('keydown', onKey, true);
  }, [shown]);

  const describes = Boolean(words) && !isName;
  return {
    trigger: {
      ref,
      onPointerEnter: () => show(ref.current),
      onPointerLeave: hide,
      onFocus: () => {
        if (ref.current?.matches(':focus-visible') && words && !onlyWhenCut) setShown(true);
      },
      onBlur: hide,
      ...(describes && { 'aria-describedby': id }),
    },
    words: (
      <>
        {describes && (
          <span id={id} hidden>
            {words}
          </span>
        )}
        {shown && words && <Label of={ref}>{words}</Label>}
      </>
    ),
  };
}

/** Letters may reach a little out of their line. */
function isCut({ scrollWidth, clientWidth, scrollHeight, clientHeight }: Element): boolean {
  return scrollWidth > clientWidth || scrollHeight > clientHeight + 4;
}

function Label({
  of,
  children,
}: {
  readonly of: RefObject<HTMLElement | null>;
  readonly children: ReactNode;
}) {
  const label = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const box = of.current?.getBoundingClientRect();
    if (label.current && box) placeBeside(label.current, box, footFor(box));
  });
  return createPortal(
    <div ref={label} className="kit-rest-words" aria-hidden="true">
      {children}
    </div>,
    layerOf(of.current),
  );
}
