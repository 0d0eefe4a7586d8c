import { feedbackDraft } from '../../../shared/i18n/messages.ts';
import { mainMessageRefusal } from '../state/composer/mainMessageRefusal.ts';
import { shellStore } from '../state/shell.ts';

/** Begins a message about the app itself, where the captain goes on. */
export function startFeedback(): void {
  const state = shellStore.getState();
  if (mainMessageRefusal(state) !== undefined) return;
  state.beginDraft(feedbackDraft());
  state.focusMainMessage();
}
