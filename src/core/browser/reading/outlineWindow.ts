import { browserCommand } from '../../../shared/browser/browserCommand.ts';
import { CUT_SHORT, type OutlineLine } from './outline.ts';

/** What one answer shows of an outline at most; less where words were looked for. */
export const WINDOW_LINES = 150;
export const WINDOW_CHARS = 10_000;
const FIND_CHARS = 4000;
/** A passage of this length is shown once in a window. */
const FOLD_MIN = 80;
/** So many passages are named that can be read in full. */
const PASSAGES_NAMED = 5;

export type WindowAsk =
  | { readonly kind: 'top' | 'screen' }
  /** Lines count from 1. */
  | { readonly kind: 'from'; readonly line: number }
  | { readonly kind: 'find'; readonly words: string };

export interface OutlineWindow {
  /** Its header comes first. */
  readonly lines: readonly string[];
  /** How to read on. */
  readonly next: readonly string[];
}

/** The part of an outline that one answer shows. */
export function windowOf(lines: readonly OutlineLine[], ask: WindowAsk): OutlineWindow {
  const count = lines.length;
  if (ask.kind === 'from' && (ask.line > count || ask.line < 1)) {
    return { lines: [`outline: line ${ask.line} is past the page's end; it has ${count} lines.`], next: [] };
  }
  if (count === 0) return { lines: ['outline: the page has no words.'], next: [] };
  if (ask.kind === 'screen') return screenWindow(lines);
  const first = ask.kind === 'find' ? regionStart(lines, linesHolding(lines, ask.words)[0] ?? 0) : 0;
  const window = new Shown(lines, ask.kind === 'find' ? FIND_CHARS : WINDOW_CHARS);
  const start = ask.kind === 'from' ? ask.line - 1 : first;
  let end = start;
  while (end < count && window.add(end)) end += 1;
  const next = end < count ? [readsOn(end + 1)] : [];
  return {
    lines: [`outline: lines ${start + 1}-${end} of ${count}`, ...window.texts],
    next: [...next, ...window.passages],
  };
}

/** Only what the window shows of the page, such as after a scroll. */
function screenWindow(lines: readonly OutlineLine[]): OutlineWindow {
  const isThere = (line: OutlineLine | undefined) => line?.onScreen !== false;
  const [first, last] = [lines.findIndex(isThere), lines.findLastIndex(isThere)];
  if (first < 0) return windowOf(lines, { kind: 'top' });
  const window = new Shown(lines, WINDOW_CHARS);
  let end = first;
  while (end <= last) {
    const begin = end;
    while (!isThere(lines[end])) end += 1;
    if (end > begin) window.skip(begin + 1, end);
    if (!window.add(end)) break;
    end += 1;
  }
  return {
    lines: [`outline: lines ${first + 1}-${end} of ${lines.length}, those on screen`, ...window.texts],
    next: [...(end <= last ? [readsOn(end + 1)] : []), ...window.passages],
  };
}

/** The places of the lines whose words hold these, counted from 0. */
export function linesHolding(lines: readonly Pick<OutlineLine, 'words'>[], words: string): readonly number[] {
  const looked = words.toLowerCase();
  return lines.flatMap((line, place) => (line.words.toLowerCase().includes(looked) ? [place] : []));
}

/** `found` are places of lines, counted from 0. */
export function wordsFound(words: string, found: readonly number[]): string {
  const NAMED = 10;
  const [first, ...others] = found.map((place) => place + 1);
  if (first === undefined) return `No line holds "${words}".`;
  if (others.length === 0) return `Found "${words}" on line ${first}.`;
  const more = others.length > NAMED ? ` and ${others.length - NAMED} more` : '';
  return `Found "${words}" on lines ${[first, ...others.slice(0, NAMED)].join(', ')}${more}.`;
}

const REGIONS = new Set([
  ...[
    'region',
    'main',
    'navigation',
    'form',
    'search',
    'dialog',
    'alertdialog',
    'alert',
    'article',
    'complementary',
  ],
  ...['list', 'table', 'grid', 'row', 'group', 'tabpanel', 'menu', 'tree', 'banner', 'contentinfo', 'figure'],
]);

/** The line that begins the region around a line, unless the line would no longer fit behind it. */
function regionStart(lines: readonly OutlineLine[], place: number): number {
  let [start, depth, length] = [place, lines[place]?.depth ?? 0, 0];
  for (let above = place - 1; above >= 0 && depth > 0; above -= 1) {
    const line = lines[above];
    length += line?.text.length ?? 0;
    if (!line || length > FIND_CHARS / 2) break;
    if (line.depth >= depth) continue;
    depth = line.depth;
    start = above;
    if (REGIONS.has(line.role)) break;
  }
  return start;
}

function readsOn(line: number): string {
  return `${browserCommand(`snapshot --from ${line}`)} reads on from line ${line}`;
}

/** The lines of one window, as they are shown. */
class Shown {
  readonly texts: string[] = [];
  readonly passages: string[] = [];
  readonly #lines: readonly OutlineLine[];
  readonly #most: number;
  readonly #said = new Map<string, number>();
  #length = 0;

  constructor(lines: readonly OutlineLine[], most: number) {
    this.#lines = lines;
    this.#most = most;
  }

  /** False once the window is full. Its first line always fits. */
  add(place: number): boolean {
    const line = this.#lines[place];
    if (!line || this.texts.length >= WINDOW_LINES) return false;
    const shown = this.#folded(line) ?? line.text;
    const text = '  '.repeat(line.depth) + shown;
    if (this.texts.length > 0 && this.#length + text.length > this.#most) return false;
    this.#length += text.length + 1;
    this.texts.push(text);
    if (line.passage !== undefined && !this.#said.has(line.passage)) this.#said.set(line.passage, place);
    const isCut = line.ref !== undefined && shown.includes(`(${CUT_SHORT})`);
    if (isCut && this.passages.length < PASSAGES_NAMED) {
      this.passages.push(
        `${browserCommand(`snapshot @${line.ref}`)} reads line ${place + 1}'s passage in full`,
      );
    }
    return true;
  }

  skip(first: number, last: number): void {
    this.texts.push(
      first === last ? `… line ${first} is not on screen` : `… lines ${first}-${last} are not on screen`,
    );
  }

  /** A long passage that the window showed already. */
  #folded({ role, passage = '' }: OutlineLine): string | undefined {
    const first = passage.length >= FOLD_MIN ? this.#said.get(passage) : undefined;
    return first === undefined
      ? undefined
      : `${role} (same as line ${first + 1}, ${passage.length} characters)`;
  }
}
