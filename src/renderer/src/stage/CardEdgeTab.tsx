import type { PointerEvent } from 'react';
import { cardViewDragEdge } from '../../../shared/i18n/messages.ts';
import { CARD_WIDTH_PX } from '../../../shared/looks/window.ts';
import { CARD_DRAG_MIN } from './geometry.ts';

const KEY_STEP_PX = 40;

export interface CardEdgeTabProps {
  readonly width: number;
  /** Takes the width that the person gives the card; none for the card's own. */
  readonly onDrag: (width: number | undefined) => void;
}

/** The tab at a card's edge by which it is made wider or narrower. Pressed twice, the card takes its own width again. */
export function CardEdgeTab({ width, onDrag }: CardEdgeTabProps) {
  const follow = (event: PointerEvent<HTMLElement>) => {
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
    const card = event.currentTarget.parentElement?.getBoundingClientRect();
    if (!card) return;
    // The card stays in the middle, so that each edge moves half of what it gains.
    const half = Math.abs(event.clientX - (card.left + card.right) / 2);
    onDrag((2 * half) / event.currentTarget.currentCSSZoom);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule between two parts of a text is something else.
    <div
      className="card-edge-tab"
      role="separator"
      aria-orientation="vertical"
      aria-label={cardViewDragEdge()}
      aria-valuenow={Math.round(width)}
      aria-valuemin={CARD_DRAG_MIN}
      aria-valuemax={CARD_WIDTH_PX.full}
      tabIndex={-1}
      onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
      onPointerMove={follow}
      onDoubleClick={() => onDrag(undefined)}
      onKeyDown={({ key }) => {
        if (key === 'ArrowLeft' || key === 'ArrowRight') {
          onDrag(width + (key === 'ArrowRight' ? KEY_STEP_PX : -KEY_STEP_PX));
        }
      }}
    />
  );
}
