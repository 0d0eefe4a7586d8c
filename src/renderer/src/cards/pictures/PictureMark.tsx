import type { Ref } from 'react';
import type { Size } from '../../../../shared/cardMarkup/pictureBox.ts';
import type { CardNote } from '../../../../shared/cards/notes.ts';

/** The colours of marks, which leave the window with the picture that they are drawn on. */
export interface MarkLook {
  readonly color: string;
  readonly under: string;
}

/** The look of marks in the window's colours now. */
export function useMarkLook(): MarkLook {
  const look = getComputedStyle(document.documentElement);
  return { color: look.getPropertyValue('--captain').trim(), under: look.getPropertyValue('--bg-0').trim() };
}

export interface PictureMarkProps {
  readonly place: Pick<NonNullable<CardNote['place']>, 'box' | 'path'>;
  readonly number: number;
  /** The size of the picture, in whose pixels the place is. */
  readonly size: Size;
  readonly look: MarkLook;
  /** How much heavier the mark is drawn, for a picture that is shown small. */
  readonly weight?: number;
  readonly ref?: Ref<SVGSVGElement>;
}

/** A smaller box is a spot, which a ring shows better than the box. */
const SPOT_PART = 0.02;

/** A numbered mark over a picture, as large as the picture. */
export function PictureMark({
  place: { box, path = [] },
  number,
  size,
  look,
  weight = 1,
  ref,
}: PictureMarkProps) {
  const long = Math.max(size.width, size.height);
  const line = (weight * long) / 220;
  const spot = long * SPOT_PART;
  const isSpot = box && box.width < spot && box.height < spot;
  const points = pairs(path);
  const [x, y] = box ? [box.x, box.y] : (points[0] ?? [0, 0]);
  const badge = (weight * long) / 45;
  const at = {
    x: within(isSpot ? x - spot * 1.4 : x, badge, size.width - badge),
    y: within(isSpot ? y - spot * 1.4 : y, badge, size.height - badge),
  };
  const drawn = { fill: 'none', strokeLinejoin: 'round', strokeLinecap: 'round' } as const;
  const strokes = [
    { id: 'under', stroke: look.under, strokeWidth: line * 2.4, strokeOpacity: 0.6 },
    { id: 'line', stroke: look.color, strokeWidth: line },
  ];
  return (
    <svg
      ref={ref}
      xmlns="http://www.w3.org/2000/svg"
      className="picture-mark"
      viewBox={`0 0 ${size.width} ${size.height}`}
      width={size.width}
      height={size.height}
      aria-hidden="true"
    >
      {strokes.map(({ id, ...stroke }) =>
        isSpot ? (
          <circle key={id} cx={x + box.width / 2} cy={y + box.height / 2} r={spot} {...drawn} {...stroke} />
        ) : box ? (
          <rect key={id} {...box} rx={line} {...drawn} {...stroke} />
        ) : (
          <polyline key={id} points={points.map((point) => point.join()).join(' ')} {...drawn} {...stroke} />
        ),
      )}
      <circle cx={at.x} cy={at.y} r={badge} fill={look.color} stroke={look.under} strokeWidth={line / 2} />
      <text
        x={at.x}
        y={at.y}
        fill={look.under}
        fontFamily="sans-serif"
        fontSize={badge * 1.25}
        fontWeight="700"
        textAnchor="middle"
        dominantBaseline="central"
      >
        {number}
      </text>
    </svg>
  );
}

function pairs(path: readonly number[]): readonly (readonly [number, number])[] {
  return Array.from({ length: Math.floor(path.length / 2) }, (_, at) => [
    path[2 * at] ?? 0,
    path[2 * at + 1] ?? 0,
  ]);
}

function within(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
