import { CREW_PIECES } from './crewPieces.ts';
import type { StagePieces } from './pieces.ts';
import { STEERWRIGHT_PIECES } from './steerwrightPieces.ts';

/** All that the gallery plays. Who draws something on the stage lists its pieces in a file here, and adds it. */
export const EVERY_PIECE: StagePieces = { ...STEERWRIGHT_PIECES, ...CREW_PIECES };
