import { readSpans, type Span } from './readSpans.ts';

/** A part of an answer that stands on lines of its own. */
export type Block =
  | { readonly kind: 'words'; readonly spans: readonly Span[] }
  | { readonly kind: 'code'; readonly text: string }
  | {
      readonly kind: 'list';
      /** The first number of a numbered list. */
      readonly start?: number;
      readonly items: readonly (readonly Block[])[];
    };

interface Mark {
  readonly indent: number;
  /** Where the item's own words begin. */
  readonly inner: number;
  readonly number: number | undefined;
}

/** Deeper lists stay as they are written. */
const LISTS_DEEP = 6;
const FENCE = /^( *)(`{3,}|~{3,})[^`]*$/;
const ITEM = /^( *)(?:[-*+]|(\d{1,9})[.)]) +(?=\S)/;
/** A list within an item stands at least so much further in. */
const STEP_IN = 2;
const RULE = /^ *([-*_])(?: *\1){2,} *$/;

/**
 * What a model wrote, read as the markdown that models write: fenced code, lists, and what `readSpans` finds in running
 * words. Everything else stays the text that it is.
 */
export function readAnswer(text: string): readonly Block[] {
  return readBlocks(withoutTabs(text.split(/\r\n?|\n/)), LISTS_DEEP);
}

/** The lines with spaces for the tabs that begin them. Those of code are the code's own. */
function withoutTabs(lines: readonly string[]): readonly string[] {
  let codeEnds = 0;
  return lines.map((line, at) => {
    if (at < codeEnds) return line;
    const fence = FENCE.exec(line.trimStart())?.[2];
    if (fence) codeEnds = endOfFence(lines, at + 1, fence);
    return line.replace(/^\s*(?:[-*+]\t)?/, (before) => before.replaceAll('\t', '    '));
  });
}

function readBlocks(lines: readonly string[], listsLeft: number): readonly Block[] {
  const blocks: Block[] = [];
  let words: string[] = [];
  const endWords = () => {
    if (words.length > 0) blocks.push({ kind: 'words', spans: readSpans(words.join('\n')) });
    words = [];
  };
  for (let at = 0; at < lines.length; ) {
    const line = lines[at] ?? '';
    const fence = FENCE.exec(line);
    const mark = listsLeft > 0 ? markOf(line) : undefined;
    if (fence) {
      endWords();
      const end = endOfFence(lines, at + 1, fence[2] ?? '');
      const code = lines.slice(at + 1, end).map((each) => movedOut(each, fence[1]?.length ?? 0));
      blocks.push({ kind: 'code', text: code.join('\n') });
      at = end + 1;
    } else if (mark && (words.length === 0 || (mark.number ?? 1) === 1)) {
      endWords();
      const { list, end } = readList(lines, at, mark, listsLeft - 1);
      blocks.push(list);
      at = end;
    } else {
      if (line.trim() === '') endWords();
      else words.push(line.trimEnd());
      at += 1;
    }
  }
  endWords();
  return blocks;
}

/** An answer may end, or have been cut, within its code. */
function endOfFence(lines: readonly string[], from: number, opening: string): number {
  const closing = new RegExp(`^\\s*${opening.charAt(0)}{${opening.length},}\\s*$`);
  let end = from;
  while (end < lines.length && !closing.test(lines[end] ?? '')) end += 1;
  return end;
}

function readList(
  lines: readonly string[],
  from: number,
  first: Mark,
  listsLeft: number,
): { readonly list: Block; readonly end: number } {
  const items: (readonly Block[])[] = [];
  let at = from;
  for (let mark: Mark | undefined = first; mark; ) {
    const { indent, inner }: Mark = mark;
    const own = [(lines[at] ?? '').slice(inner)];
    for (at += 1; at < lines.length; at += 1) {
      const line = lines[at] ?? '';
      const stands = indentOf(line);
      const isInner = stands >= inner || (stands >= indent + STEP_IN && markOf(line) !== undefined);
      if (line.trim() !== '' && !isInner) break;
      own.push(movedOut(line, inner));
    }
    items.push(readBlocks(own, listsLeft));
    const next = markOf(lines[at] ?? '');
    const isNext = next && (next.number === undefined) === (first.number === undefined);
    mark = isNext && next.indent >= first.indent ? next : undefined;
  }
  const list = { kind: 'list', items, ...(first.number !== undefined && { start: first.number }) } as const;
  return { list, end: at };
}

function markOf(line: string): Mark | undefined {
  const found = RULE.test(line) ? null : ITEM.exec(line);
  if (!found) return undefined;
  const [whole, indent = '', number] = found;
  return {
    indent: indent.length,
    inner: whole.length,
    number: number === undefined ? undefined : Number(number),
  };
}

/** The line without that much of the space that begins it. */
function movedOut(line: string, columns: number): string {
  return line.slice(Math.min(columns, indentOf(line)));
}

function indentOf(line: string): number {
  return line.length - line.trimStart().length;
}
