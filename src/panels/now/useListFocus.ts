import { focusWithRing } from '@ambrovex/ui';
import { type FocusEvent, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { type NavStop, rovingKey } from './listNav.ts';

export interface ListFocus {
  /** The stop that Tab reaches. */
  readonly stop: string | undefined;
  readonly onFocus: (event: FocusEvent<HTMLElement>) => void;
  readonly onBlur: () => void;
  /** Moves the keyboard to a stop. */
  readonly to: (key: string | undefined) => void;
}

/** One Tab stop for the whole list. When the row that has the focus goes, the nearest one gets it, unless somebody else has. */
export function useListFocus(list: RefObject<HTMLElement | null>, stops: readonly NavStop[]): ListFocus {
  const [current, setCurrent] = useState<string>();
  const before = useRef(stops);
  const held = useRef<{ readonly element: Element; readonly hasRing: boolean }>(undefined);
  const stop = rovingKey(stops, before.current, current);

  useLayoutEffect(() => {
    before.current = stops;
    if (stop !== current) setCurrent(stop);
    if (!held.current || held.current.element.isConnected) return;
    const { hasRing } = held.current;
    held.current = undefined;
    if (document.activeElement !== document.body || !document.hasFocus()) return;
    const next = elementOf(list.current, stop);
    if (!next) return;
    if (hasRing) focusWithRing(next);
    else next.focus({ preventScroll: true, ...{ focusVisible: false } });
  }, [list, stops, stop, current]);

  return {
    stop,
    onFocus({ target }) {
      held.current = { element: target, hasRing: target.matches(':focus-visible') };
      const item = target.closest('[data-now-item]')?.querySelector('[data-now-row]') ?? target;
      const key = item.getAttribute('data-now-nav');
      if (key !== null) setCurrent(key);
    },
    onBlur() {
      // What is taken out of the page loses the focus, too, but not to somebody else.
      if (held.current?.element.isConnected) held.current = undefined;
    },
    to(key) {
      const element = elementOf(list.current, key);
      if (element) focusWithRing(element);
    },
  };
}

export function elementOf(list: HTMLElement | null, key: string | undefined): HTMLElement | undefined {
  if (!list || key === undefined) return undefined;
  return list.querySelector<HTMLElement>(`[data-now-nav="${CSS.escape(key)}"]`) ?? undefined;
}
