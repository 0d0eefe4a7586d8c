import type { PanelActions } from './panelActionsOf.ts';
import type { PanelPage } from './panelPage.ts';

/** Calls of the integrations that a panel's manifest names. The core decides which of them wait for the captain. */
export function integrationActions({ panel: { id, frame } }: PanelPage): PanelActions {
  if (frame.source === 'app') return {};
  const slice = { extensionId: id, ...(frame.draft && { draft: true as const }) };
  return {
    'integrations.call': ({ integration, action, input }) =>
      ambrovex.plugins.callIntegration({
        ...{ ...slice, integration, action },
        ...(input !== undefined && { input }),
      }),
    'integrations.show': ({ integration }) => ambrovex.plugins.showIntegration({ ...slice, integration }),
  };
}
