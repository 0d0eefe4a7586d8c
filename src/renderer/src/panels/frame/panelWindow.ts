import { shellStore } from '../../state/shell.ts';
import type { PanelActions } from './panelActionsOf.ts';
import type { PanelPage } from './panelPage.ts';

/** What every panel can ask of the window itself, each on the captain's press. */
export function windowActions({ isPressed }: PanelPage): PanelActions {
  const asked = async () => {
    if (!(await isPressed())) throw new Error("a panel does this only on the captain's press in it");
  };
  return {
    async 'message.draft'({ words }) {
      await asked();
      const { beginDraft, focusMainMessage } = shellStore.getState();
      beginDraft(words);
      focusMainMessage();
    },
    async 'settings.open'({ section }) {
      await asked();
      if (!shellStore.getState().openSettings(section)) {
        throw new Error(`Settings has no section "${section}"`);
      }
    },
  };
}
