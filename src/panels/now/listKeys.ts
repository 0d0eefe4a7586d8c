import { focusWithRing } from '@ambrovex/ui';
import type { KeyboardEvent } from 'react';
import type { ListedGroupKey } from './listedGroups.ts';
import { type NavStop, nowNavMove } from './listNav.ts';
import type { MenuPlace } from './RowMenu.tsx';

/** How far a row's menu stands in from the row. */
const MENU_INDENT = 24;

export interface ListKeys {
  readonly stops: readonly NavStop[];
  readonly to: (key: string) => void;
  readonly toggle: (group: ListedGroupKey) => void;
  readonly fold: (taskId: string) => void;
  readonly menu: (taskId: string, at: MenuPlace) => void;
  /** Lets go of whatever Escape ends, and answers whether there was something. */
  readonly leave: () => boolean;
}

/** The keys of the list: the arrows walk it like a tree, into a row's own controls and back, and Space opens its menu. */
export function listKeysOf({ stops, to, toggle, fold, menu, leave }: ListKeys) {
  return (event: KeyboardEvent<HTMLElement>): void => {
    const { target, altKey, ctrlKey, metaKey, shiftKey } = event;
    if (!(target instanceof HTMLElement) || altKey || ctrlKey || metaKey || shiftKey) return;
    if (isTaken(mirrored(event), target)) {
      event.preventDefault();
      event.stopPropagation();
    }
  };

  function isTaken(key: string, target: HTMLElement): boolean {
    const item = target.closest('[data-now-item]');
    const row = item?.querySelector<HTMLElement>('[data-now-row]');
    const controls = [...(item?.querySelectorAll<HTMLElement>('[data-now-controls] > button') ?? [])];
    const control = controls.indexOf(target);
    if (row && control >= 0 && ['ArrowLeft', 'ArrowRight', 'Escape'].includes(key)) {
      const next = { ArrowLeft: controls[control - 1] ?? row, ArrowRight: controls[control + 1] }[key];
      focusWithRing(next ?? (key === 'Escape' ? row : target));
      return true;
    }
    if (key === 'Escape') return leave();
    if (key === ' ' && row && target === row) {
      const { left, top, bottom } = row.getBoundingClientRect();
      menu(row.dataset.nowRow ?? '', { x: left + MENU_INDENT, y: bottom, top });
      return true;
    }
    const move = nowNavMove(stops, (row ?? target).dataset.nowNav ?? '', key);
    if (move?.kind === 'focus') to(move.key);
    else if (move?.kind === 'controls') focusWithRing(controls[0] ?? target);
    else if (move?.stop.taskId === undefined) move && toggle(move.stop.group);
    else fold(move.stop.taskId);
    return move !== undefined;
  }
}

/** The key as it reads from left to right. */
function mirrored({ key, currentTarget }: KeyboardEvent<HTMLElement>): string {
  if (getComputedStyle(currentTarget).direction !== 'rtl') return key;
  return { ArrowLeft: 'ArrowRight', ArrowRight: 'ArrowLeft' }[key] ?? key;
}
