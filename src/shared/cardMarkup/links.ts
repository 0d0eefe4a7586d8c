import { escapeHtmlAttribute } from '../common/htmlEscape.ts';
import { parseUrl } from '../common/parseUrl.ts';

export interface LinkPart {
  readonly type: 'text' | 'url';
  readonly value: string;
}

export const LOOPBACK_HOSTS: readonly string[] = ['localhost', '127.0.0.1', '[::1]'];
export const LOCALHOST_SUFFIX = '.localhost';

const ADDRESS = /\bhttps?:\/\/[^\s<>"'`]+/gi;
const SENTENCE_PUNCTUATION = '.,;:!?…。、，；：！？»”’';
const OPENING_OF: Readonly<Record<string, string>> = { ')': '(', ']': '[', '}': '{', '）': '（', '」': '「' };

/** An address found in running text without what belongs to the sentence around it. */
export function trimTrailingUrlPunctuation(match: string): { url: string; trailing: string } {
  // Counted once: a long run of closing brackets must not read the address again for each.
  const surplus = new Map<string, number>();
  for (const [closing, opening] of Object.entries(OPENING_OF)) {
    surplus.set(closing, countOf(match, closing) - countOf(match, opening));
  }
  let end = match.length;
  for (; end > 0; end -= 1) {
    const last = match.charAt(end - 1);
    if (SENTENCE_PUNCTUATION.includes(last)) continue;
    const unopened = surplus.get(last) ?? 0;
    if (unopened <= 0) break;
    surplus.set(last, unopened - 1);
  }
  return { url: match.slice(0, end), trailing: match.slice(end) };
}

/** Whether a card, or the app for it, may open an address: any https one, and plain http only on this computer. */
export function isSafeCardHref(href: string): boolean {
  const address = parseUrl(href);
  if (address === undefined) return false;
  if (address.protocol === 'https:') return true;
  // Nobody else can register a name under "localhost".
  return (
    address.protocol === 'http:' &&
    (LOOPBACK_HOSTS.includes(address.hostname) || address.hostname.endsWith(LOCALHOST_SUFFIX))
  );
}

/** The text in parts, in order: the addresses that a card may open, and everything else as it is written. */
export function splitCardBodyUrls(text: string): readonly LinkPart[] {
  const parts: LinkPart[] = [];
  let cut = 0;
  for (const match of text.matchAll(ADDRESS)) {
    const { url } = trimTrailingUrlPunctuation(match[0]);
    if (url === '' || !isSafeCardHref(url)) continue;
    if (match.index > cut) parts.push({ type: 'text', value: text.slice(cut, match.index) });
    parts.push({ type: 'url', value: url });
    cut = match.index + url.length;
  }
  if (cut < text.length) parts.push({ type: 'text', value: text.slice(cut) });
  return parts;
}

/** Plain text as a card's body: its paragraphs, its line breaks and its addresses as links. */
// Waits for its first caller.
export function plainTextBody(text: string): string {
  const html = splitCardBodyUrls(text.replace(/\r\n?/g, '\n'))
    .map(({ type, value }) => {
      const escaped = escapeHtmlAttribute(value);
      return type === 'url' ? `<a href="${escaped}">${escaped}</a>` : escaped;
    })
    .join('');
  return html
    .split(/\n{2,}/)
    .map((paragraph) => `<p>${paragraph.replaceAll('\n', '<br>')}</p>`)
    .join('');
}

function countOf(text: string, character: string): number {
  return text.split(character).length - 1;
}
