/*
 * Lets a panel draft a message, open Settings and, if it has `changes`, change a setting. Each
 * action awaits `asked` first, so a refusal throws before anything has changed.
 */
import type { PanelActionValue } from '../../../../shared/panels/panelActions.ts';
import { settingsArrival } from '../../state/home/followHome.ts';
import { shellStore } from '../../state/shell.ts';
import type { PanelActions } from './panelActionsOf.ts';
import type { PanelPage } from './panelPage.ts';

/** What every panel can ask of the window itself, each on the captain's press. */
export function windowActions({ panel, isPressed }: PanelPage): PanelActions {
  const asked = async () => {
    if (!(await isPressed())) throw new Error("a panel does this only on the captain's press in it");
  };
  return {
    async 'message.draft'({ words }) {
      await asked();
      const { beginDraft, focusMainMessage } = shellStore.getState();
      beginDraft(words);
      // Comes after the draft is begun, so the keyboard goes to a message that already has the
      // words.
      focusMainMessage();
    },
    ...(panel.changes.length > 0 && {
      async 'settings.change'({ name, value }: PanelActionValue<'settings.change'>) {
        await asked();
        return ambrovex.plugins.changeSetting({ extensionId: panel.id, name, value });
      },
    }),
    async 'settings.open'({ section, item }) {
      await asked();
      // An arrival needs both section and item; a section alone opens with an empty one.
      const arrival = section === undefined || item === undefined ? {} : settingsArrival(section, item);
      if (!shellStore.getState().openSettings(section, arrival)) {
        throw new Error(`Settings has no section "${section}"`);
      }
    },
  };
}
