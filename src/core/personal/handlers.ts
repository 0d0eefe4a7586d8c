import type { StoreSlice } from '../../shared/panels/panelStore.ts';
import { currentViewer } from '../actor.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { PanelMountsHolder } from './building/panelMountsHolder.ts';
import type { PersonalStore } from './personalStore.ts';

const DRAFT = 'draft:';

export interface PersonalServices {
  readonly personalStore: Pick<PersonalStore, 'get' | 'set' | 'delete'>;
  readonly panelMounts: Pick<PanelMountsHolder, 'note'>;
}

export function personalHandlers({ personalStore, panelMounts }: PersonalServices) {
  return handlers({
    'amx:plugins:db': (request) => {
      const panel = storeOf(request);
      if (request.op === 'set') personalStore.set(panel, request.key, request.value);
      else if (request.op === 'delete') personalStore.delete(panel, request.key);
      const value = request.op === 'get' ? personalStore.get(panel, request.key) : undefined;
      return value === undefined ? {} : { value };
    },
    'amx:plugins:fetch': () => ({
      ok: false,
      error: {
        code: 'capability_not_granted',
        message: 'a panel reaches outside services through integrations',
      },
    }),
    'amx:plugins:mounts': (mounts) => {
      panelMounts.note(currentViewer(), mounts);
      return { ok: true } as const;
    },
    /** Until panels can be made and added there are none. */
    'amx:plugins:list': () => ({ extensions: [], drafts: [], refused: [] }),
  });
}

/** A panel that is still being built keeps its values apart, so that trying it changes nothing of the one in use. */
export function storeOf({ extensionId, draft }: StoreSlice): string {
  return draft ? `${DRAFT}${extensionId}` : extensionId;
}

export function sliceOfStore(panel: string): StoreSlice {
  return panel.startsWith(DRAFT)
    ? { extensionId: panel.slice(DRAFT.length), draft: true }
    : { extensionId: panel };
}
