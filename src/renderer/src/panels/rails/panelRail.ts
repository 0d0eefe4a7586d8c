import { cutText } from '../../../../shared/common/cutText.ts';
import { PANEL_SUMMARY_TEXT_MAX } from '../../../../shared/panels/panelActions.ts';

/** What a panel said about its own place on the rail. */
export interface SaidOfRail {
  readonly shown: boolean;
  /** Why it isn't there, in its own words. */
  readonly why?: string | undefined;
  /** Its line while it is folded. */
  readonly summary?: string | undefined;
}

const said = new Map<string, SaidOfRail>();
const listeners = new Set<() => void>();

/** What panels say of their place, by their ids. A panel that decides for itself is off its rail until it says otherwise. */
export const panelRail = {
  get: (panelId: string): SaidOfRail | undefined => said.get(panelId),
  show(panelId: string, { shown, why }: Pick<SaidOfRail, 'shown' | 'why'>): void {
    tell(panelId, { ...said.get(panelId), shown, why });
  },
  summarize(panelId: string, text: string | null): void {
    tell(panelId, {
      shown: false,
      ...said.get(panelId),
      summary: text === null ? undefined : summaryLine(text),
    });
  },
  forget(panelId: string): void {
    if (said.delete(panelId)) for (const listener of [...listeners]) listener();
  },
  subscribe(listener: () => void): () => void {
    const own = () => listener();
    listeners.add(own);
    return () => listeners.delete(own);
  },
};

export function summaryLine(text: string): string {
  return cutText(text.replace(/\s+/g, ' ').trim(), PANEL_SUMMARY_TEXT_MAX);
}

function tell(panelId: string, now: SaidOfRail): void {
  said.set(panelId, now);
  for (const listener of [...listeners]) listener();
}
