import type {
  MachineState,
  MapBox,
  MapComparison,
  MapData,
  MapLink,
  MapMachine,
  OutsideBox,
  PlaceMap,
} from '../../../../shared/cardMarkup/mapData.ts';
import { sameValue } from '../../../../shared/common/sameValue.ts';

/** What a comparison can find, in the words that readers see. */
export const CHANGES = ['added', 'removed', 'changed'] as const;
export type Change = (typeof CHANGES)[number] | 'same';

/** Something of a map with what became of it; nothing did while nothing is compared. */
export type Marked<Item> = Item & { readonly change?: Change };

export interface MarkedLink extends Marked<MapLink> {
  /** The reason it had before, where that was another. */
  readonly was?: string;
}

export interface MarkedMachine extends Marked<Pick<MapMachine, 'name' | 'in'>> {
  readonly states: readonly Marked<MachineState>[];
  readonly moves: readonly MarkedLink[];
}

export interface MarkedPlace {
  readonly boxes: readonly Marked<MapBox>[];
  readonly outside: readonly Marked<OutsideBox>[];
  readonly links: readonly MarkedLink[];
  readonly machines: readonly MarkedMachine[];
}

/** A place with everything that it holds now, or held before, and what became of each. */
export function markedPlace(data: MapData, path: string, comparison?: MapComparison): MarkedPlace {
  const now = placeAt(data.maps, path) ?? {};
  if (!comparison) return compared(now, undefined);
  return compared(now, Object.hasOwn(comparison.was, path) ? (comparison.was[path] ?? {}) : now);
}

/** The places in which a comparison finds something. */
export function changedPlaces(data: MapData, comparison: MapComparison): readonly string[] {
  return Object.keys(comparison.was).filter((path) => {
    const { boxes, outside, links, machines } = markedPlace(data, path, comparison);
    return [...boxes, ...outside, ...links, ...machines].some(({ change }) => change !== 'same');
  });
}

/** What became of several things that are shown as one. */
export function changeOfAll(parts: readonly { readonly change?: Change | undefined }[]): Change | undefined {
  const [first] = parts;
  if (!first?.change) return undefined;
  return parts.every(({ change }) => change === first.change) ? first.change : 'changed';
}

export function placeAt(
  places: Readonly<Record<string, PlaceMap | null>>,
  path: string,
): PlaceMap | undefined {
  return Object.hasOwn(places, path) ? (places[path] ?? undefined) : undefined;
}

function compared(now: PlaceMap, was: PlaceMap | undefined): MarkedPlace {
  const machinesBefore = new Map(was?.machines?.map((machine) => [machine.name, machine]));
  const machines = marked(now.machines ?? [], was && (was.machines ?? []), () => true);
  const [named, known] = [namesIn(now), namesIn(was ?? {})];
  /** What went from inside the place to outside, or back, is neither gone nor new. */
  const moved = <Item extends { readonly name: string }>(items: readonly Marked<Item>[]) =>
    items.flatMap((item): Marked<Item> | [] => {
      if (item.change === 'removed' && named.has(item.name)) return [];
      return item.change === 'added' && known.has(item.name) ? { ...item, change: 'changed' } : item;
    });
  return {
    boxes: moved(marked(now.boxes ?? [], was && (was.boxes ?? []), sameValue)),
    outside: moved(marked(now.outside ?? [], was && (was.outside ?? []), () => true)),
    links: markedLinks(now.links ?? [], was && (was.links ?? [])),
    machines: moved(machines.map((machine) => comparedMachine(machine, machinesBefore.get(machine.name)))),
  };
}

/** Everything that a place draws as a box. */
function namesIn({ boxes = [], outside = [], machines = [] }: PlaceMap): ReadonlySet<string> {
  const alone = machines.filter((machine) => machine.in === undefined);
  return new Set([...boxes, ...outside, ...alone].map(({ name }) => name));
}

function comparedMachine(machine: Marked<MapMachine>, before: MapMachine | undefined): MarkedMachine {
  const { change, ...now } = machine;
  if (!change) return { ...now, moves: now.moves ?? [] };
  const isGone = change === 'removed';
  const states = marked(isGone ? [] : now.states, before?.states ?? [], sameValue);
  const moves = markedLinks(isGone ? [] : (now.moves ?? []), before?.moves ?? []);
  const isSame = change === 'same' && [...states, ...moves].every((part) => part.change === 'same');
  return { ...now, states, moves, change: change === 'same' && !isSame ? 'changed' : change };
}

function marked<Item extends { readonly name: string }>(
  now: readonly Item[],
  was: readonly Item[] | undefined,
  isSame: (one: Item, other: Item) => boolean,
): readonly Marked<Item>[] {
  if (!was) return now;
  const before = new Map(was.map((item) => [item.name, item]));
  const kept = now.map((item) => {
    const old = before.get(item.name);
    before.delete(item.name);
    return { ...item, change: old ? (isSame(old, item) ? 'same' : 'changed') : 'added' } as const;
  });
  return [...kept, ...[...before.values()].map((item) => ({ ...item, change: 'removed' }) as const)];
}

/** Two things may be linked for several reasons; a reason that is new takes the place of one that is gone. */
function markedLinks(now: readonly MapLink[], was: readonly MapLink[] | undefined): readonly MarkedLink[] {
  if (!was) return now;
  const before = new Map<string, MapLink[]>();
  for (const link of was) before.set(endsOf(link), [...(before.get(endsOf(link)) ?? []), link]);
  const take = (link: MapLink, fits: (old: MapLink) => boolean) => {
    const olds = before.get(endsOf(link)) ?? [];
    const at = olds.findIndex(fits);
    return at < 0 ? undefined : olds.splice(at, 1)[0];
  };
  const matched = now.map((link) => ({ link, old: take(link, ({ reason }) => reason === link.reason) }));
  const kept = matched.map(({ link, old }): MarkedLink => {
    if (old) return { ...link, change: old.weight === link.weight ? 'same' : 'changed' };
    const other = take(link, () => true);
    if (!other) return { ...link, change: 'added' };
    return { ...link, change: 'changed', ...(other.reason && { was: other.reason }) };
  });
  return [...kept, ...[...before.values()].flat().map((link) => ({ ...link, change: 'removed' }) as const)];
}

function endsOf({ from, to }: MapLink): string {
  return JSON.stringify([from, to]);
}
