/** A name as one line, so that it can't pass for more than a name where it is written among other words. */
export function oneLine(name: string): string {
  return name.replace(/[\s\p{Cc}]+/gu, ' ').trim();
}
