import { hasHook, hookAttribute, hookAttributes } from '../codeNames.ts';
import {
  attributeOf,
  childrenOf,
  contentOf,
  elementsIn,
  type HtmlElement,
  type HtmlNode,
  isElement,
  parseHtml,
} from '../common/html.ts';

/** How much a way gives of a heading: low, medium or high. */
export type TradeoffLevel = 1 | 2 | 3;

/** One way that a question weighs against the others. */
export interface TradeoffRow {
  readonly words: string;
  /** The value of the option that picks it. */
  readonly pick: string;
  /** One for each heading, in their order. */
  readonly levels: readonly TradeoffLevel[];
  /** What the code does now. */
  readonly isCurrent: boolean;
  readonly isRecommended: boolean;
}

export interface Tradeoff {
  readonly headings: readonly string[];
  readonly rows: readonly TradeoffRow[];
  /** Where the author's table begins and ends in the body. */
  readonly start: number;
  readonly end: number;
}

const LEVELS: Readonly<Record<string, TradeoffLevel>> = { '': 1, low: 1, medium: 2, high: 3 };
const SECTIONS: ReadonlySet<string> = new Set(['thead', 'tbody', 'tfoot']);

/**
 * The tables of a body that weigh the options of a question, in their order. A table that can't be read whole is left
 * out: a chart of half of it would tell something else.
 */
export function readAll(body: string): readonly Tradeoff[] {
  if (!hookAttributes('tradeoff').some((name) => body.includes(name))) return [];
  const nodes = parseHtml(body);
  const questions = questionsIn(nodes);
  return elementsIn(nodes)
    .filter(({ tagName, attrs }) => tagName === 'table' && hasHook(attrs, 'tradeoff'))
    .flatMap((table) => tradeoffOf(table, questions) ?? []);
}

/** What is wrong with a question that weighs several ways against one another, in words for its author. */
export function tradeoffProblem(nodes: readonly HtmlNode[]): string | undefined {
  const marksLabel = elementsIn(nodes).some(
    ({ tagName, attrs }) => tagName === 'label' && hasHook(attrs, 'current'),
  );
  if (!marksLabel) return undefined;
  return `put ${hookAttribute('current')} on the <input> of what the code does now, never on its label`;
}

interface Option {
  readonly input: HtmlElement;
  readonly words: string;
}

/** The options of each question that takes one of several. */
type Questions = readonly (readonly Option[])[];

function questionsIn(nodes: readonly HtmlNode[]): Questions {
  const byName = new Map<string, Option[]>();
  for (const label of elementsIn(nodes).filter(({ tagName }) => tagName === 'label')) {
    const input = elementsIn(childrenOf(label)).find(
      (element) => element.tagName === 'input' && attributeOf(element, 'type')?.toLowerCase() === 'radio',
    );
    if (!input) continue;
    const name = attributeOf(input, 'name') ?? '';
    byName.set(name, [...(byName.get(name) ?? []), { input, words: wordsOf(label) }]);
  }
  return [...byName.values()];
}

function tradeoffOf(table: HtmlElement, questions: Questions): Tradeoff | undefined {
  const place = table.sourceCodeLocation;
  const [head, ...written] = tableRows(table).map(cellsOf);
  const headings = head?.slice(1) ?? [];
  if (!place || headings.length < 2) return undefined;
  const { startOffset: start, endOffset: end } = place;
  // A table stands over the options that it weighs, or else under them.
  const isUnder = (options: readonly Option[]) => (startOf(options.at(-1)) ?? 0) > start;
  const nearest = [
    ...questions.filter(isUnder),
    ...questions.filter((options) => !isUnder(options)).toReversed(),
  ];
  for (const options of nearest) {
    const rows = rowsOf(written, headings.length, options);
    if (rows) return { headings, rows, start, end };
  }
  return undefined;
}

function startOf(option: Option | undefined): number | undefined {
  return option?.input.sourceCodeLocation?.startOffset;
}

/** The rows of the options; nothing when one names no option or holds something else than levels. */
function rowsOf(
  written: readonly (readonly string[])[],
  headings: number,
  options: readonly Option[],
): readonly TradeoffRow[] | undefined {
  const rows = written.map(([name = '', ...cells]) => {
    const option = optionNamed(name, options);
    const levels = Array.from({ length: headings }, (_, place) => levelOf(cells[place] ?? ''));
    if (!option || !levels.every((level) => level !== undefined)) return undefined;
    const { input } = option;
    return {
      words: name,
      pick: attributeOf(input, 'value') ?? 'on',
      levels,
      isCurrent: hasHook(input.attrs, 'current'),
      isRecommended: attributeOf(input, 'checked') !== undefined,
    };
  });
  return rows.length > 0 && rows.every((row) => row !== undefined) ? rows : undefined;
}

/** A row names its option by the option's own words, their beginning or its value. */
function optionNamed(name: string, options: readonly Option[]): Option | undefined {
  const folded = name.toLowerCase();
  if (folded === '') return undefined;
  const whole = options.find(
    ({ input, words }) =>
      words.toLowerCase() === folded || attributeOf(input, 'value')?.toLowerCase() === folded,
  );
  return whole ?? options.find(({ words }) => words.toLowerCase().startsWith(folded));
}

function levelOf(words: string): TradeoffLevel | undefined {
  const level = words.toLowerCase();
  return Object.hasOwn(LEVELS, level) ? LEVELS[level] : undefined;
}

/** The rows of the table itself, not of one inside it. */
function tableRows(table: HtmlElement): readonly HtmlElement[] {
  return childrenOf(table)
    .filter(isElement)
    .flatMap((child) => (SECTIONS.has(child.tagName) ? childrenOf(child).filter(isElement) : [child]))
    .filter(({ tagName }) => tagName === 'tr');
}

function cellsOf(row: HtmlElement): readonly string[] {
  return childrenOf(row)
    .filter(isElement)
    .filter(({ tagName }) => tagName === 'td' || tagName === 'th')
    .map(wordsOf);
}

function wordsOf(element: HtmlElement): string {
  return contentOf(element).replace(/\s+/g, ' ').trim();
}
