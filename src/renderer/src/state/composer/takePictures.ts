import { TURN_IMAGES_MAX } from '../../../../shared/records/attachment.ts';

/**
 * The pictures of those offered that a message still has room for, in their order. `carried` is how many it carries
 * besides those it holds.
 */
export function takePictures<Picture>(
  held: readonly unknown[],
  offered: readonly Picture[],
  carried = 0,
): { readonly taken: readonly Picture[]; readonly refused: boolean } {
  const taken = offered.slice(0, Math.max(0, TURN_IMAGES_MAX - held.length - carried));
  return { taken, refused: taken.length < offered.length };
}
