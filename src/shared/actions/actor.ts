import type { Through } from '../records/through.ts';

/** The person: at this computer's window, at a paired view, at the phone or in a terminal. */
export interface CaptainActor {
  readonly kind: 'captain';
  /** The paired view or phone that asked. */
  readonly view?: string;
  /** The contract version that device said in its hello. */
  readonly viewVersion?: string;
  /** The named contract changes that device listed in its hello. */
  readonly viewChanges?: readonly string[];
  /** The panel that the click came from. */
  readonly panel?: string;
  /** Their own command asked, not a window. */
  readonly through?: Through;
}

export interface SteerwrightActor {
  readonly kind: 'steerwright';
  /** What the steerwright's turn serves. */
  readonly wake: 'captain' | 'captain-choice' | 'scheduled' | 'other';
  /** What the request rests on; a request that rests on nothing changes nothing. */
  readonly evidence?: ActionEvidence;
  /** The captain's message that the request quotes, once it is known that they typed just that. */
  readonly quotes?: string;
  /** The line of the action catalog that the request carries out. */
  readonly action?: string;
  /** For a window's own setting: the computer whose window it is. */
  readonly window?: { readonly deviceId: string; readonly name: string };
}

/** The captain's asking, or for the few lines that allow it the steerwright's own judgment. */
export type ActionEvidence = 'asked' | 'judgment';

/** Who may ask for a change that the action catalog lists. */
export type ActionActor = CaptainActor | SteerwrightActor;
