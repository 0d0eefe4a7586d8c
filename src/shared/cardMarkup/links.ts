import { parseUrl } from '../common/parseUrl.ts';

export const LOOPBACK_HOSTS: readonly string[] = ['localhost', '127.0.0.1', '[::1]'];
export const LOCALHOST_SUFFIX = '.localhost';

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

function countOf(text: string, character: string): number {
  return text.split(character).length - 1;
}
