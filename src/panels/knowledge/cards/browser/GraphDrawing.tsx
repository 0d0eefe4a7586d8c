/*
 * Draws concepts as dots and connections as lines in an SVG, seen through a camera that pointer,
 * wheel, keys and buttons move. The layout depends on the concepts and connections alone; each
 * camera then projects it to nodes, from which lines, dots and labels are drawn. During a drag the
 * camera lives in local state, and the caller hears of it once the pointer is released, while the
 * other ways of moving report at once. Selection, the lit concept and the resting camera belong to
 * the caller and come back as props.
 */
import {
  knowledgePanelGraphLabel,
  knowledgePanelOrbitLeft,
  knowledgePanelOrbitRight,
  knowledgePanelResetView,
  knowledgePanelZoomIn,
  knowledgePanelZoomOut,
} from '@ambrovex/contracts';
import { Glyph, IconButton, MinusGlyph, PlusGlyph } from '@ambrovex/ui';
import {
  type KeyboardEvent,
  type PointerEvent,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { Connection, Selection } from './browserPlace.ts';
import {
  type Camera,
  dragged,
  HOME_CAMERA,
  ORBIT_BUTTON_STEP,
  ORBIT_KEY_STEP,
  orbited,
  projector,
  TILT_KEY_STEP,
  ZOOM_STEP,
  zoomed,
} from './camera.ts';
import { LABEL_HEIGHT, placeLabels } from './graphLabels.ts';
import { type DrawnNode, drawnNodes, nodeTowards } from './graphNodes.ts';
import { layoutGraph } from './layoutGraph.ts';

/** A press that moves no further than this is a click. */
const DRAG_THRESHOLD_PX = 5;
/**
 * Larger than the dot may be, so that a press close to a small dot still meets its node.
 */
const HIT_RADIUS = 14;
const LIT_GROWTH = 3;
/**
 * Added to the radius of the node itself, not to the grown one, so the visible gap to a lit dot is
 * 6 and not 9.
 */
const RING_GAP = 9;
const LABEL_RADIUS = 6;
const LABEL_BASELINE = 15;
const ARROW = 7;
/**
 * Used as an exponent, so that scrolling down and back up by the same amount cancels out: a deltaY
 * of 100 gives exp(-0.15), about 0.86, and -100 gives about 1.16.
 */
const WHEEL_ZOOM = 0.0015;
/** The corner that they stand in. */
const CAMERA_BUTTONS = { width: 130, height: 36 };

export interface GraphDrawingProps {
  readonly concepts: readonly { readonly id: string; readonly title: string }[];
  readonly connections: readonly Connection[];
  readonly camera: Camera;
  /** The camera came to rest somewhere else. */
  readonly onCamera: (camera: Camera) => void;
  readonly selection: Selection | null;
  /**
   * The id of the concept that stands out, which can be set while the selection is a connection.
   * Arrow keys start from it.
   */
  readonly lit: string | undefined;
  /** Whether a concept is one that is looked for. */
  readonly isFound: (title: string) => boolean;
  readonly onSelect: (selection: Selection, via: 'key' | 'pointer') => void;
  readonly onOpen: () => void;
}

/**
 * What was true when the pointer went down. The camera is kept so that a drag is reckoned from its
 * start, and the thing under the pointer because it can't be found again reliably when the pointer
 * is released.
 */
interface Press {
  readonly x: number;
  readonly y: number;
  readonly camera: Camera;
  readonly under: Selection | undefined;
  readonly isLeft: boolean;
  readonly isDrag: boolean;
}

/** Every concept of a collection with what ties them, turned by the pointer and by keys. */
export function GraphDrawing(props: GraphDrawingProps) {
  const { concepts, connections, onCamera, selection, lit, isFound, onSelect, onOpen } = props;
  // Prefixes the ids of the options, so that two drawings in one page don't share ids and
  // aria-activedescendant finds the right one.
  const own = useId();
  const drawing = useRef<HTMLDivElement>(null);
  const size = useSize(drawing);
  const widthOf = useTextWidth(drawing);
  const points = useMemo(
    () =>
      layoutGraph(
        concepts.map(({ id }) => id),
        connections.map(({ from, to }) => ({ from: from.id, to: to.id })),
      ),
    [concepts, connections],
  );
  // Kept in a ref because a press alone changes nothing on screen; what does change it, the
  // turning camera and the pointed concept, is state.
  const press = useRef<Press>(undefined);
  const [turning, setTurning] = useState<Camera>();
  const [pointed, setPointed] = useState<string>();
  // While a drag goes on, its own camera wins over the one from the caller. Clearing turning hands
  // control back to the props.
  const camera = turning ?? props.camera;
  // Runs again for each new camera or size, whereas the layout above is kept, so turning moves the
  // points without arranging them anew.
  const nodes = useMemo(
    () => drawnNodes(concepts, connections, points, projector(camera, size)),
    [concepts, connections, points, camera, size],
  );
  const byId = useMemo(() => new Map(nodes.map((node) => [node.id, node])), [nodes]);
  // Stays undefined when the selection is a concept, or a connection that isn't among those given.
  const chosen = connections.find(({ id }) => selection?.kind === 'connection' && id === selection.id);
  // A chosen connection lights its second end as well, so both it and the lit concept get favoured
  // labels.
  const isEnd = (id: string) => id === lit || id === chosen?.to.id;
  // The weights are steps that the lesser ones can't add up to, as long as depth stays within 0
  // and 1. A lit concept at depth 0.2 ranks 8.2 and goes before one that is pointed at, found and
  // at depth 1, which ranks 4 + 2 + 1 = 7. Depth settles what is otherwise equal.
  const rankOf = ({ id, title, depth }: DrawnNode) =>
    (isEnd(id) ? 8 : 0) + (id === pointed ? 4 : 0) + (isFound(title) ? 2 : 0) + depth;
  // Labels are handed over with the highest rank first. The corner of the camera buttons is passed
  // along as covered, since those buttons lie outside the SVG.
  const labels = placeLabels(
    nodes.toSorted((one, other) => rankOf(other) - rankOf(one)),
    widthOf,
    { ...size, covered: CAMERA_BUTTONS },
  );

  const down = (event: PointerEvent<HTMLElement>) => {
    // Left and right buttons can both turn the drawing, but just the left one can select, which up
    // decides by isLeft.
    if (event.button !== 0 && event.button !== 2) return;
    const { currentTarget, target, pointerId, clientX: x, clientY: y, button } = event;
    // The browser would begin to select text.
    event.preventDefault();
    // The drawing must have the focus for hear to get the arrow keys; the page shouldn't scroll on
    // that account.
    currentTarget.focus({ preventScroll: true });
    // From here on the drawing gets the moves and the release even when the pointer leaves it, so
    // a drag can't get stuck halfway.
    currentTarget.setPointerCapture(pointerId);
    // With the pointer captured, later events name the drawing as their target, so the node or
    // line under the press has to be looked up now.
    press.current = { x, y, camera, under: selectionUnder(target), isLeft: button === 0, isDrag: false };
  };
  const move = ({ clientX, clientY, target }: PointerEvent<HTMLElement>) => {
    const start = press.current;
    if (!start) {
      // Without a press a move is mere hovering. It raises the label rank of the concept under the
      // pointer; a connection or empty ground clears it.
      const under = selectionUnder(target);
      return setPointed(under?.kind === 'concept' ? under.id : undefined);
    }
    const [x, y] = [clientX - start.x, clientY - start.y];
    // The distance is the sum of both directions: 3 across and 2 down is 5 and still a click, 3
    // and 3 is 6 and a drag. Once it is a drag it stays one, even if the pointer comes back to
    // where it began.
    if (!start.isDrag && Math.abs(x) + Math.abs(y) <= DRAG_THRESHOLD_PX) return;
    press.current = { ...start, isDrag: true };
    // Always reckoned from the camera at the start with the whole offset, so steps don't add up
    // twice and going back to the start undoes the turn.
    setTurning(dragged(start.camera, x, y));
  };
  // Ends a press either as a drag or as a click, never both. A click on empty ground or with the
  // right button does nothing.
  const up = () => {
    const ended = press.current;
    press.current = undefined;
    setTurning(undefined);
    // The camera here is still the one of this render, with the last turn in it, although turning
    // has just been cleared. The caller must pass it back as a prop, or the view returns to where
    // it was.
    if (ended?.isDrag) onCamera(camera);
    else if (ended?.isLeft && ended.under) onSelect(ended.under, 'pointer');
  };
  // A cancelled press selects nothing and reports no camera, so the drawing falls back to the one
  // in the props.
  const letGo = () => {
    press.current = undefined;
    setTurning(undefined);
  };

  const hear = (event: KeyboardEvent<HTMLElement>) => {
    const { key, altKey, ctrlKey, metaKey, shiftKey } = event;
    // Combinations with Alt, Ctrl or Meta are left to the browser, and keys from elements inside
    // the drawing are not taken for its own.
    if (altKey || ctrlKey || metaKey || event.target !== event.currentTarget) return;
    // Shift decides what arrows mean: with it they turn the camera, without it they look for the
    // next concept in that direction. Zoom keys work either way.
    const turned = shiftKey ? turnedBy(camera, key) : zoomedBy(camera, key);
    const next = shiftKey ? undefined : nodeTowards(nodes, lit, key, size);
    if (turned) onCamera(turned);
    else if (next !== undefined) onSelect({ kind: 'concept', id: next }, 'key');
    else if (key === 'Enter' && selection) onOpen();
    else return;
    // Reached just when a key did something. Others return before this and keep their usual
    // effect, such as Tab moving the focus.
    event.preventDefault();
  };

  return (
    <div className="know-graph">
      <div
        ref={drawing}
        className="know-drawing"
        role="listbox"
        tabIndex={0}
        aria-label={knowledgePanelGraphLabel({ count: concepts.length })}
        aria-activedescendant={lit === undefined || !byId.has(lit) ? undefined : `${own}${lit}`}
        data-know-drawing
        data-know-turning={turning ? '' : undefined}
        data-know-camera={[camera.orbit, camera.pitch, camera.zoom]
          .map((value) => value.toFixed(3))
          .join(' ')}
        onPointerDown={down}
        onPointerMove={move}
        onPointerUp={up}
        onPointerCancel={letGo}
        onPointerLeave={() => setPointed(undefined)}
        onContextMenu={(event) => event.preventDefault()}
        onWheel={({ deltaY }) => onCamera(zoomed(camera, Math.exp(-deltaY * WHEEL_ZOOM)))}
        onKeyDown={hear}
      >
        <svg width={size.width} height={size.height} role="presentation">
          {connections.map((connection) => (
            <Line
              key={connection.id}
              connection={connection}
              from={byId.get(connection.from.id)}
              to={byId.get(connection.to.id)}
              isChosen={connection === chosen}
              isMarked={!chosen && (connection.from.id === lit || connection.to.id === lit)}
            />
          ))}
          {labels.map(({ id, from, to }) => (
            <line key={id} className="know-leader" x1={from.x} y1={from.y} x2={to.x} y2={to.y} />
          ))}
          {/* The lit one lies above the others. */}
          {nodes
            .toSorted((one, other) => Number(one.id === lit) - Number(other.id === lit))
            .map((node) => (
              <Node
                key={node.id}
                name={`${own}${node.id}`}
                node={node}
                isLit={node.id === lit}
                isFound={isFound(node.title)}
              />
            ))}
          {labels.map(({ id, title, left, top, width }) => (
            <g key={id} className="know-label" data-know-node={id} data-know-lit={isEnd(id) || undefined}>
              <rect x={left} y={top} width={width} height={LABEL_HEIGHT} rx={LABEL_RADIUS} />
              <text x={left + width / 2} y={top + LABEL_BASELINE} textAnchor="middle">
                {title}
              </text>
            </g>
          ))}
        </svg>
      </div>
      <div className="know-camera">
        <IconButton
          size="sm"
          label={knowledgePanelOrbitLeft()}
          onClick={() => onCamera(orbited(camera, { orbit: -ORBIT_BUTTON_STEP }))}
        >
          <TurnGlyph isLeft />
        </IconButton>
        <IconButton
          size="sm"
          label={knowledgePanelOrbitRight()}
          onClick={() => onCamera(orbited(camera, { orbit: ORBIT_BUTTON_STEP }))}
        >
          <TurnGlyph />
        </IconButton>
        <IconButton
          size="sm"
          label={knowledgePanelZoomOut()}
          onClick={() => onCamera(zoomed(camera, 1 / ZOOM_STEP))}
        >
          <MinusGlyph size={14} />
        </IconButton>
        <IconButton
          size="sm"
          label={knowledgePanelZoomIn()}
          onClick={() => onCamera(zoomed(camera, ZOOM_STEP))}
        >
          <PlusGlyph size={14} />
        </IconButton>
        <IconButton size="sm" label={knowledgePanelResetView()} onClick={() => onCamera(HOME_CAMERA)}>
          <HomeGlyph />
        </IconButton>
      </div>
    </div>
  );
}

interface NodeProps {
  /** Its id in the page. */
  readonly name: string;
  readonly node: DrawnNode;
  readonly isLit: boolean;
  readonly isFound: boolean;
}

function Node({ name, node: { id, title, x, y, depth, radius }, isLit, isFound }: NodeProps) {
  // Farther concepts are fainter: depth 1 gives opacity 1, depth 0.5 gives 0.85 and depth 0 gives
  // 0.7. One that isn't looked for gets 0.2 at any depth. The lit dot ignores all this and stays
  // fully visible.
  const fades = { opacity: isFound ? 0.7 + 0.3 * depth : 0.2 };
  return (
    <g
      id={name}
      role="option"
      aria-label={title}
      aria-selected={isLit}
      className="know-node"
      data-know-node={id}
      data-know-lit={isLit || undefined}
      data-x={x.toFixed(1)}
      data-y={y.toFixed(1)}
      data-depth={depth.toFixed(1)}
    >
      <circle className="know-hit" cx={x} cy={y} r={HIT_RADIUS} />
      {isLit && <circle className="know-ring" cx={x} cy={y} r={radius + RING_GAP} />}
      <circle
        className="know-dot"
        cx={x}
        cy={y}
        r={isLit ? radius + LIT_GROWTH : radius}
        style={isLit ? undefined : fades}
      />
    </g>
  );
}

interface LineProps {
  readonly connection: Connection;
  /**
   * Undefined when the concept at this end has no drawn node; the line is then left out.
   */
  readonly from: DrawnNode | undefined;
  readonly to: DrawnNode | undefined;
  readonly isChosen: boolean;
  /** It belongs to the lit concept. */
  readonly isMarked: boolean;
}

/** A claim points at its second end, and stops short of it. */
function Line({ connection: { id, kind }, from, to, isChosen, isMarked }: LineProps) {
  if (!from || !to) return null;
  const [x, y] = [to.x - from.x, to.y - from.y];
  const length = Math.hypot(x, y);
  // Ends that fall on the same point, as with a connection from a concept to itself, have no
  // direction, and dividing by the length would give NaN coordinates.
  if (length === 0) return null;
  const [aside, down] = [x / length, y / length];
  // The gap leaves room for the dot and 4 more, but never exceeds the line, so the tip can't pass
  // behind the first end. With radius 6 a line of 100 is cut by 10, a line of 8 by all of its 8.
  const short = kind === 'claim' ? Math.min(length, to.radius + 4) : 0;
  const tip = { x: to.x - aside * short, y: to.y - down * short };
  // Steps back from the tip along the line and then sideways by half as much. For a line from (0,
  // 0) to (100, 0) with a gap of 10, the tip is at (90, 0) and the wings at (83, 3.5) and (83,
  // -3.5).
  const wing = (side: number) =>
    `${tip.x - aside * ARROW - down * side * ARROW * 0.5},${tip.y - down * ARROW + aside * side * ARROW * 0.5}`;
  // Shared by the line that is seen and the one that catches the pointer, so they can't drift
  // apart.
  const ends = { x1: from.x, y1: from.y, x2: tip.x, y2: tip.y };
  return (
    <g
      className="know-link"
      data-know-link={id}
      data-know-kind={kind}
      data-know-lit={isChosen || undefined}
      data-know-marked={isMarked || undefined}
    >
      <line className="know-hit" {...ends} />
      <line className="know-line" {...ends} />
      {kind === 'claim' && <polygon points={`${tip.x},${tip.y} ${wing(1)} ${wing(-1)}`} />}
    </g>
  );
}

/**
 * Looks outwards from the target for the attributes that Node, Line and the labels carry, so a
 * press on a label selects its concept as well. It tests for Element because SVG shapes are not
 * HTML elements.
 */
function selectionUnder(target: EventTarget): Selection | undefined {
  if (!(target instanceof Element)) return undefined;
  const node = target.closest('[data-know-node]')?.getAttribute('data-know-node');
  if (node) return { kind: 'concept', id: node };
  const link = target.closest('[data-know-link]')?.getAttribute('data-know-link');
  return link ? { kind: 'connection', id: link } : undefined;
}

function turnedBy(camera: Camera, key: string): Camera | undefined {
  const turn = {
    ArrowLeft: { orbit: -ORBIT_KEY_STEP },
    ArrowRight: { orbit: ORBIT_KEY_STEP },
    ArrowUp: { pitch: TILT_KEY_STEP },
    ArrowDown: { pitch: -TILT_KEY_STEP },
  }[key];
  // Keys that don't turn are tried as zoom keys, since this is the function that hear calls while
  // Shift is held.
  return turn ? orbited(camera, turn) : zoomedBy(camera, key);
}

/** A plus may need Shift. */
function zoomedBy(camera: Camera, key: string): Camera | undefined {
  if (key === '0') return HOME_CAMERA;
  // The equals sign is taken as plus because both share a key on many keyboards. Zooming out uses
  // the inverse factor of zooming in.
  const by = { '+': ZOOM_STEP, '=': ZOOM_STEP, '-': 1 / ZOOM_STEP }[key];
  return by === undefined ? undefined : zoomed(camera, by);
}

/** How large an element is, in its own pixels. */
function useSize(element: React.RefObject<HTMLElement | null>) {
  // Zero until the observer first reports, so the first drawing is made for an empty area.
  const [size, setSize] = useState({ width: 0, height: 0 });
  useLayoutEffect(() => {
    if (!element.current) return;
    const watch = new ResizeObserver(([entry]) => {
      if (!entry) return;
      const { width, height } = entry.contentRect;
      // Rounded down, so the SVG is never larger than the box that holds it.
      setSize({ width: Math.floor(width), height: Math.floor(height) });
    });
    watch.observe(element.current);
    return () => watch.disconnect();
  }, [element]);
  return size;
}

/** Measures words as the graph writes them. */
function useTextWidth(element: React.RefObject<HTMLElement | null>): (text: string) => number {
  // Held in state for the sake of its initializer: canvas and cache are made once, and the
  // function stays the same over all renders.
  const [measure] = useState(() => {
    const pen = document.createElement('canvas').getContext('2d');
    const known = new Map<string, number>();
    let font = '';
    return (text: string) => {
      // A rough guess of 7 pixels a character, 70 for ten of them, for when there is no canvas
      // context or the element isn't mounted yet. It isn't cached, so a proper width replaces it
      // later.
      if (!pen || !element.current) return text.length * 7;
      // Read once, at the first real measurement. The cached widths hold for this font alone, and
      // the size must match the one the labels are drawn in.
      if (font === '') font = `12px ${getComputedStyle(element.current).fontFamily}`;
      const before = known.get(text);
      if (before !== undefined) return before;
      pen.font = font;
      const { width } = pen.measureText(text);
      known.set(text, width);
      return width;
    };
  });
  return measure;
}

function TurnGlyph({ isLeft = false }: { readonly isLeft?: boolean }) {
  return (
    <Glyph size={14} grid={24}>
      <g transform={isLeft ? 'matrix(-1 0 0 1 24 0)' : undefined}>
        <path d="M4 12c0-2.8 3.6-5 8-5s8 2.2 8 5-3.6 5-8 5M14.5 14l-3 3 3 3" />
      </g>
    </Glyph>
  );
}

function HomeGlyph() {
  return (
    <Glyph size={14} grid={24}>
      <path d="M4 9V4h5M20 9V4h-5M4 15v5h5M20 15v5h-5M12 11.5v1" />
    </Glyph>
  );
}
