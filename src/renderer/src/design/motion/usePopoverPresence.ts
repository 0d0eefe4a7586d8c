import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { motionEase, motionToken } from './motionToken.ts';

/**
 * Whether a popover is drawn: at once when it opens, growing in, and after it closes for as long as it takes to
 * leave. The focus that it held goes back to its trigger.
 */
export function usePopoverPresence(
  open: boolean,
  popover: RefObject<HTMLElement | null>,
  trigger: RefObject<HTMLElement | null> | null,
): boolean {
  const [drawn, setDrawn] = useState(open);
  const wasOpen = useRef(false);
  if (open && !drawn) setDrawn(true);
  useLayoutEffect(() => {
    const element = popover.current;
    if (open === wasOpen.current || !element) return;
    wasOpen.current = open;
    for (const running of element.getAnimations()) running.cancel();
    const small = { opacity: 0, transform: `scale(${motionToken(element, '--scale-pop')})` };
    const whole = { opacity: 1, transform: 'none' };
    if (open) {
      const duration = motionToken(element, '--dur-quick');
      element.animate([small, whole], { duration, easing: motionEase(element) });
      return;
    }
    if (element.contains(document.activeElement)) trigger?.current?.focus({ preventScroll: true });
    const duration = motionToken(element, '--dur-popover-out');
    const leave = element.animate([whole, small], { duration, easing: 'ease-in', fill: 'forwards' });
    if (duration === 0) setDrawn(false);
    else leave.onfinish = () => setDrawn(false);
  });
  return open || drawn;
}
