// Waits for the app on Windows: its credential dialog was run by nobody yet.

import { createHash } from 'node:crypto';

/** The name and domain under which Windows checks a password, from what its credential dialog answered. */
export function accountOf(user: string, domain: string): { readonly user: string; readonly domain: string } {
  if (domain !== '') return { user, domain };
  const at = user.indexOf('\\');
  if (at >= 0) return { user: user.slice(at + 1), domain: user.slice(0, at) };
  // A whole name says its domain itself; a bare one is this computer's own.
  return { user, domain: user.includes('@') ? '' : '.' };
}

const PINTERFACE = Buffer.from('11f47ad57b7342c0abae878b1e16adee', 'hex');

/** The id that Windows Runtime gives an interface with these type arguments. */
export function parameterizedInterfaceId(signature: string): string {
  const digest = createHash('sha1').update(PINTERFACE).update(signature).digest().subarray(0, 16);
  digest[6] = ((digest[6] ?? 0) & 0x0f) | 0x50;
  digest[8] = ((digest[8] ?? 0) & 0x3f) | 0x80;
  return digest.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');
}
