import { KNOWLEDGE_PANEL } from '../../../../shared/panels/panelId.ts';
import { failureWords } from '../../common/failureWords.ts';
import type { PanelActions } from './panelActionsOf.ts';
import type { PanelPage } from './panelPage.ts';

/** What the crew keeps to is the captain's to say: only the app's own panel changes it, on their press. */
export function knowledgeActions({ panel: { id, frame }, isPressed }: PanelPage): PanelActions {
  if (id !== KNOWLEDGE_PANEL || frame.source !== 'app') return {};
  return {
    async 'knowledge.changeDirection'(change) {
      if (!(await isPressed())) throw new Error("a direction changes only on the captain's press");
      try {
        await ambrovex.knowledge.changeDirection(change);
        return { ok: true };
      } catch (error) {
        return { ok: false, text: failureWords(error) };
      }
    },
  };
}
