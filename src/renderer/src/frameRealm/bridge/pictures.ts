import { hookAttribute, hookClass, hookSelector } from '../../../../shared/codeNames.ts';
import { cutText } from '../../../../shared/common/cutText.ts';
import { COVERED_STILL } from '../../../../shared/plugins/coveredStill.ts';
import {
  DRAWING_SOURCE_PREFIX,
  FRAME_MAX_PICTURES,
  FRAME_PICTURE_ALT_MAX,
  FRAME_PICTURE_SOURCE_MAX,
  PICTURE_STRIP_SHOWN,
} from '../limits.ts';
import type { FramePicture } from '../messages.ts';
import { hear, tell } from './channel.ts';

const PICTURE = hookAttribute('picture');
const MORE = hookAttribute('pictures-more');
const TARGET = hookAttribute('target');
/** A press on a picture in one of these means something else already. */
const CONTROLS = `a, button, label, summary, [contenteditable], [role=application], ${hookSelector('tradeoff-chart')}`;
/** A drawing that is smaller stands beside words, as a mark of theirs. */
const DIAGRAM_LEAST_PX = { width: 120, height: 60 };
/** What a drawing's look consists of, written on each of its elements once it leaves the document. */
const DRAWING_LOOK = [
  ...['color', 'display', 'fill', 'fill-opacity', 'fill-rule', 'opacity', 'paint-order', 'stroke'],
  ...['stroke-dasharray', 'stroke-dashoffset', 'stroke-linecap', 'stroke-linejoin', 'stroke-opacity'],
  ...['stroke-width', 'transform', 'transform-box', 'transform-origin', 'visibility'],
];
const DRAWING_WORDS_LOOK = [
  ...['dominant-baseline', 'font-family', 'font-size', 'font-style', 'font-weight', 'letter-spacing'],
  'text-anchor',
];

type Picture = HTMLImageElement | SVGSVGElement;

/** Once the window opens pictures, each that a click would open can be reached by the keyboard too. */
hear('caps', ({ pictures }) => {
  if (!pictures) return;
  for (const group of document.querySelectorAll(`.${hookClass('pictures')}`)) foldGroup(group);
  tagPictures();
  addEventListener('load', tagPictures, true);
  addEventListener('toggle', tagPictures, true);
  addEventListener('click', (event) => {
    if (event.isTrusted && !event.defaultPrevented && event.target instanceof Element) open(event.target);
  });
  addEventListener('keydown', (event) => {
    const focused = document.activeElement;
    if (event.key !== 'Enter' || event.repeat || !event.isTrusted || !focused?.hasAttribute(PICTURE)) return;
    event.preventDefault();
    open(focused);
  });
});

/** Leaves what a long group shows after its first pictures to the viewer, which a tile with their number opens. */
function foldGroup(group: Element): void {
  const pictures = [...group.querySelectorAll('img')];
  const rest = pictures.slice(PICTURE_STRIP_SHOWN);
  const [first] = rest;
  if (!first || group.querySelector(`[${MORE}]`)) return;
  for (const picture of rest) picture.setAttribute(MORE, 'folded');
  const tile = document.createElement('button');
  tile.type = 'button';
  tile.setAttribute(MORE, `+${rest.length}`);
  tile.ariaLabel = `+${rest.length}`;
  tile.addEventListener('click', ({ isTrusted }) => isTrusted && open(first));
  pictures[PICTURE_STRIP_SHOWN - 1]?.after(tile);
}

function tagPictures(): void {
  for (const picture of picturesShown()) {
    if (picture.hasAttribute(PICTURE)) continue;
    picture.setAttribute(PICTURE, '');
    picture.tabIndex = 0;
  }
}

