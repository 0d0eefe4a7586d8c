/*
 * Lets a panel with a server module call it by action name, and turns the answer into a plain
 * result or a thrown error.
 */
import type { StoreValue } from '../../../../shared/panels/panelStore.ts';
import type { PanelActions } from './panelActionsOf.ts';
import type { PanelPage } from './panelPage.ts';

/** Calls of a panel's own server module. */
export function serverActions({ panel: { id, frame, hasServer } }: PanelPage): PanelActions {
  if (!hasServer) return {};
  const call = serverCall(id, frame.draft === true);
  return { 'server.call': ({ action, input }) => call(action, input) };
}

export function serverCall(extensionId: string, isDraft: boolean) {
  return async (action: string, input: StoreValue | undefined): Promise<StoreValue> => {
    // `input` and `draft` are left out when they don't apply, so the request carries no undefined
    // input and no `draft: false`.
    const answer = await ambrovex.plugins.invoke({
      extensionId,
      action,
      ...(input !== undefined && { input }),
      ...(isDraft && { draft: true }),
    });
    if (!answer.ok) throw new Error(answer.error);
    return answer.result;
  };
}
