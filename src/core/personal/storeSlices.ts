import type { StoreSlice } from '../../shared/panels/panelStore.ts';

const DRAFT = 'draft:';

/** A panel that is still being built keeps its values apart, so that trying it changes nothing of the one in use. */
export function storeOf({ extensionId, draft }: StoreSlice): string {
  return draft ? `${DRAFT}${extensionId}` : extensionId;
}

export function sliceOfStore(panel: string): StoreSlice {
  return panel.startsWith(DRAFT)
    ? { extensionId: panel.slice(DRAFT.length), draft: true }
    : { extensionId: panel };
}
