import type { ShellState } from './shellStore.ts';

/** What a slice of the shell's state is made with. */
export interface SliceTools<Api = unknown> {
  /** Merges a change into the state. An operation that changes nothing answers the very state it was given. */
  readonly set: (change: Partial<ShellState> | ((state: ShellState) => Partial<ShellState>)) => void;
  readonly get: () => ShellState;
  /** The page API, as far as the slice asks it. */
  readonly api: Api;
  readonly now: () => number;
}

/**
 * One part of the shell's state: the fields that only it writes, and the operations that write them. To add one, write
 * it in this room and join it in `shellStore.ts`.
 */
export type Slice<Own, Api = unknown> = (tools: SliceTools<Api>) => Own;
