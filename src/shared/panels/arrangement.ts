import type { Layout, PanelPlacement } from '../records/layout.ts';

/** The panels of each slot by their ids, from top to bottom. An id stands in one slot at most. */
export type PanelArrangement = NonNullable<Layout['arrangement']>;

/** The slots, in the order in which they are filled and read. */
export const PANEL_SLOTS = [
  { x: 'left', y: 'top' },
  { x: 'left', y: 'bottom' },
  { x: 'right', y: 'top' },
  { x: 'right', y: 'bottom' },
] as const satisfies readonly PanelPlacement[];

/** Where a panel asks to stand. */
export interface PlacedPanel {
  readonly id: string;
  readonly placement: PanelPlacement;
  readonly order: number;
}

export interface PanelTarget extends PanelPlacement {
  /** The panel that it goes above; without one it goes to the slot's end. */
  readonly above?: string | undefined;
}

/** Every panel in the slot that it asks for, in its declared order, whatever was saved. */
export function defaultArrangement(known: readonly PlacedPanel[]): PanelArrangement {
  return withSlots(({ x, y }) =>
    known
      .filter(({ placement }) => placement.x === x && placement.y === y)
      .toSorted((one, other) => one.order - other.order)
      .map(({ id }) => id),
  );
}

/**
 * The arrangement that holds now: the saved one, and each panel that it doesn't name yet where the panel asks to be, before
 * the first one there that asks to stand further down.
 */
export function arrangementOf(
  { arrangement, placements }: Pick<Layout, 'arrangement' | 'placements'>,
  known: readonly PlacedPanel[],
): PanelArrangement {
  const asked = known.map((panel) => ({ ...panel, placement: placements[panel.id] ?? panel.placement }));
  if (!arrangement) return defaultArrangement(asked);
  const orders = new Map(known.map(({ id, order }) => [id, order]));
  return asked
    .filter(({ id }) => slotOf(arrangement, id) === undefined)
    .toSorted((one, other) => one.order - other.order)
    .reduce<PanelArrangement>((now, { id, placement, order }) => {
      const above = now[placement.x][placement.y].find((each) => (orders.get(each) ?? -Infinity) > order);
      return movePanel(now, id, { ...placement, above });
    }, arrangement);
}

/** The slot that holds a panel. */
export function slotOf(arrangement: PanelArrangement, id: string): PanelPlacement | undefined {
  return PANEL_SLOTS.find(({ x, y }) => arrangement[x][y].includes(id));
}

/** The arrangement with a panel taken out of its slot and put into another, or elsewhere in its own. */
export function movePanel(
  arrangement: PanelArrangement,
  id: string,
  { x, y, above }: PanelTarget,
): PanelArrangement {
  if (above === id) return arrangement;
  return withSlots((slot) => {
    const others = arrangement[slot.x][slot.y].filter((each) => each !== id);
    if (slot.x !== x || slot.y !== y) return others;
    const place = above === undefined ? -1 : others.indexOf(above);
    return others.toSpliced(place < 0 ? others.length : place, 0, id);
  });
}

export type PanelStep = 'up' | 'down' | 'left' | 'right';

/**
 * The arrangement with a panel one place further up or down among those that a person sees, or on the other rail. The very
 * same arrangement where there is nowhere to go.
 */
export function stepPanel(
  arrangement: PanelArrangement,
  id: string,
  step: PanelStep,
  shown: readonly string[],
): PanelArrangement {
  const slot = slotOf(arrangement, id);
  if (!slot || slot.x === step) return arrangement;
  if (step === 'left' || step === 'right') return movePanel(arrangement, id, { x: step, y: slot.y });
  const ids = arrangement[slot.x][slot.y];
  const seen = ids.filter((each) => each === id || shown.includes(each));
  const place = seen.indexOf(id);
  if (step === 'up') {
    if (place > 0) return movePanel(arrangement, id, { ...slot, above: seen[place - 1] });
    return slot.y === 'top' ? arrangement : movePanel(arrangement, id, { x: slot.x, y: 'top' });
  }
  const next = seen[place + 1];
  if (next !== undefined) {
    return movePanel(arrangement, id, { ...slot, above: ids[ids.indexOf(next) + 1] });
  }
  const [first] = arrangement[slot.x].bottom;
  return slot.y === 'bottom'
    ? arrangement
    : movePanel(arrangement, id, { x: slot.x, y: 'bottom', above: first });
}

/** The layout with another arrangement. Of the panels that were moved it holds the slot, where that isn't the one they ask for. */
export function withArrangement(
  layout: Layout,
  known: readonly PlacedPanel[],
  arrangement: PanelArrangement,
): Layout {
  const moved = movedPanels(arrangementOf(layout, known), arrangement);
  const { placements, morePick, ...others } = layout;
  const kept = Object.fromEntries(Object.entries(placements).filter(([id]) => !moved.includes(id)));
  for (const id of moved) {
    const [slot, asked] = [slotOf(arrangement, id), known.find((panel) => panel.id === id)?.placement];
    if (slot && (slot.x !== asked?.x || slot.y !== asked.y)) kept[id] = { x: slot.x, y: slot.y };
  }
  return {
    ...others,
    placements: kept,
    arrangement,
    ...(morePick !== undefined && !moved.includes(morePick) && { morePick }),
  };
}

/** The layout with every panel where it asks to be. What is folded or hidden stays so. */
export function withDefaultPlaces({ arrangement: _arrangement, morePick: _pick, ...layout }: Layout): Layout {
  return { ...layout, placements: {} };
}

/** The arrangement with a panel at the window's edge of its slot: first in a top slot, last in a bottom one. */
export function pickToEdge(arrangement: PanelArrangement, id: string): PanelArrangement {
  const slot = slotOf(arrangement, id);
  if (!slot) return arrangement;
  const first = arrangement[slot.x][slot.y].find((each) => each !== id);
  return movePanel(arrangement, id, slot.y === 'top' ? { ...slot, above: first } : slot);
}

/**
 * The panels that a move moved, though their neighbours shifted as well. One that is there only before or only after was
 * not moved.
 */
export function movedPanels(before: PanelArrangement, after: PanelArrangement): readonly string[] {
  const isThere = (arrangement: PanelArrangement) => (id: string) => slotOf(arrangement, id) !== undefined;
  return PANEL_SLOTS.flatMap(({ x, y }) => {
    const was = before[x][y].filter(isThere(after));
    const now = after[x][y].filter(isThere(before));
    const stayed = longestCommon(was, now);
    return now.filter((id) => !stayed.has(id));
  });
}

function withSlots(panelsOf: (slot: PanelPlacement) => string[]): PanelArrangement {
  const rail = (x: PanelPlacement['x']) => ({
    top: panelsOf({ x, y: 'top' }),
    bottom: panelsOf({ x, y: 'bottom' }),
  });
  return { left: rail('left'), right: rail('right') };
}

/** The most of these ids that stand in the same order in the other list. */
function longestCommon(ids: readonly string[], other: readonly string[]): ReadonlySet<string> {
  const chains: { readonly end: number; readonly ids: readonly string[] }[] = [];
  for (const id of ids) {
    const place = other.indexOf(id);
    if (place < 0) continue;
    const before = longest(chains.filter(({ end }) => end < place));
    chains.push({ end: place, ids: [...before, id] });
  }
  return new Set(longest(chains));
}

function longest(chains: readonly { readonly ids: readonly string[] }[]): readonly string[] {
  return chains.reduce<readonly string[]>((most, { ids }) => (ids.length > most.length ? ids : most), []);
}
