import {
  nowPanelMenu,
  nowPanelMenuCard,
  nowPanelMenuOpen,
  nowPanelPin,
  nowPanelUnpin,
  type PanelPoint,
} from '@ambrovex/contracts';
import { EDGE, PointMenu, type RowMenuItem } from '@ambrovex/ui';
import { useEffect, useLayoutEffect, useState } from 'react';
import { startMoveOf } from './startMove.ts';
import type { RowActs } from './TaskRowView.tsx';
import { isPinned, type PanelTaskRow } from './taskBoard.ts';
import { ROW_START_LABEL } from './words.ts';

const ITEM_HEIGHT = 30;
const MENU_PADDING = 12;

/** Where a menu opens: below `y`, or above `top` where the panel ends. */
export interface MenuPlace {
  readonly x: number;
  readonly y: number;
  readonly top: number;
}

export interface OpenRowMenu {
  readonly task: PanelTaskRow;
  readonly at: MenuPlace;
}

export interface RowMenuProps {
  readonly menu: OpenRowMenu | null;
  readonly acts: Pick<RowActs, 'start' | 'pin'>;
  readonly point: PanelPoint;
  readonly onClose: () => void;
}

/** What can be done with a task, for the keyboard as well. The panel makes room where it is lower than the menu. */
export function RowMenu({ menu, acts, point, onClose }: RowMenuProps) {
  const items = menu ? itemsOf(menu.task, acts, point) : [];
  const height = items.length * ITEM_HEIGHT + MENU_PADDING;
  const [at, setAt] = useState<Pick<MenuPlace, 'x' | 'y'> | null>(null);
  useLayoutEffect(() => {
    document.body.style.minHeight = menu ? `${height + 2 * EDGE}px` : '';
    setAt(menu && placeOf(menu.at, height));
  }, [menu, height]);
  useEffect(() => {
    if (!menu) return;
    const place = () => setAt(placeOf(menu.at, height));
    addEventListener('resize', place);
    addEventListener('blur', onClose);
    return () => {
      removeEventListener('resize', place);
      removeEventListener('blur', onClose);
    };
  }, [menu, height, onClose]);
  return (
    <PointMenu
      label={nowPanelMenu({ task: menu?.task.title ?? '' })}
      items={items}
      at={at}
      onClose={onClose}
    />
  );
}

function placeOf({ x, y, top }: MenuPlace, height: number): Pick<MenuPlace, 'x' | 'y'> {
  return { x, y: y + height > innerHeight - EDGE ? top : y };
}

function itemsOf(task: PanelTaskRow, acts: RowMenuProps['acts'], point: PanelPoint): readonly RowMenuItem[] {
  const { id, waitingCardId } = task;
  return [
    { label: nowPanelMenuOpen(), onPick: () => void point.openRecord(id) },
    ...(waitingCardId === null
      ? []
      : [{ label: nowPanelMenuCard(), onPick: () => void point.showCard(waitingCardId) }]),
    ...(startMoveOf(task) ? [{ label: ROW_START_LABEL(), onPick: () => acts.start(task) }] : []),
    { label: isPinned(task) ? nowPanelUnpin() : nowPanelPin(), onPick: () => acts.pin(task) },
  ];
}
