import { CustomApiError } from './customApiError.ts';

export const LONGEST_KEY = 8_192;

/** Printable ASCII that neither begins nor ends with a space. */
const HEADER_VALUE = /^[!-~](?:[ -~]*[!-~])?$/;

/** Whether a text can travel as a header's value exactly as it stands. */
export function isHeaderValue(text: string): boolean {
  return text.length <= LONGEST_KEY && HEADER_VALUE.test(text);
}

/** A key is sent as it was typed, whatever it looks like; one that no header can carry is refused. */
export function assertLiteralBearerKey(key: string): void {
  if (!isHeaderValue(key)) throw new CustomApiError('key-unsendable');
}
