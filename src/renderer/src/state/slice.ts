import type { KeySystem } from '../../../shared/keyboard/chords.ts';
import type { ZwEventOf } from '../../../shared/records/event.ts';
import type { WindowStorage } from '../common/windowStorage.ts';
import type { ShellState } from './shellStore.ts';

/** What the window gives its store, beside the page API. */
export interface WindowParts {
  readonly keySystem: KeySystem;
  readonly storage: WindowStorage;
  readonly now: () => number;
  /** Hands the steerwright's character a motion. */
  readonly playEmote: (emote: ZwEventOf<'steerwright_emote'>) => void;
}

/** What a slice of the window's state is made with. */
export interface SliceTools<Api = object> extends WindowParts {
  /** Merges a change into the state. An operation that changes nothing answers the very state it was given. */
  readonly set: (change: Partial<ShellState> | ((state: ShellState) => Partial<ShellState>)) => void;
  readonly get: () => ShellState;
  /** The page API, as far as the slice asks it. */
  readonly api: Api;
}

/**
 * One part of the window's state: the fields that only it writes, and the operations that write them. To add one, write
 * it in this room and name it in `slices.ts`.
 */
export type Slice<Own, Api = object> = (tools: SliceTools<Api>) => Own;
