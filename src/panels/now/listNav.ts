import type { DrawnGroup } from './drawnGroups.ts';
import type { ListedGroupKey } from './listedGroups.ts';

/** A place of the list that the keyboard stops at. */
export interface NavStop {
  readonly key: string;
  readonly group: ListedGroupKey;
  /** None for the header of a group. */
  readonly taskId?: string;
  /** -1 for a header, so that its rows stand under it. */
  readonly depth: number;
  /** For what opens and closes. */
  readonly open?: boolean;
}

/** Where a key leads: to another stop, to the row's own controls, or it opens or closes what it stands on. */
export type NavMove =
  | { readonly kind: 'focus'; readonly key: string }
  | { readonly kind: 'controls' }
  | { readonly kind: 'open' | 'close'; readonly stop: NavStop };

export function groupNavKey(group: ListedGroupKey): string {
  return `group ${group}`;
}

/** A task stands in several groups where the list is sorted by tags. */
export function rowNavKey(group: ListedGroupKey, taskId: string): string {
  return `row ${group} ${taskId}`;
}

export function nowNavItems(groups: readonly DrawnGroup[]): readonly NavStop[] {
  return groups.flatMap(({ group, open, collapsible, rows }) => [
    ...(collapsible ? [{ key: groupNavKey(group), group, depth: -1, open }] : []),
    ...rows.map(({ task, depth, fold }) => ({
      ...{ key: rowNavKey(group, task.id), group, taskId: task.id, depth },
      ...(fold && { open: fold === 'open' }),
    })),
  ]);
}

/** Moves through the list as through a tree: up and down by one, in and out to the right and the left. */
export function nowNavMove(stops: readonly NavStop[], from: string, key: string): NavMove | undefined {
  const place = stops.findIndex((stop) => stop.key === from);
  const stop = stops[place];
  if (!stop) return undefined;
  const to = (target: NavStop | undefined) => target && ({ kind: 'focus', key: target.key } as const);
  const above = stops
    .slice(0, place)
    .findLast(({ group, depth }) => group === stop.group && depth < stop.depth);
  switch (key) {
    case 'ArrowDown':
      return to(stops[place + 1]);
    case 'ArrowUp':
      return to(stops[place - 1]);
    case 'Home':
      return to(stops[0]);
    case 'End':
      return to(stops.at(-1));
    case 'ArrowRight':
      if (stop.open === false) return { kind: 'open', stop };
      return stop.taskId === undefined ? to(stops[place + 1]) : { kind: 'controls' };
    case 'ArrowLeft':
      return stop.open ? { kind: 'close', stop } : to(above);
    default:
      return undefined;
  }
}

/** The stop that holds the list's one Tab stop: the one the keyboard was on, or the nearest to where that stood. */
export function rovingKey(
  stops: readonly NavStop[],
  before: readonly NavStop[],
  current: string | undefined,
): string | undefined {
  const known = new Set(stops.map(({ key }) => key));
  if (current !== undefined && known.has(current)) return current;
  const place = before.findIndex(({ key }) => key === current);
  if (place < 0) return (stops.find(({ taskId }) => taskId !== undefined) ?? stops[0])?.key;
  const near = [...before.slice(place), ...before.slice(0, place).toReversed()];
  return near.find(({ key }) => known.has(key))?.key ?? stops[0]?.key;
}
