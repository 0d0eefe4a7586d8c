import type { ShellStore } from '../state/shellStore.ts';

/** The window has better things to do while it starts. */
const FIRST_LOOK_MS = 30_000;
const LOOK_AGAIN_MS = 60 * 60 * 1_000;

/** Command search offers an update only once the window knows of one. */
export function followUpdates(store: ShellStore): void {
  const look = () => void store.getState().loadUpdate();
  setTimeout(look, FIRST_LOOK_MS);
  setInterval(look, LOOK_AGAIN_MS);
}
