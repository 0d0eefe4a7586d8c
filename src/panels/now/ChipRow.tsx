import { focusWithRing } from '@ambrovex/ui';
import type { KeyboardEvent, ReactNode } from 'react';

export interface Chip {
  /** Null stands for all. */
  readonly id: string | null;
  readonly name: string;
  readonly count?: number | undefined;
}

export interface ChipRowProps {
  readonly label: string;
  readonly chips: readonly Chip[];
  readonly chosen: string | null;
  readonly onChoose: (id: string | null) => void;
  /** What the row and its chips are marked with. */
  readonly mark: 'projects' | 'tags';
}

/** One choice among a few. The row is one Tab stop, and the arrows move through it from end to end. */
export function ChipRow({ label, chips, chosen, onChoose, mark }: ChipRowProps): ReactNode {
  if (chips.length === 0) return null;
  const reached = chips.some(({ id }) => id === chosen) ? chosen : null;
  const marks = mark === 'tags' ? { 'data-now-tags': '' } : { 'data-now-projects': '' };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as a row.
    <div role="group" aria-label={label} {...marks} onKeyDown={moveByKey}>
      {chips.map(({ id, name, count }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === chosen}
          tabIndex={id === reached ? 0 : -1}
          data-now-nav={`${mark} ${id ?? ''}`}
          data-now-tag={mark === 'tags' ? (id ?? '') : undefined}
          onClick={() => onChoose(id)}
        >
          {name}
          {count !== undefined && <span>{count}</span>}
        </button>
      ))}
    </div>
  );
}

function moveByKey(event: KeyboardEvent<HTMLElement>): void {
  if (event.altKey || event.ctrlKey || event.metaKey) return;
  const { currentTarget: row, target, key } = event;
  const chips: readonly unknown[] = [...row.querySelectorAll('button')];
  const place = chips.indexOf(target);
  const step = getComputedStyle(row).direction === 'rtl' ? -1 : 1;
  const places: Readonly<Record<string, number>> = {
    ArrowRight: place + step,
    ArrowLeft: place - step,
    Home: 0,
    End: chips.length - 1,
  };
  const to = places[key];
  if (to === undefined) return;
  event.preventDefault();
  event.stopPropagation();
  const chip = chips[Math.max(0, Math.min(to, chips.length - 1))];
  if (chip instanceof HTMLElement) focusWithRing(chip);
}
