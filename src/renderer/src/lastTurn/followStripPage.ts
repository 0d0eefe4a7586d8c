import { followRounds } from '../conversation/followRounds.ts';
import type { ShellStore } from '../state/shellStore.ts';

/** Keeps the strip's page of newest rounds as the home has it, until the returned function is called. */
export function followStripPage(store: ShellStore): () => void {
  const read = () => void store.getState().loadStripPage();
  read();
  return followRounds(store, read);
}
