import { focusWithRing } from '@ambrovex/ui';
import { type RefObject, useCallback, useEffect, useRef } from 'react';

/** What is to have the keyboard may be drawn a few frames later. */
const FRAMES_TRIED = 30;
/** An entry has to be read first, which a busy computer takes its time for. */
const FRAMES_READ = 300;

/** The graph's drawing, or the one row that Tab reaches. */
export const PANE = '[data-know-drawing], .know-pane [data-know-row][tabindex="0"]';
/** The inspector's section that is shown. */
export const SECTION = '.know-inspector [role="tab"][aria-selected="true"]';
/** There is always one, where a pane has nothing to go to. */
const TAB = '.know-head [role="tab"][aria-selected="true"]';

export type Reach = (part: string) => void;

/** Gives the keyboard to a part of the browser as soon as that is drawn, and the document has the keyboard itself. */
export function useReach(root: RefObject<HTMLElement | null>): Reach {
  const goal = useRef<string>(undefined);
  const frame = useRef(0);
  const reach = useCallback(
    (part: string) => {
      goal.current = part;
      cancelAnimationFrame(frame.current);
      const look = (frames: number) => {
        const element = root.current?.querySelector<HTMLElement>(frames > 0 ? part : `${part}, ${TAB}`);
        if (element?.checkVisibility() && document.hasFocus()) {
          goal.current = undefined;
          focusWithRing(element);
        } else if (frames > 0) {
          frame.current = requestAnimationFrame(() => look(frames - 1));
        }
      };
      // The change that asks for it is drawn first.
      frame.current = requestAnimationFrame(() => look(part === PANE ? FRAMES_TRIED : FRAMES_READ));
    },
    [root],
  );
  useEffect(() => {
    // The window gives the keyboard to the whole document; a press comes with a place of its own.
    const hear = () =>
      setTimeout(() => {
        if (document.activeElement === document.body) reach(goal.current ?? PANE);
      });
    const press = () => {
      goal.current = undefined;
      cancelAnimationFrame(frame.current);
    };
    addEventListener('focus', hear);
    document.addEventListener('pointerdown', press, { capture: true });
    return () => {
      removeEventListener('focus', hear);
      document.removeEventListener('pointerdown', press, { capture: true });
      cancelAnimationFrame(frame.current);
    };
  }, [reach]);
  return reach;
}
