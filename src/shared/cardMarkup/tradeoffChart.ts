import { hookAttribute } from '../codeNames.ts';
import { escapeHtmlAttribute, escapeHtmlText } from '../common/htmlEscape.ts';
import { cardTradeoffTable } from '../i18n/messages.ts';
import { readAll, type Tradeoff, type TradeoffRow } from './tradeoff.ts';

/** The radius of the outer ring, where a heading is high. */
const RING = 90;
const LEVELS = [3, 2, 1] as const;
/** How far outside the rings a heading stands. */
const HEADING_GAP = 14;

/** What the person answers with: a table that holds any is not folded away. */
const CONTROL = /<(?:button|input|select|textarea)\b/i;

/** A body with the chart of each question that weighs its options, and the author's table folded under it. */
export function withTradeoffCharts(body: string): string {
  return readAll(body).reduceRight((drawn, tradeoff) => {
    const { start, end, headings } = tradeoff;
    const chart = headings.length === 2 ? scatterChart(tradeoff) : ringChart(tradeoff);
    const table = `<details ${hookAttribute('tradeoff-table')}${CONTROL.test(drawn.slice(start, end)) ? ' open' : ''}><summary>${escapeHtmlText(cardTradeoffTable())}</summary>${drawn.slice(start, end)}</details>`;
    return drawn.slice(0, start) + chart + table + drawn.slice(end);
  }, body);
}

/** The plane of two headings: the first one runs up, the second across. */
export function scatterChart({ headings, rows }: Pick<Tradeoff, 'headings' | 'rows'>): string {
  const cells = LEVELS.flatMap((y) =>
    LEVELS.toReversed().map((x) => {
      const marks = rows.filter(({ levels: [up, across] }) => up === y && across === x).map(markOf);
      const place = `${hookAttribute('tradeoff-x')}="${x}" ${hookAttribute('tradeoff-y')}="${y}"`;
      return `<div ${hookAttribute('tradeoff-cell')} ${place}>${marks.join('')}</div>`;
    }),
  );
  const [up = '', across = ''] = headings;
  return chart(
    'scatter',
    `${axisOf('up', up)}<div ${hookAttribute('tradeoff-plane')}>${cells.join('')}</div>${axisOf('across', across)}`,
  );
}

/** The rings of three headings or more: each way is a shape that grows outward with what it gives. */
function ringChart({ headings, rows }: Tradeoff): string {
  const at = (place: number, distance: number) => pointAt(place / headings.length, distance);
  const closed = (distances: readonly number[]) =>
    distances.map((distance, place) => at(place, distance).join(',')).join(' ');
  const rings = LEVELS.map(
    (level) => `<polygon points="${closed(headings.map(() => (RING * level) / 3))}"/>`,
  );
  const axes = headings.map((heading, place) => {
    const [x, y] = at(place, RING);
    const [wordsX, wordsY] = at(place, RING + HEADING_GAP);
    const anchor = Math.abs(wordsX) < 1 ? 'middle' : wordsX > 0 ? 'start' : 'end';
    return `<path d="M0 0 ${x} ${y}"/><text x="${wordsX}" y="${wordsY}" dominant-baseline="middle" text-anchor="${anchor}">${escapeHtmlText(heading)}</text>`;
  });
  const shapes = rows.map(
    (row) =>
      `<polygon ${hookAttribute('tradeoff-shape')} ${kindOf(row)} points="${closed(row.levels.map((level) => (RING * level) / 3))}"/>`,
  );
  const drawing = `<svg viewBox="-240 -118 480 ${headings.length === 3 ? 186 : 236}"><g>${rings.join('')}${axes.join('')}</g><g>${shapes.join('')}</g></svg>`;
  return chart('rings', `${drawing}<div>${rows.map(markOf).join('')}</div>`);
}

function chart(kind: 'scatter' | 'rings', drawing: string): string {
  return `<div ${hookAttribute('tradeoff-chart')}="${kind}" aria-hidden="true">${drawing}</div>`;
}

function axisOf(way: 'up' | 'across', heading: string): string {
  return `<div ${hookAttribute('tradeoff-axis')}="${way}">${escapeHtmlText(heading)}</div>`;
}

function markOf(row: TradeoffRow): string {
  return `<div ${hookAttribute('tradeoff-pick')}="${escapeHtmlAttribute(row.pick)}" ${kindOf(row)}>${escapeHtmlText(row.words)}</div>`;
}

function kindOf({ isCurrent, isRecommended }: TradeoffRow): string {
  return [
    ...(isCurrent ? [hookAttribute('tradeoff-current')] : []),
    ...(isRecommended ? [hookAttribute('tradeoff-recommended')] : []),
  ].join(' ');
}

/** A point so much of a turn from the top, as x and y from the centre. */
function pointAt(turn: number, distance: number): readonly [number, number] {
  const angle = 2 * Math.PI * turn;
  return [rounded(distance * Math.sin(angle)), rounded(-distance * Math.cos(angle))];
}

function rounded(value: number): number {
  return Math.round(value * 100) / 100 + 0;
}
