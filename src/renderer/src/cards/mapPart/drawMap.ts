import {
  type Area,
  BACK_PX,
  isBehind,
  type Layout,
  PILL_HEIGHT_PX,
  type PlacedBox,
  type PlacedColumn,
  pillWidth,
} from './layout.ts';
import { linkWords, signOf } from './mapWords.ts';
import type { Pill, ShownLink } from './shownPlace.ts';

/** The attribute by which what can be chosen in a drawing is known. */
export const ITEM = 'data-item';

const CORNER_PX = { file: 2, ext: 8, part: 8, group: 8, mach: 18, state: 18 } as const;
/** A longer reason is read whole once its link is chosen. */
const WORDS_MAX_CHARS = 26;
const WORDS_CHARACTER_PX = 6;
const LOOP_PX = 26;
const GAP_PX = 48;
/** Half the room between two boxes of a column. */
const BESIDE_BOX_PX = 8;
/** Among more links, the room around a line that takes a press would belong to other lines. */
const PRESSED_LINKS_MAX = 150;

type Attributes = Readonly<Record<string, string | number | undefined>>;

export function svg(name: string, attributes: Attributes = {}, ...inside: readonly (Node | string)[]) {
  const element = document.createElementNS('http://www.w3.org/2000/svg', name);
  for (const [key, value] of Object.entries(attributes)) {
    if (value !== undefined) element.setAttribute(key, String(value));
  }
  element.append(...inside);
  return element;
}

/** Room enough between two columns for the words on these links. */
export function gapFor(links: readonly ShownLink[], showsWords: boolean): number {
  if (!showsWords) return GAP_PX;
  const longest = Math.max(0, ...links.map((link) => shortWords(link).length));
  return Math.max(GAP_PX, longest * WORDS_CHARACTER_PX + 26);
}

/** A place as it is drawn: the frame, the links beneath, the boxes above them. */
export function drawnMap(layout: Layout, links: readonly ShownLink[], name: string): readonly SVGElement[] {
  const { frame, boxes } = layout;
  const isCrowded = links.length > PRESSED_LINKS_MAX;
  const lines = links.flatMap((link) => {
    const way = wayOf(layout, link);
    return way ? drawnLink(link, way.path, !isCrowded) : [];
  });
  return [
    ...(frame ? [drawnFrame(frame, name)] : []),
    svg('g', {}, ...lines),
    svg('g', {}, ...[...boxes.values()].map(drawnBox)),
  ];
}

/** The words on links. They stand above everything, so that no line runs through them. */
export function drawnWords(layout: Layout, links: readonly ShownLink[]): readonly SVGElement[] {
  const taken: Spot[] = [];
  return links.flatMap((link) => {
    const words = shortWords(link);
    const way = wayOf(layout, link);
    if (words === '' || !way) return [];
    let spot = { ...way.words, width: words.length * WORDS_CHARACTER_PX };
    // Words that would lie on others move down until they are free.
    while (taken.some((other) => isOver(spot, other))) spot = { ...spot, y: spot.y + 14 };
    taken.push(spot);
    return svg('text', { class: 'map-words', [ITEM]: link.id, x: spot.x, y: spot.y + 4 }, words);
  });
}

function drawnFrame({ x, y, width, height }: Area, name: string): SVGElement {
  return svg(
    'g',
    { class: 'map-frame' },
    svg('rect', { x, y, width, height, rx: 14 }),
    svg('text', { x: x + 16, y: y + 23 }, name),
  );
}

