import { createStore, type StoreApi } from 'zustand/vanilla';
import type { SliceTools } from './slice.ts';

/** Everything that the window's shell knows, with the operations on it. Each slice adds one line here. */
export type ShellState = Record<never, never>;

/** What the slices ask of the page API. */
export type ShellApi = unknown;

export type ShellStore = StoreApi<ShellState>;

export interface ShellOptions {
  readonly now?: () => number;
}

export function createShellStore(api: ShellApi, { now = Date.now }: ShellOptions = {}): ShellStore {
  return createStore<ShellState>((set, get) => {
    const tools: SliceTools<ShellApi> = { set, get, api, now };
    void tools;
    return {};
  });
}
