import MarkdownIt, { type Token } from 'markdown-it';
import { isSafeCardHref } from '../cardMarkup/links.ts';

export type AnswerPart = string | AnswerElement;

/** A part with a meaning of its own, under HTML's name for it. */
export interface AnswerElement {
  readonly tag: string;
  readonly parts: readonly AnswerPart[];
  /** Where a link leads. */
  readonly href?: string;
  /** The first number of a numbered list. */
  readonly start?: number;
  /** To which side a table's cell is set. */
  readonly align?: 'left' | 'center' | 'right';
}

const ALIGN = /^text-align:(left|center|right)$/;

const markdown = new MarkdownIt({ html: false, linkify: true });
// Else the package links paths, files and mail too.
markdown.validateLink = isSafeCardHref;
markdown.linkify.set({ fuzzyLink: false, fuzzyEmail: false });
// Models draw a line right under their words, and a list that is still being written begins with a lone dash: neither makes
// a heading of what stands above.
markdown.disable('lheading');

/** What a model wrote, read as markdown. HTML stays the text that it is, and so does a link that the app doesn't open. */
export function readAnswer(text: string): readonly AnswerPart[] {
  const whole: AnswerPart[] = [];
  const open: { readonly tag: string; readonly parts: AnswerPart[] }[] = [{ tag: '', parts: whole }];
  const tokens = markdown
    .parse(text, {})
    .flatMap((token) => (token.type === 'inline' ? (token.children ?? []) : token));
  for (const token of tokens) {
    const around = open.at(-1)?.parts ?? whole;
    if (token.nesting < 0) open.pop();
    else if (token.nesting === 0)
      around.push(
        leafOf(
          token,
          open.some(({ tag }) => tag === 'a'),
        ),
      );
    else {
      const element = { tag: token.tag, parts: [], ...attributesOf(token) };
      around.push(element);
      open.push(element);
    }
  }
  return whole;
}

function leafOf(token: Token, isLinked: boolean): AnswerPart {
  switch (token.type) {
    case 'softbreak':
    case 'hardbreak':
      return '\n';
    case 'hr':
      return { tag: 'hr', parts: [] };
    case 'code_inline':
      return { tag: 'code', parts: [token.content] };
    case 'fence':
    case 'code_block':
      return { tag: 'pre', parts: [token.content.replace(/\n$/, '')] };
    // A picture isn't fetched: its words lead to it.
    case 'image': {
      const href = String(token.attrGet('src'));
      return isLinked ? token.content : { tag: 'a', href, parts: [token.content || href] };
    }
    default:
      return token.content;
  }
}

function attributesOf(token: Token): Pick<AnswerElement, 'href' | 'start' | 'align'> {
  switch (token.tag) {
    case 'a':
      return { href: String(token.attrGet('href')) };
    case 'ol':
      return { start: Number(token.attrGet('start') ?? 1) };
    case 'th':
    case 'td': {
      const align = ALIGN.exec(String(token.attrGet('style')))?.[1];
      return align === 'left' || align === 'center' || align === 'right' ? { align } : {};
    }
    default:
      return {};
  }
}