function drawnBox({ box, x, y, width, height, head }: PlacedBox): SVGElement {
  const { id, kind, change, label, sub, opens, pills } = box;
  const middle = width / 2;
  const line = head / 2;
  const shape = { width, height, rx: CORNER_PX[kind] };
  return svg(
    'g',
    { class: 'map-item', [ITEM]: id, 'data-kind': kind, 'data-change': change, transform: at(x, y) },
    ...(kind === 'group' ? [svg('rect', { ...shape, class: 'map-behind', x: 4, y: 4 })] : []),
    svg('rect', { ...shape, class: 'map-shape' }),
    svg('text', { class: 'map-label', x: middle, y: sub ? line - 3 : line + 4.5 }, label),
    ...(sub ? [svg('text', { class: 'map-sub', x: middle, y: line + 12 }, sub)] : []),
    ...(opens ? [svg('text', { class: 'map-leads', x: width - 9, y: line + 4 }, '›')] : []),
    ...pills.map((pill, place) => drawnPill(pill, middle, head + place * PILL_HEIGHT_PX)),
    ...badge(signOf(change)),
  );
}

function drawnPill({ id, label, change }: Pill, middle: number, y: number): SVGElement {
  const width = pillWidth(label);
  return svg(
    'g',
    { class: 'map-item map-pill', [ITEM]: id, 'data-change': change, transform: at(middle - width / 2, y) },
    svg('rect', { class: 'map-shape', width, height: PILL_HEIGHT_PX - 3, rx: 8 }),
    svg('text', { x: width / 2, y: 11.5 }, label),
  );
}

/** What became of a box, for those who can't tell its colour. */
function badge(sign: string): readonly SVGElement[] {
  if (sign === '') return [];
  return [svg('g', { class: 'map-badge' }, svg('circle', { r: 8 }), svg('text', { y: 4 }, sign))];
}

function drawnLink({ id, change }: ShownLink, path: string, isPressed: boolean): SVGElement {
  return svg(
    'g',
    { class: 'map-link', [ITEM]: id, 'data-change': change },
    ...(isPressed ? [svg('path', { class: 'map-reach', d: path })] : []),
    svg('path', { class: 'map-line', d: path, 'marker-end': 'url(#map-arrow)' }),
  );
}

interface Spot {
  readonly x: number;
  readonly y: number;
  readonly width: number;
}

function isOver(one: Spot, other: Spot): boolean {
  return Math.abs(one.y - other.y) < 13 && Math.abs(one.x - other.x) < (one.width + other.width) / 2 + 6;
}

/** The way of a link, and where its words stand. What leaves the place or comes into it ends at the frame. */
export function wayOf({ boxes, columns, frame, gap }: Layout, link: Pick<ShownLink, 'from' | 'to'>) {
  const [from, to] = [boxes.get(link.from), boxes.get(link.to)];
  if (!from || !to) return undefined;
  if (from === to) return loopAt(from);
  const [start, end] = [
    frame && to.box.isOutside && !from.box.isOutside ? frame : from,
    frame && from.box.isOutside && !to.box.isOutside ? frame : to,
  ];
  const [startY, endY] = [middleOf(start, from), middleOf(end, to)];
  if (isBehind(start, end)) {
    const between = columns.filter(
      ({ left, right }) => left >= start.x + start.width && right <= end.x && start === from && end === to,
    );
    const way = wayThrough(between, start.x + start.width, startY, end.x, endY);
    // Beyond the next column, its words would lie on boxes.
    const besideStart = start === from ? from.columnEnd + gap / 2 : way.words.x;
    return besideStart < way.words.x ? { ...way, words: way.at(besideStart) } : way;
  }
  if (isBehind(end, start)) {
    return start === from && end === to ? wayBack(from, to) : curve(start.x, startY, end.x + end.width, endY);
  }
  // They stand above one another.
  const side = Math.max(start.x + start.width, end.x + end.width);
  const reach = side + LOOP_PX;
  return {
    path: `M${start.x + start.width} ${startY}C${reach} ${startY} ${reach} ${endY} ${end.x + end.width} ${endY}`,
    words: { x: side + LOOP_PX / 2, y: (startY + endY) / 2 },
  };
}

/** A frame is met at half its height, and so is the part of a box above its machines. */
function middleOf(area: Area, placed: PlacedBox): number {
  return area.y + (area === placed ? placed.head : area.height) / 2;
}

