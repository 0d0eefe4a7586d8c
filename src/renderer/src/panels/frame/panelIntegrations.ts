import { panelNoIntegrations } from '../../../../shared/i18n/messages.ts';
import type { PanelActions } from './panelActionsOf.ts';
import type { PanelPage } from './panelPage.ts';

/** A panel that asks for an outside service is told that there is none, in words that it can show. */
export function integrationActions({ panel }: PanelPage): PanelActions {
  if (panel.frame.source === 'app') return {};
  return {
    'integrations.call': () => ({ refused: panelNoIntegrations() }),
    'integrations.show'() {
      throw new Error(panelNoIntegrations());
    },
  };
}
