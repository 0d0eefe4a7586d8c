import { nowPanelBoardTitle, type PanelProps } from '@ambrovex/contracts';
import { useEffect, useRef } from 'react';
import type { BoardView } from './boardViews.ts';

/** What a command wants of the board, told to its card. */
export interface BoardAsk {
  readonly view?: BoardView;
  /** The keyboard goes to the field, or to the menu of the selected task. */
  readonly ask?: 'find' | 'move';
}

/** The panel's header button and commands that bring the board, by their names in the manifest. */
const ASKS: Readonly<Record<string, BoardAsk>> = {
  board: { view: 'board' },
  'board-backlog': { view: 'backlog' },
  'board-done': { view: 'landed' },
  'board-dropped': { view: 'dropped' },
  'board-tags': { view: 'tags' },
  'board-find': { ask: 'find' },
  'board-move': { ask: 'move' },
};

/** Puts up the board, or shows the one that is up, whenever the captain asks the panel for it. */
export function useBoardAsks({ asks, cards }: Pick<PanelProps, 'asks' | 'cards'>): void {
  const heard = useRef<PanelProps['asks']>({});
  useEffect(() => {
    const name = Object.keys(ASKS).find((each) => (asks[each] ?? 0) > (heard.current[each] ?? 0));
    heard.current = asks;
    if (name === undefined) return;
    cards
      .emit({
        id: 'board',
        view: 'board',
        title: nowPanelBoardTitle(),
        width: 'wide',
        data: { ...ASKS[name] },
      })
      .catch((error) => console.error("the board can't be shown:", error));
  }, [asks, cards]);
}
