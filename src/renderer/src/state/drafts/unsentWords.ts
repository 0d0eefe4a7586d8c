import type { WindowStorage } from '../../common/windowStorage.ts';
import { PAGE_QUEUE } from '../browserSlice.ts';
import type { ShellState } from '../shellStore.ts';
import { DraftBases } from './draftBase.ts';
import { isAsMarked, marksOf } from './draftParts.ts';

/** Whether a restart would lose words or notes that were written in this window and that the home doesn't have. */
export function holdsUnsentWords(
  { cards, replyDrafts, replyNotes }: ShellState,
  storage: WindowStorage,
): boolean {
  // No home keeps notes on the pages of task browsers.
  if (Object.keys(replyNotes).some((key) => key.startsWith(PAGE_QUEUE))) return true;
  const bases = new DraftBases(storage);
  return cards.some(({ id }) => {
    const agreed = bases.read(id)?.parts ?? {};
    const held = marksOf({ answers: [], words: replyDrafts[id] ?? '', notes: replyNotes[id] ?? [] });
    return [...held].some(([part, own]) => !isAsMarked(own, agreed[part]));
  });
}
