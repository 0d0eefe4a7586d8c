import { useState } from 'react';
import { barSegments } from './parts.ts';

/** A bar with more segments than this draws them closer together. */
export const MANY_PARTS = 30;

export interface PartsBarProps {
  /** What `barWords` wrote. */
  readonly words: string;
  /** Told the part that the pointer rests on, and null when it leaves. */
  readonly onRest: (partId: string, segment: Element | null) => void;
}

/** How the parts of a folded task stand, each a segment that tells of itself when the pointer rests on it. */
export function PartsBar({ words, onRest }: PartsBarProps) {
  const [rested, setRested] = useState<number>();
  const segments = barSegments(words);
  return (
    <span data-now-bar aria-hidden="true" data-now-many={segments.length > MANY_PARTS ? '' : undefined}>
      {segments.map(({ state, id }, place) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: a segment is its place.
          key={place}
          data-now-part={state}
          data-now-part-index={place}
          data-now-part-id={id ?? undefined}
          data-now-part-rested={rested === place ? '' : undefined}
          onPointerEnter={({ currentTarget }) => {
            setRested(place);
            if (id !== null) onRest(id, currentTarget);
          }}
          onPointerLeave={() => {
            setRested(undefined);
            if (id !== null) onRest(id, null);
          }}
        />
      ))}
    </span>
  );
}
