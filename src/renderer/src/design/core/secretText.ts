const LINE_BREAK = /[\r\n]/g;
/** Stands for a line break in the field, which can hold only one line. */
const STAND_IN = '\u2022';

/** What the field holds for a secret: as many characters, every one of which can stand on one line. */
export function shownSecret(secret: string): string {
  return secret.replace(LINE_BREAK, STAND_IN);
}

/**
 * The secret after the person changed the field's text, with the line breaks kept that they didn't touch. The caret
 * stands behind what was typed, or where something was taken out.
 */
export function editedSecret(secret: string, text: string, caret: number): string {
  const before = shownSecret(secret);
  const kept = text.length - caret;
  const end = Math.max(before.length - kept, 0);
  let start = 0;
  while (start < Math.min(end, caret) && before[start] === text[start]) start += 1;
  return secret.slice(0, start) + text.slice(start, caret) + secret.slice(end);
}
