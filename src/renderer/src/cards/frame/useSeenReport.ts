import { useEffect } from 'react';
import type { Card } from '../../../../shared/cards/card.ts';
import { shellStore } from '../../state/shell.ts';
import { onWindowTouch } from './windowTouch.ts';

/** Says that the person has seen what a shown card says now, once they touch the window that shows it. */
export function useSeenReport(card: Card, isShown: boolean): void {
  const isNews = isShown && card.currentUpdateId !== undefined && !card.currentUpdateSeen;
  useEffect(() => {
    if (!isNews) return;
    return onWindowTouch(() => {
      const { view, seeUpdate } = shellStore.getState();
      // Settings cover the stage.
      if (view === 'home') seeUpdate(card);
    });
  }, [isNews, card]);
}
