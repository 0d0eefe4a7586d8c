import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { cutText } from '../../../shared/common/cutText.ts';
import { currentLanguage } from '../../../shared/i18n/language.ts';

/** No line is as long as this. */
const LINE_MAX_CHARS = 600;

export interface WholeWords<Line extends HTMLElement> {
  /** The line that the words share with what stands beside them; they are its last element. */
  readonly line: RefObject<Line | null>;
  readonly shown: string;
  readonly isCut: boolean;
}

/** A text on a line of its own, cut after the last word that has room. */
export function useWholeWords<Line extends HTMLElement>(text: string): WholeWords<Line> {
  const line = useRef<Line>(null);
  const whole = cutText(text.trim(), LINE_MAX_CHARS).replace(/\s+/g, ' ');
  const [shown, setShown] = useState(whole);

  useLayoutEffect(() => {
    const element = line.current;
    if (!element) return;
    const fit = () => setShown(fittingWords(whole, element));
    fit();
    const sizes = new ResizeObserver(fit);
    sizes.observe(element);
    // Words are as wide as their typeface makes them, which may still be on its way.
    document.fonts.addEventListener('loadingdone', fit);
    return () => {
      sizes.disconnect();
      document.fonts.removeEventListener('loadingdone', fit);
    };
  }, [whole]);
  return { line, shown, isCut: shown !== whole || whole.length < text.trim().length };
}

let canvas: CanvasRenderingContext2D | null = null;

function fittingWords(whole: string, line: HTMLElement): string {
  const element = line.lastElementChild;
  if (!element) return whole;
  const style = getComputedStyle(element);
  const sides = [style.paddingLeft, style.paddingRight, style.borderLeftWidth, style.borderRightWidth];
  const width = roomFor(element, line) - sides.reduce((sum, side) => sum + Number.parseFloat(side), 0);
  canvas ??= document.createElement('canvas').getContext('2d');
  if (!canvas) return whole;
  canvas.font = `${style.fontStyle} ${style.fontWeight} ${style.fontSize} ${style.fontFamily}`;
  const fits = (words: string) => (canvas?.measureText(words).width ?? 0) <= width;
  if (fits(whole)) return whole;

  const ends = wordEnds(whole);
  let fitting = 0;
  let tooMany = ends.length;
  while (fitting < tooMany) {
    const middle = Math.ceil((fitting + tooMany) / 2);
    if (fits(cutAt(whole, ends[middle - 1] ?? 0))) fitting = middle;
    else tooMany = middle - 1;
  }
  // A first word that is too long by itself is cut where its room ends, by the style sheet.
  return fitting === 0 ? whole : cutAt(whole, ends[fitting - 1] ?? 0);
}

/** What the line's other elements leave. */
function roomFor(element: Element, line: HTMLElement): number {
  const gap = Number.parseFloat(getComputedStyle(line).columnGap) || 0;
  const others = [...line.children].filter((child) => child !== element);
  return others.reduce(
    (room, other) => room - gap - other.getBoundingClientRect().width / (line.currentCSSZoom ?? 1),
    line.clientWidth,
  );
}

function cutAt(whole: string, end: number): string {
  return `${whole.slice(0, end).trimEnd()}…`;
}

/** Where a line may be cut: after each word of the language it is written in. */
function wordEnds(whole: string): readonly number[] {
  const segments = new Intl.Segmenter(currentLanguage(), { granularity: 'word' }).segment(whole);
  return [...segments]
    .filter(({ isWordLike }) => isWordLike)
    .map(({ index, segment }) => index + segment.length);
}
