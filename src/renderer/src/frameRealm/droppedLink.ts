const HREF_MAX_CHARS = 2_048;

/** Tells those who write documents why a press on a link opened nothing. */
export function noteDroppedLink(href: string, why: string): void {
  console.warn(`[ambrovex] link ${href.slice(0, HREF_MAX_CHARS)}: not opened, ${why}`);
}
