import { type DraftsApi, startCardDrafts } from '../state/drafts/cardDrafts.ts';
import type { ShellStore } from '../state/shellStore.ts';

/** Keeps half-written answers on cards the same in every window, as long as the page lives. */
export function followDrafts(store: ShellStore, api: DraftsApi): void {
  const drafts = startCardDrafts(store, api, { storage: localStorage, isTypingReply });
  // The focus has yet to arrive where it goes.
  const settleWords = () => void setTimeout(drafts.settleWords);
  addEventListener('focusout', settleWords);
  addEventListener('blur', settleWords);
  // What a page sends while it is hidden for good no longer arrives.
  addEventListener('beforeunload', () => void drafts.settle());
}

/** Whether the captain is in the field under the card: in another window, they are not. */
function isTypingReply(cardId: string): boolean {
  const focused = document.hasFocus() ? document.activeElement : null;
  return (
    (focused?.matches('[data-message-field=reply]') ?? false) &&
    focused?.closest<HTMLElement>('[data-entry-id]')?.dataset.entryId === cardId
  );
}
