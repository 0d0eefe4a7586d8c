/*
 * Walks a reader through a map drawn as SVG in one part of a card. A new place or comparison goes
 * through #draw, which derives what is shown, picks a layout, rebuilds the items by id and ends in
 * #choose. A new choice goes through #choose, which lights the drawing, moves the camera and
 * refreshes the words, the open button and the steps. Clicks, keys and listed buttons lead to
 * these two, to the camera, or to filling and folding. Items are made anew on each draw, so a
 * choice survives a redraw by its id, not as an object.
 */
import type { MapComparison, MapData } from '../../../../shared/cardMarkup/mapData.ts';
import type { MapPiece } from '../../../../shared/cardMarkup/mapPart.ts';
import { hookAttribute } from '../../../../shared/codeNames.ts';
import type { FrameBridge } from '../../frameRealm/frameBridge.ts';
import { Camera } from './camera.ts';
import { drawnMap, drawnWords, gapFor, ITEM, svg } from './drawMap.ts';
import { type Area, type Layout, layoutOf } from './layout.ts';
import { boxWords, endsWords, linkWords } from './mapWords.ts';
import { CHANGES, type Change } from './markedPlace.ts';
import { firstPlace, nameOf, type Place, placeAbove, type ReadMap, trailTo } from './places.ts';
import { type ShownPlace, shownPlace } from './shownPlace.ts';

/** What a reader can choose: a box, a machine in it, or a link. */
interface Item extends Area {
  readonly id: string;
  /** Worded once it is chosen or listed. */
  readonly words: () => string;
  readonly change?: Change | undefined;
  /**
   * Where going in leads. Without it the open button stays hidden, and a second press only chooses
   * the item again.
   */
  readonly opens?: Place | undefined;
  /**
   * Keeps links out of the walk with the arrow keys.
   */
  readonly isLink?: boolean;
}

/** Words on more links than that would lie over one another; the others are read when they are chosen. */
const WORDED_LINKS_MAX = 14;
/**
 * The smallest scale at which all links carry their words. Below it, #draw lays the place out
 * again with the gaps for links without words.
 */
const WORDED_SCALE = 0.8;
const KEYS = [
  ['Arrows', 'choose a box'],
  ['Enter', 'go in'],
  ['Backspace', 'up a level'],
  ['[ and ]', 'the changes, one by one'],
  ['+ − 0', 'zoom in, out, fit'],
  ['F', 'full screen'],
] as const;
/**
 * Y grows downwards, as in SVG. One of the two numbers is always zero, which #chooseBeside needs
 * to tell the way ahead from the way aside.
 */
const ARROWS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** A map that a reader walks through. Nothing of it is an answer of the card's. */
export class MapView {
  readonly #part: Element;
  readonly #amx: FrameBridge;
  readonly #layer: SVGElement;
  readonly #camera: Camera;
  #map: ReadMap;
  #place: Place;
  #shown: ShownPlace = { boxes: [], links: [] };
  /**
   * Keeps the order of itemsOf: each box followed by its pills, then the links. The first choice
   * by arrow and the order of the steps follow from it.
   */
  #items: ReadonlyMap<string, Item> = new Map();
  #chosen: Item | undefined;
  /** The change that the reader stepped to. */
  #step: number | undefined;
  /**
   * The width at the last draw, by which the resize observer tells whether a new layout is due.
   */
  #width = 0;
  readonly #choosers: { readonly chooser: HTMLButtonElement; readonly one: MapComparison }[] = [];
  /**
   * Kept after the draw so that #light can write the words of a chosen item's links later.
   */
  #layout: Layout | undefined;
  #isWorded = false;
  /**
   * What the last choice lit, so that the next one clears only these elements.
   */
  #lit: readonly Element[] = [];

