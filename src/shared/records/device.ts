// Waits for the list of computers.

import { z } from 'zod';

export const DEVICE_NAME_MAX_CHARS = 64;

/** What breaks a line, turns the text around it or cannot be seen, but for the joiners inside words and emoji. */
const UNSHOWABLE = /[\p{Cc}\p{Zl}\p{Zp}]|(?![\u200c\u200d])\p{Cf}/u;

/** A device's own words for itself, as every list shows them. */
export const deviceNameSchema = z
  .string()
  .trim()
  .min(1)
  .max(DEVICE_NAME_MAX_CHARS)
  .refine((name) => !UNSHOWABLE.test(name));
