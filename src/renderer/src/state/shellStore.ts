/*
 * Builds the window's store by calling each slice with the same tools and merging the fields they
 * return into one flat state. Defaults fill in the clock and the emote player, and a subscription
 * hands each change of the card answers on to storage.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { mirrorCardAnswers } from './cards/cardAnswers.ts';
import type { JoinedApi, JoinedState } from './joinSlices.ts';
import type { SliceTools, WindowParts } from './slice.ts';
import { SLICES } from './slices.ts';

/** Everything that a window knows, with the operations on it. */
export interface ShellState extends JoinedState<typeof SLICES> {}

/** What the slices ask of the page API. */
export type ShellApi = JoinedApi<typeof SLICES>;

export type ShellStore = StoreApi<ShellState>;

export interface ShellOptions
  extends Pick<WindowParts, 'keySystem' | 'storage'>,
    Partial<Omit<WindowParts, 'keySystem' | 'storage'>> {
  readonly api: ShellApi;
}

export function createShellStore(options: ShellOptions): ShellStore {
  const parts: WindowParts & Pick<ShellOptions, 'api'> = {
    now: Date.now,
    playEmote: () => {},
    ...options,
  };
  const store = createStore<ShellState>((set, get) => startState({ ...parts, set, get }));
  store.subscribe((state, before) =>
    mirrorCardAnswers(options.storage, state.cardAnswers, before.cardAnswers),
  );
  return store;
}

function startState(tools: SliceTools<ShellApi>): ShellState;
function startState(tools: SliceTools<ShellApi>): object {
  // The slices run while the store is still being created, when get has no state to give yet, so
  // they may call it only from their operations.
  return Object.assign({}, ...Object.values(SLICES).map((slice) => slice(tools)));
}
