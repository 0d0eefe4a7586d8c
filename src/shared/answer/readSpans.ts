/*
 * Splits running words into text, code, links and emphasis in one pass from left to right.
 * readSpans finds the next mark and specialAt decides what it is: a finished span is added to the
 * SpanWriter as it stands, while a run of asterisks or underscores is handed over for the writer
 * to pair. Both have to arrive in the order of the text, and end() comes last, since it writes out
 * the marks still waiting. A mark that specialAt turns down stays in the text around it.
 */
import { isSafeCardHref, trimTrailingUrlPunctuation } from '../cardMarkup/links.ts';
import { type Run, SpanWriter } from './spanWriter.ts';

/** A part of running words. */
export type Span =
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'code'; readonly text: string }
  | { readonly kind: 'emphasis' | 'strong'; readonly spans: readonly Span[] }
  | { readonly kind: 'link'; readonly href: string; readonly text: string };

/**
 * The escape comes first, so the character behind a backslash is used up before it can act as a
 * mark.
 */
const SPECIAL = /\\[\\`*_[\]]|`+|!?\[|<?https?:\/\/|\*+|_+/gi;
const NAMED = /\[([^[\]\n]{1,1000})\]\(<?(https?:\/\/(?:[^\s<>()]|\([^\s<>()]*\))+)>?(?: +"[^"\n]*")?\)/iy;
const ADDRESS = /https?:\/\/[^\s<>"'`]{1,2000}/iy;
/**
 * The empty string counts as space: charAt gives it beyond either end of the text.
 */
const SPACE = /^$|\s/;
const PUNCTUATION = /[\p{P}\p{S}]/u;

/** Code, emphasis and links that the app opens, in running words. A mark without its partner is a character like any other. */
export function readSpans(text: string): readonly Span[] {
  const written = new SpanWriter();
  const ticks = backtickRuns(text);
  let read = 0;
  // The pattern is shared and remembers its place between calls.
  SPECIAL.lastIndex = 0;
  for (let found = SPECIAL.exec(text); found; found = SPECIAL.exec(text)) {
    const [mark] = found;
    const { index } = found;
    const special = specialAt(text, index, mark, ticks);
    // read stays where it was, so the mark goes out with the next piece of text. The search goes
    // on right behind the mark.
    if (!special) continue;
    if (index > read) written.add({ kind: 'text', text: text.slice(read, index) });
    if ('opens' in special) written.mark(special);
    else written.add(special.span);
    read = 'opens' in special ? index + mark.length : special.end;
    // Skips the whole span, so marks inside code or an address aren't read as emphasis.
    SPECIAL.lastIndex = read;
  }
  if (read < text.length) written.add({ kind: 'text', text: text.slice(read) });
  return written.end();
}

function specialAt(
  text: string,
  index: number,
  mark: string,
  ticks: ReadonlyMap<number, number>,
): Run | { readonly span: Span; readonly end: number } | undefined {
  const end = index + mark.length;
  switch (mark.charAt(0)) {
    case '\\':
      return { span: { kind: 'text', text: mark.slice(1) }, end };
    case '`': {
      const closing = ticks.get(index);
      // The whole run becomes text, so a part of it can't pair with a shorter run.
      if (closing === undefined) return { span: { kind: 'text', text: mark }, end };
      return { span: { kind: 'code', text: codeOf(text.slice(end, closing)) }, end: closing + mark.length };
    }
    case '[': {
      NAMED.lastIndex = index;
      const [whole = '', words = '', href = ''] = NAMED.exec(text) ?? [];
      return isSafeCardHref(href)
        ? { span: { kind: 'link', href, text: words.replace(/[*_`]/g, '') }, end: index + whole.length }
        : undefined;
    }
    // Pictures aren't fetched.
    case '!':
      // Using up the bracket too keeps this from being read as a named link. An address further on
      // can still become one.
      return { span: { kind: 'text', text: mark }, end };
    case '*':
    case '_':
      return runAt(text, index, mark);
    default: {
      ADDRESS.lastIndex = text.startsWith('<', index) ? index + 1 : index;
      const at = ADDRESS.lastIndex;
      const { url } = trimTrailingUrlPunctuation(ADDRESS.exec(text)?.[0].replace(/[*_]+$/, '') ?? '');
      if (!isSafeCardHref(url)) return undefined;
      const isBracketed = at > index && text.startsWith('>', at + url.length);
      // Without its closing bracket the address stays text.
      if (at > index && !isBracketed) return undefined;
      return { span: { kind: 'link', href: url, text: url }, end: at + url.length + (isBracketed ? 1 : 0) };
    }
  }
}

/** Where the code that begins at each run of backticks ends: at the next run of the same length. */
function backtickRuns(text: string): ReadonlyMap<number, number> {
  // One pass finds the partners, so no run needs a search of its own. In `a``b` the run at 0 ends
  // at 5, and the double one has no partner.
  const ends = new Map<number, number>();
  const last = new Map<number, number>();
  for (const { 0: run, index } of text.matchAll(/`+/g)) {
    const before = last.get(run.length);
    if (before !== undefined) ends.set(before, index);
    last.set(run.length, index);
  }
  return ends;
}

/** A space on both sides only keeps the code's own backticks apart. */
function codeOf(text: string): string {
  const words = text.replaceAll('\n', ' ');
  // Code made of spaces alone keeps them.
  return /^ .*\S.* $/.test(words) ? words.slice(1, -1) : words;
}

/** Marks beside a word's letters belong to it: `snake_case` and `2 * 3` emphasise nothing. */
function runAt(text: string, index: number, mark: string): Run {
  const before = text.charAt(index - 1);
  const after = text.charAt(index + mark.length);
  const [spaceBefore, spaceAfter] = [SPACE.test(before), SPACE.test(after)];
  const [pointBefore, pointAfter] = [PUNCTUATION.test(before), PUNCTUATION.test(after)];
  // A run can open when words follow it, and close when words stand before it. Between two letters
  // both hold: asterisks may then do either, underscores neither.
  const leans = !spaceAfter && (!pointAfter || spaceBefore || pointBefore);
  const follows = !spaceBefore && (!pointBefore || spaceAfter || pointAfter);
  const isWide = mark.startsWith('*');
  return {
    mark: mark.charAt(0),
    opens: leans && (isWide || !follows || pointBefore),
    closes: follows && (isWide || !leans || pointAfter),
    length: mark.length,
  };
}
