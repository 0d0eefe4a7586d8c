import { hookAttributes, hookValue } from '../codeNames.ts';
import { unescapeHtml } from '../common/htmlEscape.ts';

/** An element of a card body whose content a saved fact words, with the place of that content. */
export interface MarkedRun {
  readonly fact: string;
  readonly start: number;
  readonly end: number;
}

interface Tag {
  readonly name: string;
  readonly closing: boolean;
  readonly attributes: readonly { readonly name: string; readonly value: string }[];
  readonly start: number;
  readonly end: number;
}

const MARKUP = /<!--|<(\/?)([a-z][^\s/>]*)/gi;
const ATTRIBUTE = /[\s/]*([^\s/>][^\s/>=]*)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>"'][^\s>]*)))?/y;
const TAG_END = /[\s/]*>/y;
/** Elements whose content is text up to their own end tag, whatever it looks like. */
const TEXT_ONLY = ['iframe', 'noembed', 'noframes', 'script', 'style', 'textarea', 'title', 'xmp'];

/** The marked runs in order. A run without an end tag is none. */
export function markedRuns(body: string): readonly MarkedRun[] {
  if (!hookAttributes('said').some((attribute) => body.includes(attribute))) return [];
  const runs: MarkedRun[] = [];
  let open: { readonly tag: Tag; readonly fact: string; depth: number } | undefined;
  for (const tag of tagsOf(body)) {
    if (!open) {
      const fact = tag.closing ? undefined : hookValue(tag.attributes, 'said');
      if (fact !== undefined) open = { tag, fact: unescapeHtml(fact), depth: 1 };
    } else if (tag.name === open.tag.name) {
      open.depth += tag.closing ? -1 : 1;
      if (open.depth > 0) continue;
      runs.push({ fact: open.fact, start: open.tag.end, end: tag.start });
      open = undefined;
    }
  }
  return runs;
}

/**
 * The tags of a body as a browser finds them: none in comments, scripts or quoted values. A tag or comment that never
 * ends takes the rest of the body with it, as in a browser, which also keeps the time in line with the length.
 */
function* tagsOf(body: string): Generator<Tag> {
  const markup = new RegExp(MARKUP);
  for (let found = markup.exec(body); found; found = markup.exec(body)) {
    const [opening, slash, written] = found;
    if (written === undefined) {
      const end = body.indexOf('-->', found.index + '<!'.length);
      if (end < 0) return;
      markup.lastIndex = end + '-->'.length;
      continue;
    }
    const name = written.toLowerCase();
    const { attributes, end } = attributesFrom(body, found.index + opening.length);
    if (end === undefined) return;
    yield { name, closing: slash === '/', attributes, start: found.index, end };
    markup.lastIndex = end;
    if (slash === '' && TEXT_ONLY.includes(name)) {
      const close = new RegExp(`</${name}[\\s/>]`, 'gi');
      close.lastIndex = end;
      const closing = close.exec(body);
      if (!closing) return;
      markup.lastIndex = closing.index;
    }
  }
}

function attributesFrom(
  body: string,
  from: number,
): { attributes: Tag['attributes']; end: number | undefined } {
  const attributes: { name: string; value: string }[] = [];
  let position = from;
  for (;;) {
    const end = matchAt(TAG_END, body, position);
    if (end) return { attributes, end: position + end[0].length };
    const attribute = matchAt(ATTRIBUTE, body, position);
    if (!attribute) return { attributes, end: undefined };
    const [written, name = '', double, single, bare] = attribute;
    attributes.push({ name: name.toLowerCase(), value: double ?? single ?? bare ?? '' });
    position += written.length;
  }
}

function matchAt(pattern: RegExp, text: string, position: number): RegExpExecArray | null {
  pattern.lastIndex = position;
  return pattern.exec(text);
}