function open(pressed: Element): void {
  const pictures = picturesShown();
  const index = pictures.findIndex((picture) => picture.contains(pressed));
  if (index < 0) return;
  // What a body shows after so many is shown only when it is pressed.
  const first = Math.max(0, index - FRAME_MAX_PICTURES + 1);
  const told = pictures.slice(first, first + FRAME_MAX_PICTURES).map(pictureOf);
  const isSendable = ({ src }: FramePicture) => src.length <= FRAME_PICTURE_SOURCE_MAX;
  const before = told.slice(0, index - first).filter(isSendable).length;
  const chosen = told[index - first];
  if (chosen && isSendable(chosen)) {
    tell({ type: 'picture', index: before, pictures: told.filter(isSendable) });
  }
}

function picturesShown(): readonly Picture[] {
  return [...document.querySelectorAll<Picture>('img, svg')].filter((picture) => {
    const isShown = picture.hasAttribute(MORE) || picture.checkVisibility();
    if (picture.closest(CONTROLS) || !isShown) return false;
    return picture instanceof HTMLImageElement ? picture.naturalWidth > 0 : isDiagram(picture);
  });
}

/** A drawing inside another is a part of that one, and a caption's belongs to its words. */
function isDiagram(drawing: SVGSVGElement): boolean {
  const { width, height } = drawing.getBoundingClientRect();
  return (
    drawing.ownerSVGElement === null &&
    !drawing.closest('figcaption') &&
    width >= DIAGRAM_LEAST_PX.width &&
    height >= DIAGRAM_LEAST_PX.height
  );
}

function pictureOf(picture: Picture): FramePicture {
  const named = picture instanceof HTMLImageElement ? picture.alt : picture.getAttribute('aria-label');
  const caption = picture.closest('figure')?.querySelector('figcaption')?.textContent;
  const title = picture.querySelector(':scope > title')?.textContent;
  const alt = cutText((named || title || caption || '').trim(), FRAME_PICTURE_ALT_MAX);
  const target = picture.closest(`[${TARGET}]`)?.getAttribute(TARGET);
  const rest = { alt, ...(target && { start: Number(target) }) };
  return picture instanceof HTMLImageElement
    ? { src: picture.currentSrc || picture.src, ...rest }
    : { src: drawnSource(picture), drawing: true, asked: picture.hasAttribute(COVERED_STILL), ...rest };
}

/** A drawing as a picture of its own, which no style sheet and no script of the document reaches any more. */
function drawnSource(drawing: SVGSVGElement): string {
  // A picture doesn't move: it shows what a live drawing covers.
  const isCovered = drawing.hasAttribute(COVERED_STILL);
  drawing.removeAttribute(COVERED_STILL);
  const copy = drawing.cloneNode(true);
  if (!(copy instanceof SVGSVGElement)) return '';
  const drawn = [drawing, ...drawing.querySelectorAll('*')];
  for (const [place, element] of [copy, ...copy.querySelectorAll('*')].entries()) {
    const of = drawn[place];
    if (!(element instanceof SVGElement) || !of) continue;
    const look = getComputedStyle(of);
    const names = element.matches('text, tspan') ? [...DRAWING_LOOK, ...DRAWING_WORDS_LOOK] : DRAWING_LOOK;
    element.removeAttribute('class');
    element.setAttribute('style', names.map((name) => `${name}:${look.getPropertyValue(name)}`).join(';'));
  }
  drawing.toggleAttribute(COVERED_STILL, isCovered);
  for (const gone of copy.querySelectorAll('script, style, foreignObject')) gone.remove();
  const { width, height } = drawing.getBoundingClientRect();
  copy.setAttribute('xmlns', 'http://www.w3.org/2000/svg');
  if (!copy.hasAttribute('viewBox')) copy.setAttribute('viewBox', `0 0 ${width} ${height}`);
  copy.setAttribute('width', String(Math.round(width)));
  copy.setAttribute('height', String(Math.round(height)));
  return DRAWING_SOURCE_PREFIX + encodeURIComponent(new XMLSerializer().serializeToString(copy));
}
