// Waits for the pairing of phones.

import { encode } from 'uqr';
import { utf8Bytes } from './common/utf8.ts';

/** The light margin, in modules, that a drawing adds on every side. */
export const PHONE_CODE_QUIET = 4;

/**
 * The QR code of a link that pairs a phone, as rows of modules, true where one is dark. The link works once and
 * opens the home, so its code is made here and never fetched or saved.
 */
export function phoneCodeModules(link: string): readonly (readonly boolean[])[] {
  return encode(utf8Bytes(link), { ecc: 'M', boostEcc: false, border: 0 }).data;
}
