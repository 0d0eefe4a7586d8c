import { z } from 'zod';
import { type DeviceKind, deviceKindSchema } from '../records/device.ts';
import { splitDialAddress } from './dialAddress.ts';

export const PAIRING_LINK_PREFIX = 'ambrovex-link:';
/** How many further addresses a link names, so that it still fits into a code that a phone reads. */
export const PAIRING_LINK_ALSO_MAX = 4;
/** A link is good for so long, and for one device. */
export const PAIRING_LINK_MS = 10 * 60_000;
/** The port at which a home listens, unless another program has it. */
export const CONNECTION_PORT = 47_118;

export interface PairingLink {
  readonly kind: DeviceKind;
  /** The first address to try. */
  readonly at: string;
  readonly also?: readonly string[];
  /** The pin of the home's key. */
  readonly key: string;
  readonly code: string;
  /** The home reaches the device, and the device dials nothing. */
  readonly via?: 'ssh';
}

const word = z.string().regex(/^[\w-]{43}$/);
const address = z.string().refine((text) => splitDialAddress(text) !== undefined);
const linkSchema = z.tuple([deviceKindSchema, word, word, z.enum(['', 'ssh'])], address);

/** The link as one line, to paste or to pass as one argument. */
export function buildPairingLink({ kind, at, also = [], key, code, via }: PairingLink): string {
  const parts = [kind, key, code, via ?? '', at, ...also.slice(0, PAIRING_LINK_ALSO_MAX)];
  // No address holds a comma, and what a shell could take for its own is encoded.
  return PAIRING_LINK_PREFIX + parts.map(encodeURIComponent).join(',');
}

/** What the text links to; nothing for any other text. */
export function parsePairingLink(text: string): PairingLink | undefined {
  const words = text.trim();
  if (!words.startsWith(PAIRING_LINK_PREFIX)) return;
  const { data } = linkSchema.safeParse(decoded(words.slice(PAIRING_LINK_PREFIX.length).split(',')));
  if (!data) return;
  const [kind, key, code, via, at, ...also] = data;
  if (at === undefined || also.length > PAIRING_LINK_ALSO_MAX) return;
  return { kind, at, key, code, ...(also.length > 0 && { also }), ...(via === 'ssh' && { via }) };
}

function decoded(parts: readonly string[]): readonly string[] {
  try {
    return parts.map(decodeURIComponent);
  } catch {
    return [];
  }
}
