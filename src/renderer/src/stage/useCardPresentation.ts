import { type RefObject, useLayoutEffect } from 'react';
import { POINTER_IN_BODY } from '../cards/body/pointerInBody.ts';
import { motionEase, motionToken } from '../design/index.ts';

/**
 * Lets a shown card grow and shrink smoothly with what is in it. While the pointer is pressed anywhere in it the card
 * keeps its height, so that nothing moves away from under the finger.
 */
export function useCardPresentation(shell: RefObject<HTMLElement | null>, isShown: boolean): void {
  useLayoutEffect(() => {
    const element = shell.current;
    if (!element || !isShown) return;
    const page = new AbortController();
    let height = element.offsetHeight;
    let running: Animation | undefined;
    let isPressed = false;

    const follow = () => {
      if (isPressed || running) return;
      const from = height;
      height = element.offsetHeight;
      const duration = motionToken(element, '--dur-med');
      if (height === from || duration === 0) return;
      element.dataset.cardGeometry = 'following';
      running = element.animate([{ height: `${from}px` }, { height: `${height}px` }], {
        duration,
        easing: motionEase(element),
      });
      running.onfinish = () => {
        running = undefined;
        element.dataset.cardGeometry = 'natural';
        // What grew meanwhile is followed in its turn.
        follow();
      };
    };
    const hold = () => {
      if (isPressed) return;
      isPressed = true;
      const held = element.offsetHeight;
      running?.cancel();
      running = undefined;
      element.style.height = `${held}px`;
      element.dataset.cardGeometry = 'held';
    };
    const letGo = () => {
      if (!isPressed) return;
      isPressed = false;
      element.style.removeProperty('height');
      element.dataset.cardGeometry = 'natural';
      height = element.offsetHeight;
    };

    element.dataset.cardGeometry = 'natural';
    const sizes = new ResizeObserver(follow);
    sizes.observe(element);
    element.addEventListener('pointerdown', hold, { signal: page.signal });
    for (const type of ['pointerup', 'pointercancel'] as const) {
      addEventListener(type, letGo, { capture: true, signal: page.signal });
    }
    // A press in a body takes the focus into its frame, and the window has it all the same.
    const leave = () => requestAnimationFrame(() => document.hasFocus() || letGo());
    addEventListener('blur', leave, { signal: page.signal });
    const hearBody = (event: Event) => (event instanceof CustomEvent && event.detail ? hold() : letGo());
    element.addEventListener(POINTER_IN_BODY, hearBody, { signal: page.signal });
    // A body can say that it is pressed when it isn't: a pointer that moves freely in the window knows better.
    const move = ({ buttons }: PointerEvent) => buttons === 0 && letGo();
    addEventListener('pointermove', move, { capture: true, passive: true, signal: page.signal });
    return () => {
      page.abort();
      sizes.disconnect();
      running?.cancel();
      letGo();
    };
  }, [shell, isShown]);
}
