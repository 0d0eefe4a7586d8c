import type { ReplyEmote } from '../words/emotes.ts';
import type { Clip } from './clips.ts';

/** What the steerwright does, which is also the word that its picture is named by. */
export type SteerwrightState = 'idle' | 'listening' | 'working';

/** What the window hears of the steerwright. */
export interface MachineInputs {
  /** The captain dictates. */
  readonly listening: boolean;
  /** Its turn runs. */
  readonly busy: boolean;
  /** Its conversation is being shortened. */
  readonly folding?: boolean;
}

/** The steerwright's mind at one moment, from which it is drawn. */
export interface MachineSnapshot {
  readonly state: SteerwrightState;
  /** How long it has been in that state, in ms. */
  readonly stateMs: number;
  readonly clip: Clip;
  /** How long the clip has played, in ms. */
  readonly clipMs: number;
  /** How far the clip has taken over from the one before it, from 0 to 1. */
  readonly blend: number;
  readonly before?: { readonly clip: Clip; readonly clipMs: number };
  readonly folding: boolean;
  /** The answer that it gives with a motion. */
  readonly emote?: { readonly emote: ReplyEmote; readonly ms: number };
  /** The crewmate that it sends out or steers. */
  readonly sendoff?: { readonly dx: number; readonly dy: number; readonly ms: number };
}
