import type { StartsGround } from '../../src/core/crew/starting/createStarts.ts';
import { resolveWorkComputer } from '../../src/shared/records/workComputers.ts';

/** A home whose work runs on no other computer. */
export const ONLY_HERE: StartsGround['workPlaces'] = {
  chosen: (words) => resolveWorkComputer(words, []),
  computerOf: () => null,
  reaches: () => true,
  whyNot: () => undefined,
};
