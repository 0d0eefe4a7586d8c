/*
 * Draws the place of one stage entry and animates it in or out when its role changes. The frame
 * remembers the role it last had, and a layout effect compares it with the new one, stops what
 * still runs and hands over to the entering or the leaving animation. Once an entry has left, its
 * id goes to `onGone`, so the owner must keep it mounted until then.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { hasShellPainted, motionEase, motionToken } from '../design/index.ts';
import { useCardPresentation } from './useCardPresentation.ts';
import type { StageEntry, StageMove } from './useStageEntries.ts';

export interface StageFrameProps extends Pick<StageEntry, 'role' | 'move'> {
  readonly id: string;
  readonly onGone: (id: string) => void;
  readonly children: ReactNode;
}

/**
 * The place of one entry on the stage. Only the shown one can be reached; one that is drawn ahead or on its way out is
 * there for nobody but the eye.
 */
export function StageFrame({ id, role, move, onGone, children }: StageFrameProps) {
  const place = useRef<HTMLDivElement>(null);
  const shell = useRef<HTMLDivElement>(null);
  // Starting from "next" makes an entry that mounts as shown count as a change, so it animates in,
  // while one that mounts drawn ahead stays still.
  const last = useRef<StageEntry['role']>('next');
  useCardPresentation(shell, role === 'shown');

  useLayoutEffect(() => {
    const element = place.current;
    const before = last.current;
    last.current = role;
    // The effect also runs when just the move or a callback changes; an unchanged role must not
    // restart the animation.
    if (!element || before === role) return;
    // An entry called back while leaving would otherwise keep the faded end state. A cancelled
    // animation doesn't fire `onfinish` either, so `onGone` isn't called for an entry that stays.
    for (const running of element.getAnimations()) running.cancel();
    if (role === 'shown') enter(element, move);
    if (role === 'leaving') return leave(element, move, () => onGone(id));
  }, [role, move, id, onGone]);

  return (
    <div
      ref={place}
      className="stage-entry"
      inert={role !== 'shown'}
      aria-hidden={role !== 'shown' || undefined}
      data-entry-id={id}
      data-stage-entry={role === 'leaving' ? 'outgoing' : role}
    >
      <div
        ref={shell}
        className="card-presentation"
        data-card-presentation
        data-card-revealed={role === 'shown' || undefined}
      >
        {children}
      </div>
    </div>
  );
}

function enter(element: HTMLElement, move: StageMove): void {
  const duration = motionToken(element, move === 'arrive' ? '--dur-arrive' : '--dur-page');
  if (duration === 0 || !hasShellPainted()) return;
  element.animate(
    [
      { opacity: 0, transform: startOf(element, move) },
      { opacity: 1, transform: 'none' },
    ],
    {
      duration,
      easing: motionEase(element),
    },
  );
}

function leave(element: HTMLElement, move: StageMove, then: () => void): (() => void) | undefined {
  const duration = motionToken(element, '--dur-quick');
  if (duration === 0) {
    then();
    return undefined;
  }
  const end =
    move === 'close'
      ? `translateY(${motionToken(element, '--move-drop')}px)`
      : `translateX(${-pageStep(element, move)}px)`;
  // The forwards fill keeps the entry invisible between the animation's end and its removal;
  // without it the entry would flash back.
  const leaving = element.animate([{ opacity: 1 }, { opacity: 0, transform: end }], {
    duration,
    easing: 'ease-out',
    fill: 'forwards',
  });
  leaving.onfinish = then;
  return undefined;
}

function startOf(element: HTMLElement, move: StageMove): string {
  switch (move) {
    case 'arrive':
      return `translateY(${motionToken(element, '--move-arrive')}px) scale(${motionToken(element, '--scale-arrive')})`;
    case 'close':
      return `translateY(${-motionToken(element, '--move-stack')}px) scale(${motionToken(element, '--scale-stack')})`;
    default:
      return `translateX(${pageStep(element, move)}px)`;
  }
}

/** The next card comes from the side that its arrow points to. */
function pageStep(element: HTMLElement, move: StageMove): number {
  // With a step of 40, left to right, "page-next" gives 40: the new card enters from the right,
  // and `leave` negates it to send the old one out to the left. Right to left turns both signs.
  const isRtl = getComputedStyle(element).direction === 'rtl';
  const step = motionToken(element, '--move-page');
  return (move === 'page-next') === isRtl ? -step : step;
}
