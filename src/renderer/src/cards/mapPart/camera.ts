import type { Area } from './layout.ts';

interface Point {
  readonly x: number;
  readonly y: number;
}

const STEP = 1.25;
const SCALE = { least: 0.05, leastAtFirst: 0.5, read: 0.7, most: 4, mostAtFit: 1.15 };
const MARGIN_PX = 18;
/** A press that moves no further chooses something; one that does moves the map. */
const SLACK_PX = 4;

/** Shows a part of a drawing in an element: zoomed by keys, buttons, a pinch, and moved by a drag. */
export class Camera {
  readonly #element: SVGSVGElement;
  readonly #layer: SVGElement;
  #whole = { width: 0, height: 0 };
  #scale = 1;
  #x = 0;
  #y = 0;
  /** The reader has left the view that shows everything. */
  #isMoved = false;
  readonly #fingers = new Map<number, Point>();
  #dragged = 0;

  constructor(
    element: SVGSVGElement,
    layer: SVGElement,
    { mayMove, isFull }: { readonly mayMove: () => boolean; readonly isFull: () => boolean },
  ) {
    this.#element = element;
    this.#layer = layer;
    element.addEventListener('pointerdown', (event) => {
      if (!mayMove()) return;
      if (this.#fingers.size === 0) this.#dragged = 0;
      this.#fingers.set(event.pointerId, { x: event.x, y: event.y });
    });
    element.addEventListener('pointermove', (event) => this.#drag(event));
    for (const type of ['pointerup', 'pointercancel'] as const) {
      element.addEventListener(type, ({ pointerId }) => this.#fingers.delete(pointerId));
    }
    element.addEventListener(
      'wheel',
      (event) => {
        const isPinch = event.ctrlKey || event.metaKey;
        // On a card it scrolls the card.
        if (!isPinch && !isFull()) return;
        event.preventDefault();
        if (isPinch) this.#zoom(Math.exp(-event.deltaY / 200), this.#pointOf(event));
        else this.#move(-event.deltaX, -event.deltaY);
      },
      { passive: false },
    );
  }

  /** The press that just ended moved the map. */
  get wasDragged(): boolean {
    return this.#dragged > SLACK_PX;
  }

  get isMoved(): boolean {
    return this.#isMoved;
  }

  /** Begins with all of it, or where it begins when all of it couldn't be read. */
  show(whole: { readonly width: number; readonly height: number } = this.#whole): void {
    this.#whole = whole;
    this.fit();
    if (this.#scale >= SCALE.leastAtFirst) return;
    this.#scale = SCALE.read;
    this.#x = MARGIN_PX;
    this.#y = (this.#size().height - whole.height * this.#scale) / 2;
    this.#place();
  }

  /** How large a drawing of that size would be when all of it is seen. */
  scaleFor(whole: { readonly width: number; readonly height: number }): number {
    const { width, height } = this.#size();
    const room = { width: width - 2 * MARGIN_PX, height: height - 2 * MARGIN_PX };
    const scale = Math.min(room.width / whole.width, room.height / whole.height, SCALE.mostAtFit);
    return Math.max(SCALE.least, Number.isFinite(scale) ? scale : 1);
  }

  fit(): void {
    const { width, height } = this.#size();
    this.#scale = this.scaleFor(this.#whole);
    this.#x = (width - this.#whole.width * this.#scale) / 2;
    this.#y = (height - this.#whole.height * this.#scale) / 2;
    this.#isMoved = false;
    this.#place();
  }

  zoom(steps: number): void {
    const { width, height } = this.#size();
    this.#zoom(STEP ** steps, { x: width / 2, y: height / 2 });
  }

  /** Moves as little as it takes to see an area, or to read what stands there. */
  reveal({ x, y, width, height }: Area, isRead: boolean): void {
    const size = this.#size();
    if (isRead && this.#scale < SCALE.leastAtFirst) {
      const middle = {
        x: this.#x + (x + width / 2) * this.#scale,
        y: this.#y + (y + height / 2) * this.#scale,
      };
      this.#zoom(SCALE.read / this.#scale, middle);
    }
    const shift = (start: number, length: number, room: number) => {
      if (start < MARGIN_PX) return MARGIN_PX - start;
      return Math.min(0, room - MARGIN_PX - start - length);
    };
    const right = shift(this.#x + x * this.#scale, width * this.#scale, size.width);
    const down = shift(this.#y + y * this.#scale, height * this.#scale, size.height);
    if (right !== 0 || down !== 0) this.#move(right, down);
  }

  #move(right: number, down: number): void {
    this.#x += right;
    this.#y += down;
    this.#isMoved = true;
    this.#place();
  }

  #drag(event: PointerEvent): void {
    const before = this.#fingers.get(event.pointerId);
    if (!before) return;
    const [dx, dy] = [event.x - before.x, event.y - before.y];
    this.#dragged += Math.hypot(dx, dy);
    if (this.wasDragged) this.#element.setPointerCapture(event.pointerId);
    const other = [...this.#fingers].find(([id]) => id !== event.pointerId)?.[1];
    if (other) {
      const apart = (one: Point) => Math.hypot(one.x - other.x, one.y - other.y);
      this.#zoom(apart(event) / Math.max(1, apart(before)), this.#pointOf(event));
    } else if (this.wasDragged) this.#move(dx, dy);
    this.#fingers.set(event.pointerId, { x: event.x, y: event.y });
  }

  #zoom(factor: number, at: Point): void {
    const scale = Math.min(SCALE.most, Math.max(SCALE.least, this.#scale * factor));
    this.#x = at.x - ((at.x - this.#x) * scale) / this.#scale;
    this.#y = at.y - ((at.y - this.#y) * scale) / this.#scale;
    this.#scale = scale;
    this.#isMoved = true;
    this.#place();
  }

  #pointOf({ clientX, clientY }: MouseEvent): Point {
    const { left, top } = this.#element.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  }

  #size(): { readonly width: number; readonly height: number } {
    return { width: this.#element.clientWidth, height: this.#element.clientHeight };
  }

  #place(): void {
    this.#layer.setAttribute('transform', `translate(${this.#x} ${this.#y}) scale(${this.#scale})`);
  }
}
