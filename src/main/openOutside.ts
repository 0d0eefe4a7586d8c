import { isAllowedOpenExternalUrl } from '../core/windows/openExternal.ts';

/** Hands a page to whatever the system shows pages with; rejects when it could not. */
export type OpenPage = (address: string) => Promise<void>;

/**
 * Opens a page that a card, a window or a core asked for. An address that the app doesn't open is logged and passed
 * over, so that no link of a card ever shows an error for it: false.
 */
export async function openOutside(address: string, open: OpenPage): Promise<boolean> {
  if (!isAllowedOpenExternalUrl(address)) {
    console.error(`[ambrovex] link ${inOneLine(address)}: not opened, it is not an address the app opens`);
    return false;
  }
  try {
    await open(address);
    return true;
  } catch (error) {
    console.error(`[ambrovex] link ${inOneLine(address)}: not opened, the system could not open it:`, error);
    throw error;
  }
}

/** An address as a log can hold it: whoever wrote it could otherwise write lines of the log, or to the terminal. */
export function inOneLine(address: string): string {
  return address.replace(/[\p{C}\p{Zl}\p{Zp}]/gu, (sign) => `\\u{${sign.codePointAt(0)?.toString(16)}}`);
}
