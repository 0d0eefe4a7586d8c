import { pullsOf, type ShownBox, type ShownLink, type ShownPlace } from './shownPlace.ts';

export interface Area {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface PlacedBox extends Area {
  readonly box: ShownBox;
  /** The part above the machines that it holds. */
  readonly head: number;
  /** Where its column ends to the right. */
  readonly columnEnd: number;
}

/** Boxes that stand above one another, from the top. */
export interface PlacedColumn {
  readonly left: number;
  readonly right: number;
  readonly boxes: readonly PlacedBox[];
}

export interface Layout {
  /** The room for links between two columns. */
  readonly gap: number;
  readonly columns: readonly PlacedColumn[];
  readonly boxes: ReadonlyMap<string, PlacedBox>;
  /** Around what lies inside the place; absent when nothing lies outside it. */
  readonly frame?: Area;
  readonly width: number;
  readonly height: number;
}

const CHARACTER_PX = 7.2;
const PILL_CHARACTER_PX = 6.2;
export const PILL_HEIGHT_PX = 19;
const ROW_GAP_PX = 16;
/** Between columns that no link crosses. */
const COLUMN_GAP_PX = 20;
/** Below the boxes, for links that lead back. */
export const BACK_PX = 34;
const FRAME_PADDING_PX = { side: 22, top: 38, bottom: 22 };
/** How much taller than the area of its boxes asks for a drawing may become, where that makes it less wide. */
const TALLER = [1, 1.5, 2.2, 3.2];

export function pillWidth(label: string): number {
  return PILL_CHARACTER_PX * label.length + 26;
}

/** A box is as large as its words need and as what uses it here makes it. */
export function sizeOf(
  { label, sub = '', pills }: Pick<ShownBox, 'label' | 'sub' | 'pills'>,
  pull: number,
  mostPull: number,
): Pick<PlacedBox, 'width' | 'height' | 'head'> {
  const growth = Math.sqrt(pull / Math.max(1, mostPull));
  const text = Math.max(label.length * 1.08, sub.length * 0.86) * CHARACTER_PX;
  const widestPill = Math.max(0, ...pills.map((pill) => pillWidth(pill.label)));
  const head = Math.round(40 + 16 * growth + (sub ? 8 : 0));
  return {
    width: Math.round(Math.max(84 + 56 * growth, text + 26, widestPill + 16)),
    head,
    height: head + (pills.length > 0 ? PILL_HEIGHT_PX * pills.length + 4 : 0),
  };
}

/**
 * Puts users to the left of what they use, and what lies outside to the sides. The whole takes about the shape that is
 * asked for, as width by height; `gap` is the room for links between two columns.
 */
export function layoutOf(place: ShownPlace, shape: number, gap: number): Layout {
  const pulls = pullsOf(place);
  const mostPull = Math.max(...pulls.values(), 1);
  const sized = place.boxes.map(
    (box): PlacedBox => ({
      box,
      x: 0,
      y: 0,
      columnEnd: 0,
      ...sizeOf(box, pulls.get(box.id) ?? 0, mostPull),
    }),
  );
  const ranked = rankedBoxes(
    sized.filter(({ box }) => !box.isOutside),
    place.links,
  );
  const outside = sized.filter(({ box }) => box.isOutside);
  const tall = heightFor(sized, shape, gap);
  /** The less room it takes, the larger it is drawn. */
  const room = ({ width, height }: Layout) => Math.max(width / shape, height);
  return TALLER.map((times) => laidOut(ranked, outside, place.links, tall * times, gap)).reduce(
    (best, other) => (room(other) < room(best) ? other : best),
  );
}

function laidOut(
  ranked: RankedBoxes,
  outside: readonly PlacedBox[],
  links: readonly ShownLink[],
  tall: number,
  gap: number,
): Layout {
  const core = withWayBack(placed(columnsOf(ranked, tall), gap), links);
  if (outside.length === 0) return { ...core, gap, ...found(core.boxes) };

  const { side, top, bottom } = FRAME_PADDING_PX;
  const height = Math.max(core.height + top + bottom, 90);
  const users = outside.filter(({ box }) => usesMore(box, links));
  const most = Math.max(height, tall);
  const left = placed([cutInto(users, most)], gap);
  const right = placed(
    [
      cutInto(
        outside.filter((each) => !users.includes(each)),
        most,
      ),
    ],
    gap,
  );
  const whole = Math.max(height, left.height, right.height);
  const frame = {
    x: left.width > 0 ? left.width + gap : 0,
    y: (whole - height) / 2,
    width: Math.max(core.width + 2 * side, 120),
    height,
  };
  const beyond = frame.x + frame.width + gap;
  return {
    gap,
    ...found([
      ...moved(core.boxes, frame.x + (frame.width - core.width) / 2, frame.y + top),
      ...moved(left.boxes, 0, (whole - left.height) / 2),
      ...moved(right.boxes, beyond, (whole - right.height) / 2),
    ]),
    frame,
    width: right.width > 0 ? beyond + right.width : frame.x + frame.width,
    height: whole,
  };
}

/** The height at which all boxes, with the room around them, make about the shape. */
function heightFor(boxes: readonly PlacedBox[], shape: number, gap: number): number {
  const area = boxes.reduce((sum, { width, height }) => sum + (width + gap) * (height + ROW_GAP_PX), 0);
  return Math.max(Math.sqrt(area / shape), ...boxes.map(({ height }) => height));
}

type Column = readonly PlacedBox[];

interface RankedBoxes {
  /** For each step from users to used, its boxes in their order. */
  readonly ranks: readonly Column[];
  /** Those without a link. */
  readonly loose: Column;
}

function rankedBoxes(boxes: readonly PlacedBox[], links: readonly ShownLink[]): RankedBoxes {
  const next = new Map(boxes.map(({ box }) => [box.id, [] as string[]]));
  const linked = new Set<string>();
  for (const { from, to } of links) {
    if (from === to || !next.has(to)) continue;
    const all = next.get(from);
    if (!all) continue;
    all.push(to);
    linked.add(from).add(to);
  }
  const steps = stepsOf(next);
  const ranks = Map.groupBy(
    boxes.filter(({ box }) => linked.has(box.id)),
    ({ box }) => steps.get(box.id) ?? 0,
  );
  const heights = new Map<string, number>();
  const ordered = [...ranks.keys()]
    .toSorted((one, other) => one - other)
    .map((step) => {
      const rank = besideTheirUsers(ranks.get(step) ?? [], next, heights);
      for (const [at, { box }] of rank.entries()) heights.set(box.id, (at + 0.5) / rank.length);
      return rank;
    });
  return { ranks: ordered, loose: boxes.filter(({ box }) => !linked.has(box.id)) };
}

/**
 * One column for each rank or, where that would be too tall, several. Boxes without a link fill the columns that have
 * room, and then columns of their own.
 */
function columnsOf({ ranks, loose }: RankedBoxes, tall: number): readonly (readonly Column[])[] {
  const filled = ranks.map((rank) => cutInto(rank, tall).map((column) => [...column]));
  const rest = loose.filter((box) => {
    const [shortest] = filled.flat().toSorted((one, other) => heightOfColumn(one) - heightOfColumn(other));
    const hasRoom = shortest && heightOfColumn(shortest) + ROW_GAP_PX + box.height <= tall;
    if (hasRoom) shortest.push(box);
    return !hasRoom;
  });
  return rest.length > 0 ? [...filled, cutInto(rest, tall)] : filled;
}

/** How many steps each is from the first user, along the links that don't lead back. */
function stepsOf(next: ReadonlyMap<string, readonly string[]>): ReadonlyMap<string, number> {
  const used = new Set([...next.values()].flat());
  const open = new Set<string>();
  const done: string[] = [];
  const seen = new Set<string>();
  const onwards = new Map<string, string[]>();
  const walk = (id: string) => {
    seen.add(id);
    open.add(id);
    for (const to of next.get(id) ?? []) {
      if (open.has(to)) continue;
      onwards.set(id, [...(onwards.get(id) ?? []), to]);
      if (!seen.has(to)) walk(to);
    }
    open.delete(id);
    done.push(id);
  };
  for (const id of [...next.keys()].toSorted(
    (one, other) => Number(used.has(one)) - Number(used.has(other)),
  )) {
    if (!seen.has(id)) walk(id);
  }
  const steps = new Map<string, number>();
  for (const id of done.toReversed()) {
    const step = steps.get(id) ?? 0;
    steps.set(id, step);
    for (const to of onwards.get(id) ?? []) steps.set(to, Math.max(steps.get(to) ?? 0, step + 1));
  }
  return steps;
}

/** Orders a column by where those stand that use its boxes, so that links cross less. */
function besideTheirUsers(
  boxes: readonly PlacedBox[],
  next: ReadonlyMap<string, readonly string[]>,
  heights: ReadonlyMap<string, number>,
): readonly PlacedBox[] {
  const pulled = new Map<string, number[]>();
  for (const [id, height] of heights) {
    for (const to of next.get(id) ?? []) pulled.set(to, [...(pulled.get(to) ?? []), height]);
  }
  const heightOf = ({ box }: PlacedBox) => {
    const all = pulled.get(box.id) ?? [0.5];
    return all.reduce((sum, height) => sum + height, 0) / all.length;
  };
  return boxes.toSorted((one, other) => heightOf(one) - heightOf(other));
}

/** Columns of about the same height, none taller than that, unless one box is. */
function cutInto(boxes: readonly PlacedBox[], tall: number): readonly Column[] {
  const whole = heightOfColumn(boxes);
  const most = whole / Math.ceil(whole / Math.max(tall, 1)) + ROW_GAP_PX;
  const columns: PlacedBox[][] = [];
  let height = Number.POSITIVE_INFINITY;
  for (const box of boxes) {
    if (height + box.height > most) {
      columns.push([]);
      height = 0;
    }
    columns.at(-1)?.push(box);
    height += box.height + ROW_GAP_PX;
  }
  return columns;
}

function heightOfColumn(boxes: readonly PlacedBox[]): number {
  return boxes.reduce((sum, { height }) => sum + height + ROW_GAP_PX, -ROW_GAP_PX);
}

/** Sets columns side by side, each in the middle of the height. */
function placed(ranks: readonly (readonly Column[])[], gap: number) {
  const boxes: PlacedBox[] = [];
  const height = Math.max(0, ...ranks.flat().map(heightOfColumn));
  let x = 0;
  for (const columns of ranks) {
    for (const [at, column] of columns.entries()) {
      if (x > 0) x += at === 0 ? gap : COLUMN_GAP_PX;
      const width = Math.max(...column.map((box) => box.width));
      let y = (height - heightOfColumn(column)) / 2;
      for (const box of column) {
        boxes.push({ ...box, x: x + (width - box.width) / 2, y, columnEnd: x + width });
        y += box.height + ROW_GAP_PX;
      }
      x += width;
    }
  }
  return { boxes, width: x, height };
}

function withWayBack(
  core: ReturnType<typeof placed>,
  links: readonly ShownLink[],
): ReturnType<typeof placed> {
  const boxes = byId(core.boxes);
  const leadsBack = links.some(({ from, to }) => {
    const [start, end] = [boxes.get(from), boxes.get(to)];
    return start && end && (start === end || isBehind(end, start));
  });
  return leadsBack ? { ...core, height: core.height + BACK_PX } : core;
}

/** Whether an area lies wholly to the left of another. */
export function isBehind(one: Area, other: Area): boolean {
  return one.x + one.width <= other.x;
}

function usesMore({ id }: ShownBox, links: readonly ShownLink[]): boolean {
  const count = (all: readonly ShownLink[]) => all.reduce((sum, link) => sum + link.links.length, 0);
  return count(links.filter(({ from }) => from === id)) > count(links.filter(({ to }) => to === id));
}

function moved(boxes: readonly PlacedBox[], right: number, down: number): readonly PlacedBox[] {
  return boxes.map((box) => ({
    ...box,
    x: box.x + right,
    y: box.y + down,
    columnEnd: box.columnEnd + right,
  }));
}

/** The boxes as a drawing looks for them: by their ids, and by where they stand. */
function found(boxes: readonly PlacedBox[]): Pick<Layout, 'boxes' | 'columns'> {
  const columns = [...Map.groupBy(boxes, ({ columnEnd }) => columnEnd)].map(([right, column]) => ({
    left: Math.min(...column.map(({ x }) => x)),
    right,
    boxes: column.toSorted((one, other) => one.y - other.y),
  }));
  return { boxes: byId(boxes), columns: columns.toSorted((one, other) => one.left - other.left) };
}

function byId(boxes: readonly PlacedBox[]): ReadonlyMap<string, PlacedBox> {
  return new Map(boxes.map((placedBox) => [placedBox.box.id, placedBox]));
}
