/** How near a message is to the most it may hold. */
export type ComposerBand = 'none' | 'near' | 'over';

const NEAR = 0.9;

export function composerBand(length: number, max: number): ComposerBand {
  if (length > max) return 'over';
  return length >= max * NEAR ? 'near' : 'none';
}
