import { CROWD } from './graphNodes.ts';

/** A concept as it is drawn. */
export interface LabelledNode {
  readonly id: string;
  readonly title: string;
  readonly x: number;
  readonly y: number;
  readonly radius: number;
}

/** A title in its box, with the line that leads to it from its concept. */
export interface GraphLabel {
  readonly id: string;
  readonly title: string;
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly from: { readonly x: number; readonly y: number };
  readonly to: { readonly x: number; readonly y: number };
}

export const LABEL_HEIGHT = 22;
const PADDING = 8;
const GAP = 8;
const TITLE_MAX_CHARS = 32;
/** More names than this are no map but a list. */
const LABELS_MAX = 40;
/** Of thousands of concepts only the first ones are tried, or each turn of the graph would wait for them. */
const TRIED_MAX = 150;

export interface LabelArea {
  readonly width: number;
  readonly height: number;
  /** How much of its last corner something else covers. */
  readonly covered: { readonly width: number; readonly height: number };
}

/**
 * Names as many concepts as there is room for, the first ones first. The very first one gets its name whatever lies there, and
 * in a crowd names lie above other concepts.
 */
export function placeLabels(
  nodes: readonly LabelledNode[],
  widthOf: (title: string) => number,
  area: LabelArea,
): readonly GraphLabel[] {
  const placed: GraphLabel[] = [];
  for (const node of nodes.slice(0, TRIED_MAX)) {
    if (placed.length === LABELS_MAX) break;
    const title =
      node.title.length > TITLE_MAX_CHARS
        ? `${node.title.slice(0, TITLE_MAX_CHARS - 1).trimEnd()}…`
        : node.title;
    const width = Math.ceil(widthOf(title)) + 2 * PADDING;
    const boxes = placesFor(node, width).filter((box) => isInside(box, width, area));
    const free = boxes.find(
      (box) =>
        !placed.some((label) => overlap(box, width, label)) &&
        (nodes.length > CROWD || !nodes.some((other) => other !== node && covers(box, width, other))),
    );
    const box =
      free ?? (placed.length === 0 && node === nodes[0] ? pushedInside(node, width, area) : undefined);
    if (!box) continue;
    const to = {
      x: Math.min(box.left + width, Math.max(box.left, node.x)),
      y: Math.min(box.top + LABEL_HEIGHT, Math.max(box.top, node.y)),
    };
    placed.push({ id: node.id, title, ...box, width, from: { x: node.x, y: node.y }, to });
  }
  return placed;
}

interface Corner {
  readonly left: number;
  readonly top: number;
}

/** Above, below, and to either side. */
function placesFor({ x, y, radius }: LabelledNode, width: number): readonly Corner[] {
  const away = radius + GAP;
  const [above, below] = [y - away - LABEL_HEIGHT, y + away];
  const [before, after] = [x - away - width, x + away];
  return [
    { left: x - width / 2, top: above },
    { left: x - width / 2, top: below },
    { left: after, top: y - LABEL_HEIGHT / 2 },
    { left: before, top: y - LABEL_HEIGHT / 2 },
    { left: after, top: above },
    { left: before, top: above },
    { left: after, top: below },
    { left: before, top: below },
  ];
}

function isInside({ left, top }: Corner, width: number, area: LabelArea): boolean {
  const [right, bottom] = [left + width, top + LABEL_HEIGHT];
  const { covered } = area;
  const isCovered = right > area.width - covered.width && bottom > area.height - covered.height;
  return left >= 0 && top >= 0 && right <= area.width && bottom <= area.height && !isCovered;
}

function pushedInside({ x, y, radius }: LabelledNode, width: number, area: LabelArea): Corner {
  return {
    left: Math.max(0, Math.min(area.width - width, x - width / 2)),
    top: Math.max(0, Math.min(area.height - LABEL_HEIGHT, y - radius - GAP - LABEL_HEIGHT)),
  };
}

function overlap({ left, top }: Corner, width: number, label: GraphLabel): boolean {
  return (
    left < label.left + label.width + 4 &&
    label.left < left + width + 4 &&
    top < label.top + LABEL_HEIGHT + 2 &&
    label.top < top + LABEL_HEIGHT + 2
  );
}

function covers({ left, top }: Corner, width: number, { x, y, radius }: LabelledNode): boolean {
  return (
    x + radius > left && x - radius < left + width && y + radius > top && y - radius < top + LABEL_HEIGHT
  );
}