function curve(x1: number, y1: number, x2: number, y2: number) {
  const middle = (x1 + x2) / 2;
  /** The curve at a place between its ends. */
  const at = (x: number) => {
    let [low, high] = [0, 1];
    for (let round = 0; round < 12; round += 1) {
      const t = (low + high) / 2;
      const reached = (1 - t) ** 3 * x1 + 3 * t * (1 - t) * middle + t ** 3 * x2;
      if (reached < x) low = t;
      else high = t;
    }
    return { x, y: y1 + (y2 - y1) * low * low * (3 - 2 * low) };
  };
  return {
    path: `M${x1} ${y1}C${middle} ${y1} ${middle} ${y2} ${x2} ${y2}`,
    words: { x: middle, y: (y1 + y2) / 2 },
    at,
  };
}

/** Straight on, or between the boxes that it would else run behind: beyond them it would seem to be theirs. */
function wayThrough(columns: readonly PlacedColumn[], x1: number, y1: number, x2: number, y2: number) {
  const direct = curve(x1, y1, x2, y2);
  const isHidden = columns.some((column) =>
    column.boxes.some(({ x, width, y, height }) =>
      [x, x + width / 2, x + width].some((across) => isWithin(direct.at(across).y, { y, height })),
    ),
  );
  if (!isHidden) return direct;
  const stops = columns.map((column) => ({
    ...column,
    y: freeHeight(column, direct.at((column.left + column.right) / 2).y),
  }));
  const parts: ReturnType<typeof curve>[] = [];
  let [x, y] = [x1, y1];
  for (const stop of stops) {
    parts.push(curve(x, y, stop.left, stop.y));
    [x, y] = [stop.right, stop.y];
  }
  parts.push(curve(x, y, x2, y2));
  const [first = direct] = parts;
  return { ...first, path: parts.map(({ path }, at) => (at > 0 ? path.replace('M', 'L') : path)).join('') };
}

/** The place nearest to a height at which a line passes a column without touching a box. */
function freeHeight({ boxes }: PlacedColumn, wanted: number): number {
  if (!boxes.some((box) => isWithin(wanted, box))) return wanted;
  const edges = boxes.flatMap(({ y, height }) => [y - BESIDE_BOX_PX, y + height + BESIDE_BOX_PX]);
  const free = edges.filter((edge) => !boxes.some(({ y, height }) => edge > y && edge < y + height));
  return free.reduce(
    (best, edge) => (Math.abs(edge - wanted) < Math.abs(best - wanted) ? edge : best),
    Number.POSITIVE_INFINITY,
  );
}

function isWithin(height: number, box: Pick<Area, 'y' | 'height'>): boolean {
  return height > box.y - 2 && height < box.y + box.height + 2;
}

/** Below everything between the two, so that it can be told from the way there. */
function wayBack(from: PlacedBox, to: PlacedBox) {
  const [x1, y1] = [from.x + from.width / 2, from.y + from.height];
  const [x2, y2] = [to.x + to.width / 2, to.y + to.height];
  const low = Math.max(y1, y2) + BACK_PX;
  return {
    path: `M${x1} ${y1}C${x1} ${low} ${x2} ${low} ${x2} ${y2}`,
    words: { x: (x1 + x2) / 2, y: (y1 + y2 + 6 * low) / 8 },
  };
}

/** Around the lower right corner. */
function loopAt({ x, y, width, height }: PlacedBox) {
  const [side, foot] = [x + width, y + height];
  return {
    path: `M${side - 30} ${foot}C${side - 30} ${foot + LOOP_PX} ${side + LOOP_PX} ${foot + 8} ${side} ${foot - 12}`,
    words: { x: side + 8, y: foot + LOOP_PX - 4 },
  };
}

function shortWords(link: ShownLink): string {
  const words = linkWords(link);
  return words.length > WORDS_MAX_CHARS ? `${words.slice(0, WORDS_MAX_CHARS - 1).trimEnd()}…` : words;
}

function at(x: number, y: number): string {
  return `translate(${x} ${y})`;
}
