import {
  attributeOf,
  childrenOf,
  type HtmlNode,
  isElement,
  parseHtml,
  textOf,
} from '../../shared/common/html.ts';

/** Nothing in them is read on a page. */
const UNREAD: ReadonlySet<string> = new Set([
  'script',
  'style',
  'noscript',
  'template',
  'svg',
  'head',
  'iframe',
]);
/** Each of them begins a line of its own. */
const BLOCKS =
  /^(?:address|article|aside|blockquote|br|dd|details|div|dl|dt|fieldset|figcaption|figure|footer|form|h[1-6]|header|hr|li|main|nav|ol|p|pre|section|summary|table|title|tr|ul)$/;

/** What a page says, in lines, with the addresses of its links. */
export function pageText(html: string, address: string): string {
  let text = '';
  // By hand, since a page can be nested deeper than calls can.
  const open: (HtmlNode | string)[] = parseHtml(html).toReversed();
  for (let node = open.pop(); node !== undefined; node = open.pop()) {
    if (typeof node === 'string') {
      text += node;
      continue;
    }
    const words = textOf(node);
    if (words !== undefined) text += words.replace(/\s+/g, ' ');
    else if (isElement(node)) {
      if (UNREAD.has(node.tagName)) continue;
      const after = BLOCKS.test(node.tagName) ? '\n' : /^t[dh]$/.test(node.tagName) ? ' | ' : '';
      if (after === '\n') text += '\n';
      if (node.tagName === 'img') text += attributeOf(node, 'alt') ?? '';
      open.push(linkWords(node.tagName === 'a' ? attributeOf(node, 'href') : undefined, address) + after);
    }
    for (const child of childrenOf(node).toReversed()) open.push(child);
  }
  return text
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function linkWords(href: string | undefined, address: string): string {
  const link = href === undefined || href.startsWith('#') ? null : URL.parse(href, address);
  return link && /^https?:$/.test(link.protocol) ? ` (${link.href})` : '';
}
