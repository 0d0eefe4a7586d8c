import { settingsSecretsMoveDraft } from '../../../shared/i18n/messages.ts';
import { mainMessageRefusal } from '../state/composer/mainMessageRefusal.ts';
import { shellStore } from '../state/shell.ts';

/** Begins a message that asks for secrets of another tool, which the captain then names. False while nobody can write it. */
export function startSecretsMove(): boolean {
  const state = shellStore.getState();
  if (mainMessageRefusal(state) !== undefined) return false;
  state.beginDraft(settingsSecretsMoveDraft());
  state.focusMainMessage();
  return true;
}
