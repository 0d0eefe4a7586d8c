import type { PanelMount } from '../../../../shared/panels/panelMounts.ts';

/** What is known of a page of a panel's that the window draws. */
export interface PanelBody extends Pick<PanelMount, 'why' | 'size'> {
  readonly state: 'loading' | 'drawn' | 'failed';
}

const bodies = new Map<string, PanelBody>();
const listeners = new Set<() => void>();

/** The bodies of panels that this window draws, those of drafts apart. */
export const panelBodies = {
  get: (id: string, isDraft = false): PanelBody | undefined => bodies.get(bodyKey(id, isDraft)),
  change(id: string, isDraft: boolean, change: Partial<PanelBody>): void {
    const key = bodyKey(id, isDraft);
    bodies.set(key, { state: 'loading', ...bodies.get(key), ...change });
    for (const listener of [...listeners]) listener();
  },
  forget(id: string, isDraft: boolean): void {
    if (bodies.delete(bodyKey(id, isDraft))) for (const listener of [...listeners]) listener();
  },
  subscribe(listener: () => void): () => void {
    const own = () => listener();
    listeners.add(own);
    return () => listeners.delete(own);
  },
};

function bodyKey(id: string, isDraft: boolean): string {
  return isDraft ? `draft:${id}` : id;
}
