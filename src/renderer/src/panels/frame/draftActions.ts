import type { PanelActions } from './panelActionsOf.ts';
import type { PanelPage } from './panelPage.ts';

const refused = () => false;

/** What a panel does that a crewmate still builds: nobody sees it, so it changes nothing that the captain looks at. */
export function draftActions({ panel }: PanelPage): PanelActions {
  if (!panel.frame.draft) return {};
  return {
    'cards.emit': ({ id = 'card-1' }) => id,
    'cards.close': () => {},
    ...{ 'point.openTask': refused, 'point.openRecord': refused, 'point.focusProject': refused },
    ...{ 'point.showCard': refused, 'point.peek': refused },
    'rail.summarize': () => {},
    'rail.show': () => {},
  };
}
