import { knowledgePanelBrowser } from '../../../shared/i18n/messages.ts';
import { KNOWLEDGE_PANEL } from '../../../shared/panels/panelId.ts';
import { shellStore } from '../state/shell.ts';

/** Where the browser of knowledge opens. */
export interface KnowledgeAsk {
  readonly tab?: 'graph' | 'concepts' | 'findings' | 'directions';
  /** A concept or a finding that its inspector shows, as it is now or as it was at a revision. */
  readonly entry?: string;
  readonly revision?: number;
}

let isOffered = false;

/** The panels say whether there is anything to browse. */
export function offerKnowledge(isThere: boolean): void {
  isOffered = isThere;
}

/**
 * Brings the browser forward on the captain's own collection, above what they look at, and answers whether it is there. Call
 * it on their press only.
 */
export function openKnowledge(ask: KnowledgeAsk): boolean {
  if (!isOffered) return false;
  const { emitPanelCard, setView } = shellStore.getState();
  setView('home');
  const title = knowledgePanelBrowser();
  const card = { id: 'browser', view: 'browser', title, width: 'wide', data: { ...ask } } as const;
  emitPanelCard(KNOWLEDGE_PANEL, card, true);
  return true;
}