  constructor(part: Element, data: MapData, amx: FrameBridge) {
    this.#part = part;
    this.#amx = amx;
    // The first comparison, if there is one, is on from the start.
    this.#map = { data, comparison: data.compare?.[0] };
    this.#place = firstPlace(this.#map);
    const drawing = this.#drawing();
    this.#layer = svg('g');
    drawing.append(this.#layer);
    drawing.tabIndex = 0;
    this.#camera = new Camera(drawing, this.#layer, {
      mayMove: () => !this.#isTouched(),
      isFull: () => this.#isFull(),
    });
    this.#listen(drawing);
    // Must come before #offerComparisons: it replaces what is in the box and puts the element
    // there that takes the second set of choosers.
    this.#showKeys();
    this.#offerComparisons();
    this.#draw();
    // A new width changes the shape that the layout is made for, so the map is drawn again with
    // the same choice. A new height alone only has the camera show the map again, and not even
    // that once the reader has moved it.
    new ResizeObserver(() => {
      const { clientWidth } = drawing;
      if (clientWidth !== this.#width) this.#draw(this.#chosen?.id);
      else if (!this.#camera.isMoved) this.#camera.show();
    }).observe(drawing);
  }

  #listen(drawing: SVGSVGElement): void {
    // #piece throws when a button is missing, so an incomplete part fails while it is built and
    // not at the first press.
    const press = (piece: MapPiece, then: () => void) => this.#piece(piece).addEventListener('click', then);
    press('up', () => this.#goUp());
    press('out', () => this.#camera.zoom(-1));
    press('fit', () => this.#camera.fit());
    press('in', () => this.#camera.zoom(1));
    press('full', () => this.#fill());
    press('more', () => this.#fold());
    press('open', () => this.#goIn());
    press('previous', () => this.#stepBy(-1));
    press('next', () => this.#stepBy(1));
    drawing.addEventListener('click', (event) => {
      // Until the map fills the screen, a tap on a touch screen does nothing but fill it; no box
      // is chosen.
      if (this.#isTouched()) return this.#fill();
      if (this.#camera.wasDragged) return;
      // The press may land on a shape or text inside an item, so the nearest element around it
      // that carries an id counts. A press beside all items finds none and clears the choice.
      const id =
        event.target instanceof Element ? event.target.closest(`[${ITEM}]`)?.getAttribute(ITEM) : null;
      const item = this.#items.get(id ?? '');
      // A second press on what is chosen goes into it.
      if (item && item === this.#chosen && item.opens) this.#goTo(item.opens);
      else this.#choose(item);
    });
    // Listens on the whole part, so the keys also work while one of its buttons has the focus.
    this.#part.addEventListener('keydown', (event) => {
      if (event instanceof KeyboardEvent && this.#take(event)) event.preventDefault();
    });
  }

  /** Whether the map does something with a key. */
  #take({ key, target, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean {
    // Combinations are left to the browser. Shift is let through, since some keyboards need it for
    // the plus sign.
    if (altKey || ctrlKey || metaKey) return false;
    // Enter on a button has to press that button, and arrows are left alone there. The other keys
    // work from anywhere in the part.
    const isOnButton = target instanceof Element && target.closest('button') !== null;
    const arrow = ARROWS[key];
    if (arrow && !isOnButton) this.#chooseBeside(arrow);
    else if (key === 'Enter' && !isOnButton) this.#goIn();
    else if (key === 'Backspace') this.#goUp();
    else if (key === '+' || key === '=') this.#camera.zoom(1);
    else if (key === '-' || key === '−') this.#camera.zoom(-1);
    else if (key === '0') this.#camera.fit();
    else if (key === 'f' || key === 'F') this.#fill();
    else if (key === '[') this.#stepBy(-1);
    else if (key === ']') this.#stepBy(1);
    else return false;
    // A key counts as taken even when it changed nothing, such as Backspace at the first place.
    return true;
  }

  #goIn(): void {
    if (this.#chosen?.opens) this.#goTo(this.#chosen.opens);
  }

  /** Goes up, and chooses there what the reader came from. */
  #goUp(): void {
    // Kept before #goTo overwrites it.
    const from = this.#place;
    const above = placeAbove(this.#map, from);
    if (!above) return;
    this.#goTo(above);
    // #goTo has just rebuilt the items, so the search runs over those of the place above. If none
    // leads back, nothing is chosen.
    this.#choose([...this.#items.values()].find(({ opens }) => opens && isSame(opens, from)));
  }

  #goTo(place: Place): void {
    // Read before #draw, which replaces the buttons of the trail and of the change list; a removed
    // button loses the focus, and the keys would stop reaching the part.
    const { activeElement } = document;
    this.#place = place;
    this.#draw();
    // The button that was pressed may lead nowhere from here.
    const isGone =
      !activeElement?.isConnected || !activeElement.checkVisibility() || activeElement.matches(':disabled');
    if (isGone) this.#drawing().focus({ preventScroll: true });
  }

  #compare(comparison: MapComparison | undefined): void {
    this.#map = { data: this.#map.data, comparison };
    // What was chosen stays chosen if its id exists under the new comparison too; otherwise
    // nothing is.
    this.#draw(this.#chosen?.id);
  }

  /** Has the part fill the window, or no longer. */
  #fill(): void {
    this.#amx.expand(this.#part);
  }

  #draw(chosen?: string): void {
    const drawing = this.#drawing();
    this.#width = drawing.clientWidth;
    this.#shown = shownPlace(this.#map, this.#place);
    const { links } = this.#shown;
    // Width by height: 800 by 400 gives 2. The floor of 1 keeps a drawing without a size from
    // dividing by zero.
    const shape = Math.max(drawing.clientWidth, 1) / Math.max(drawing.clientHeight, 1);
    // Up to 14 links, the layout is first tried with the wider gaps that words need; from 15 on it
    // isn't tried.
    const worded =
      links.length <= WORDED_LINKS_MAX ? layoutOf(this.#shown, shape, gapFor(links, true)) : undefined;
    // Words that couldn't be read would only take the room of those that could.
    this.#isWorded = worded !== undefined && this.#camera.scaleFor(worded) >= WORDED_SCALE;
    const layout = worded && this.#isWorded ? worded : layoutOf(this.#shown, shape, gapFor(links, false));
    this.#layout = layout;
    this.#items = itemsOf(this.#shown, layout);
    // Whatever measures the page comes before the drawing, or all of it would be laid out twice.
    this.#camera.show(layout);
    this.#showTrail();
    // The group for words has to stay the last child, even when empty, because #light fills it
    // through lastElementChild.
    this.#layer.replaceChildren(
      ...drawnMap(layout, links, nameOf(this.#map, this.#place)),
      svg('g', {}, ...(this.#isWorded ? drawnWords(layout, links) : [])),
    );
    // The lit elements have just left the drawing, so there is nothing to clear on them.
    this.#lit = [];
    this.#step = undefined;
    for (const { chooser, one } of this.#choosers) chooser.ariaPressed = String(one === this.#map.comparison);
    this.#listChanges();
    // Comes last, since it needs the new items, layout and drawing. An id that is no longer there
    // clears the choice.
    this.#choose(chosen === undefined ? undefined : this.#items.get(chosen));
  }

  /** `isRead` for what wasn't pressed in the drawing, which may be too small to be read there. */
  #choose(item: Item | undefined, isRead = false): void {
    this.#chosen = item;
    // The step follows the choice, however it was made: after a press on the third change, the
    // next step goes to the fourth.
    this.#step = item && this.#changes().includes(item) ? this.#changes().indexOf(item) : undefined;
    this.#light(item);
    if (item) this.#camera.reveal(item, isRead);
    this.#piece('live').textContent = item?.words() ?? this.#placeWords();
    this.#piece('open').hidden = !item?.opens;
    this.#showSteps();
  }

  /** Shows what is chosen with everything that it is linked with. */
  #light(item: Item | undefined): void {
    for (const drawn of this.#lit) {
      drawn.removeAttribute('data-lit');
      drawn.removeAttribute('data-current');
    }
    // For a box these are the links at either end of it; for a link, the link itself.
    const links = this.#shown.links.filter(({ id, from, to }) => [id, from, to].includes(item?.id ?? ''));
    // Without room for all words, only the links of the chosen item get theirs, 14 at most. With
    // no links to show, this empties the group again.
    if (!this.#isWorded && this.#layout) {
      this.#layer.lastElementChild?.replaceChildren(
        ...drawnWords(this.#layout, links.slice(0, WORDED_LINKS_MAX)),
      );
    }
    // With a link from A to B, choosing A lights A, the link and B; choosing the link lights the
    // same three.
    const near = new Set([item?.id, ...links.flatMap(({ id, from, to }) => [id, from, to])]);
    const idOf = (drawn: Element) => drawn.getAttribute(ITEM) ?? '';
    // Ids are compared as attribute values, so no character in them needs escaping for a selector.
    this.#lit = item
      ? [...this.#layer.querySelectorAll(`[${ITEM}]`)].filter((drawn) => near.has(idOf(drawn)))
      : [];
    for (const drawn of this.#lit) {
      drawn.toggleAttribute('data-lit', true);
      drawn.toggleAttribute('data-current', idOf(drawn) === item?.id);
    }
    // Stays off for an item without links, even though the item itself is lit.
    this.#layer.toggleAttribute('data-chosen', links.length > 0);
  }

  #chooseBeside([x, y]: readonly [number, number]): void {
    const items = [...this.#items.values()].filter(({ isLink }) => !isLink);
    const from = this.#chosen;
    if (!from) {
      // With nothing chosen there is no direction to measure from, so any arrow takes the first
      // item.
      this.#choose(items[0], true);
      return;
    }
    const far = (item: Item) => {
      const [right, down] = [middleX(item) - middleX(from), middleY(item) - middleY(from)];
      // The distance along the arrow, negative for what lies behind. Sideways distance counts 2.5
      // times: for the right arrow, an item 100 right and 20 down scores 100 + 50 = 150 and wins
      // over one 160 straight ahead.
      const ahead = right * x + down * y;
      // What isn't more than 1 ahead is out of reach, which also rules out the chosen item itself.
      return ahead > 1 ? ahead + 2.5 * Math.abs(right * y + down * x) : Number.POSITIVE_INFINITY;
    };
    // Two items out of reach give NaN here, which sorting takes as equal, so they stay behind
    // those in reach.
    const [nearest] = items.toSorted((one, other) => far(one) - far(other));
    if (nearest && far(nearest) < Number.POSITIVE_INFINITY) this.#choose(nearest, true);
  }

  #stepBy(step: 1 | -1): void {
    const changes = this.#changes();
    if (changes.length === 0) return;
    // Without a current step, going forward starts before the first change and going back starts
    // after the last.
    const from = this.#step ?? (step > 0 ? -1 : changes.length);
    // Wraps at both ends. With 3 changes, forward from the last is (2 + 1 + 3) % 3 = 0, and back
    // from no step is (3 - 1 + 3) % 3 = 2.
    this.#choose(changes[(from + step + changes.length) % changes.length], true);
  }

  /** What a comparison finds at this place, as it is stepped through. */
  #changes(): readonly Item[] {
    // Returns the very objects in the item map, so #choose can find its item here by identity.
    // Changed links count as steps, pills don't.
    return [...this.#items.values()].filter(({ id, change }) => change && change !== 'same' && !isPill(id));
  }

  #showTrail(): void {
    const trail = this.#piece('trail');
    const places = trailTo(this.#map, this.#place);
    const crumbs = places.map((place) => button(nameOf(this.#map, place), () => this.#goTo(place)));
    const current = crumbs.at(-1);
    if (current) current.ariaCurrent = 'location';
    // Measures the page, so each round of the loop below has to put its crumbs in first.
    const isCut = () =>
      [trail, current].some((element) => element && element.scrollWidth > element.clientWidth);
    // The line folds from its start, so that the current place is always in view.
    for (let folded = 0; folded < crumbs.length; folded += 1) {
      // Three places are tried as "A › B › C", then "… › B › C", then "… › C". The last try stays
      // even if it is still cut.
      const shown = crumbs.slice(folded).flatMap((crumb, at) => (at > 0 ? [' › ', crumb] : [crumb]));
      trail.replaceChildren(...(folded > 0 ? ['… › '] : []), ...shown);
      if (!isCut()) break;
    }
    const up = this.#piece('up');
    if (up instanceof HTMLButtonElement) up.disabled = places.length === 1;
  }

  /** In the bar, and once more in the box for where the bar has no room. */
  #offerComparisons(): void {
    const all = this.#map.data.compare ?? [];
    this.#piece('compared').hidden = all.length === 0;
    for (const place of [this.#piece('compared'), this.#piece('box').querySelector('[data-compared]')]) {
      place?.append(
        ...all.map((one) => {
          // Pressing the chooser of the current comparison turns comparing off.
          const chooser = button(one.label, () =>
            this.#compare(one === this.#map.comparison ? undefined : one),
          );
          chooser.title = `${one.names[0]} → ${one.names[1]}`;
          this.#choosers.push({ chooser, one });
          return chooser;
        }),
      );
    }
  }

  #showSteps(): void {
    const changes = this.#changes();
    this.#piece('steps').hidden = !this.#map.comparison;
    const position = this.#piece('position');
    const counts = CHANGES.flatMap((kind) => {
      const count = changes.filter(({ change }) => change === kind).length;
      return count > 0 ? [coloured(kind, `${count} ${kind}`)] : [];
    });
    // Steps count from 0 and readers from 1, so step 0 of 5 reads "1 of 5". Without a step, the
    // counts of each kind stand here.
    if (this.#step !== undefined) position.textContent = `${this.#step + 1} of ${changes.length}`;
    else if (counts.length === 0) position.textContent = 'no changes here';
    else position.replaceChildren(...counts.flatMap((count, at) => (at > 0 ? [' · ', count] : [count])));
  }

  #listChanges(): void {
    const changes = this.#changes();
    // Without a comparison the empty list clears the columns of the one before.
    const lists = this.#map.comparison ? CHANGES.map((kind) => this.#listOf(kind, changes)) : [];
    this.#piece('box')
      .querySelector('[data-changes]')
      ?.replaceChildren(...lists);
  }

  #listOf(kind: (typeof CHANGES)[number], changes: readonly Item[]): HTMLElement {
    const column = document.createElement('div');
    const own = changes.filter(({ change }) => change === kind);
    const head = document.createElement('strong');
    // A kind without changes keeps its column, headed for example "0 added".
    head.append(coloured(kind, `${own.length} ${kind}`));
    // The words of an item start with its label or its two ends, so the part before the first
    // separator is enough: "Parser · used by 2" is listed as "Parser".
    column.append(
      head,
      ...own.map((item) => button(item.words().split(' · ')[0] ?? '', () => this.#choose(item, true))),
    );
    return column;
  }

  #showKeys(): void {
    const [compared, changes, keys] = [
      document.createElement('div'),
      document.createElement('div'),
      document.createElement('dl'),
    ];
    // This mark and the next are how #offerComparisons and #listChanges find their places in the
    // box.
    compared.dataset.compared = '';
    changes.dataset.changes = '';
    for (const [key, does] of KEYS) {
      const [name, meaning] = [document.createElement('dt'), document.createElement('dd')];
      name.textContent = key;
      meaning.textContent = does;
      keys.append(name, meaning);
    }
    this.#piece('box').replaceChildren(compared, changes, keys);
  }

  #fold(): void {
    const box = this.#piece('box');
    box.hidden = !box.hidden;
    this.#piece('more').ariaExpanded = String(!box.hidden);
  }

  #placeWords(): string {
    const { boxes, links } = this.#shown;
    // Boxes from outside the place are drawn but not counted.
    const inside = boxes.filter(({ isOutside }) => !isOutside).length;
    const isMachine = this.#place.machine !== undefined;
    const [what, ways] = isMachine ? ['state', 'move'] : ['box', 'link'];
    const many = (count: number, one: string) =>
      `${count} ${one}${count === 1 ? '' : one === 'box' ? 'es' : 's'}`;
    return `${nameOf(this.#map, this.#place)} · ${many(inside, what ?? '')}, ${many(links.length, ways ?? '')}`;
  }

  /** On a touch screen the card scrolls under a finger; the map is walked through once it fills the screen. */
  #isTouched(): boolean {
    return matchMedia('(pointer: coarse)').matches && !this.#isFull();
  }

  #isFull(): boolean {
    // Read from the part each time; the view keeps no state of its own that could differ from it.
    return this.#part.hasAttribute(hookAttribute('expanded'));
  }

  #drawing(): SVGSVGElement {
    const drawing = this.#part.querySelector('svg.map-drawing');
    if (drawing instanceof SVGSVGElement) return drawing;
    throw new Error('the map has no drawing');
  }

  #piece(name: MapPiece): HTMLElement {
    const piece = this.#part.querySelector(`.map-${name}`);
    if (piece instanceof HTMLElement) return piece;
    throw new Error(`the map has no "${name}"`);
  }
}

/**
 * Gives each box, pill and link the area that the camera reveals and the arrows measure by. Words
 * are functions, so they are made only for what is chosen or listed.
 */
function itemsOf(shown: ShownPlace, { boxes }: Layout): ReadonlyMap<string, Item> {
  const items: Item[] = [];
  for (const { box, x, y, width, height, head } of boxes.values()) {
    const { id, change, opens, pills } = box;
    // A box with pills counts only as high as its head, since the pills below are items of their
    // own.
    items.push({
      id,
      x,
      y,
      width,
      height: pills.length > 0 ? head : height,
      change,
      opens,
      words: () => boxWords(box, shown),
    });
    for (const [at, pill] of pills.entries()) {
      // The pills share the room under the head evenly: a height of 100 with a head of 40 and 3
      // pills gives rows of 20, starting 40, 60 and 80 below the top.
      const row = (height - head) / pills.length;
      const place = { x: x + 8, y: y + head + at * row, width: width - 16, height: row };
      items.push({ ...place, id: pill.id, change: pill.change, opens: pill.opens, words: () => pill.label });
    }
  }
  for (const link of shown.links) {
    const ends = [boxes.get(link.from), boxes.get(link.to)].filter((end) => end !== undefined);
    // The area of a link spans both of its end boxes, so revealing the link takes in what it
    // connects.
    const [left, top] = [Math.min(...ends.map(({ x }) => x)), Math.min(...ends.map(({ y }) => y))];
    const right = Math.max(...ends.map(({ x, width }) => x + width));
    const bottom = Math.max(...ends.map(({ y, height }) => y + height));
    const words = () => [endsWords(link, shown.boxes), linkWords(link)].filter(Boolean).join(' · ');
    const area = { x: left, y: top, width: right - left, height: bottom - top };
    items.push({ ...area, id: link.id, change: link.change, isLink: true, words });
  }
  // Should an id occur twice, the later item wins but keeps the earlier one's position.
  return new Map(items.map((item) => [item.id, item]));
}

function isPill(id: string): boolean {
  return id.startsWith('pill:');
}

function isSame(one: Place, other: Place): boolean {
  // Compared by value, because places are made anew on the way up and on each draw. A field that
  // is missing from both counts as equal.
  return (['path', 'group', 'machine', 'holder'] as const).every((key) => one[key] === other[key]);
}

function middleX({ x, width }: Area): number {
  return x + width / 2;
}

function middleY({ y, height }: Area): number {
  return y + height / 2;
}

function button(words: string, press: () => void): HTMLButtonElement {
  const made = document.createElement('button');
  // The default type would submit a form around the button.
  made.type = 'button';
  made.textContent = words;
  made.addEventListener('click', press);
  return made;
}

function coloured(kind: Change, words: string): HTMLElement {
  const made = document.createElement('span');
  made.dataset.change = kind;
  made.textContent = words;
  return made;
}
