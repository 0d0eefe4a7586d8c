import { motionEase, motionToken } from '../../design/index.ts';

/** How much later each pill sets out than the one before it. */
const STEP_MS = 24;

/** Lets each pill of a row slide from its beginning to its place, and its figures follow. */
export function glideIn(row: HTMLElement): readonly Animation[] {
  const duration = motionToken(row, '--dur-med');
  if (duration === 0) return [];
  const easing = motionEase(row);
  return parts(row).flatMap(({ part, fromStart }, place) => {
    const delay = place * STEP_MS;
    const slide = [{ transform: `translateX(${fromStart}px)`, opacity: place === 0 ? 1 : 0 }, {}];
    const figures = [...part.querySelectorAll('[data-pf-count]')].map((count) =>
      count.animate([{ opacity: 0 }, {}], {
        duration,
        delay: delay + duration / 2,
        easing,
        fill: 'backwards',
      }),
    );
    return [part.animate(slide, { duration, delay, easing, fill: 'backwards' }), ...figures];
  });
}

/** Plays the same back, and calls `onGone` at its end unless the returned function was called before. */
export function glideOut(row: HTMLElement, onGone: () => void): () => void {
  const duration = motionToken(row, '--dur-med');
  let isOver = false;
  const moves = parts(row).map(({ part, fromStart }) => {
    const stays = part.getAttribute('aria-checked') === 'true';
    const away = { transform: `translateX(${fromStart}px)`, opacity: stays ? 1 : 0 };
    return part.animate([{}, away], { duration, easing: motionEase(row), fill: 'forwards' });
  });
  void Promise.allSettled(moves.map(({ finished }) => finished)).then(() => {
    if (!isOver) onGone();
  });
  return () => {
    isOver = true;
    for (const move of moves) move.cancel();
  };
}

/** The row's pills and buttons, each with its way back to where the row begins. */
function parts(row: HTMLElement): readonly { readonly part: Element; readonly fromStart: number }[] {
  const all = [...row.querySelectorAll<HTMLElement>('button')];
  const isRightToLeft = getComputedStyle(row).direction === 'rtl';
  const edge = (part: HTMLElement) => (isRightToLeft ? part.offsetLeft + part.offsetWidth : part.offsetLeft);
  const [first] = all;
  return all.map((part) => ({ part, fromStart: first ? edge(first) - edge(part) : 0 }));
}
