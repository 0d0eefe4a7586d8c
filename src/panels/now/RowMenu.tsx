/*
 * Works out the menu of one task row and where it opens. The items are built first, because their
 * number gives the menu's height, and that height with the window's height decides between a place
 * below the pointer and one above it. Where the menu does not fit above, the body is made tall
 * enough to hold it below. The parent owns the open menu and passes null to close it.
 */
import {
  nowPanelMenu,
  nowPanelMenuCard,
  nowPanelMenuOpen,
  nowPanelPin,
  nowPanelUnpin,
  type PanelPoint,
} from '@ambrovex/contracts';
import { EDGE, PointMenu, type RowMenuItem } from '@ambrovex/ui';
import { useEffect, useLayoutEffect, useMemo, useState } from 'react';
import { startMoveOf } from './startMove.ts';
import type { RowActs } from './TaskRowView.tsx';
import { isPinned, type PanelTaskRow } from './taskBoard.ts';
import { ROW_START_LABEL } from './words.ts';

/**
 * The height is reckoned from these two and never measured: four items make 4 * 30 + 12 = 132
 * pixels. They have to change together with the way `PointMenu` draws its items.
 */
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

/** What can be done with a task, for the keyboard as well. The panel makes room for it where it has none. */
export function RowMenu({ menu, acts, point, onClose }: RowMenuProps) {
  const items = menu ? itemsOf(menu.task, acts, point) : [];
  const height = items.length * ITEM_HEIGHT + MENU_PADDING;
  // Kept as state so that a resize draws again and chooses the place anew.
  const [room, setRoom] = useState(innerHeight);
  const at = useMemo(() => menu && placeOf(menu.at, height, room), [menu, height, room]);
  useLayoutEffect(() => {
    // The new height must be there before the browser paints. A menu of null comes through here
    // too and takes the height away again.
    const needsRoom = menu && !fitsAbove(menu.at, height);
    document.body.style.minHeight = needsRoom ? `${menu.at.y + height + EDGE}px` : '';
  }, [menu, height]);
  useEffect(() => {
    const measure = () => setRoom(innerHeight);
    addEventListener('resize', measure);
    return () => removeEventListener('resize', measure);
  }, []);
  useEffect(() => {
    // The listener is there only while a menu is open, so a window that loses focus closes the
    // menu.
    if (!menu) return;
    addEventListener('blur', onClose);
    return () => removeEventListener('blur', onClose);
  }, [menu, onClose]);
  return (
    <PointMenu
      label={nowPanelMenu({ task: menu?.task.title ?? '' })}
      items={items}
      at={at}
      onClose={onClose}
    />
  );
}

function placeOf(at: MenuPlace, height: number, room: number): Pick<MenuPlace, 'x' | 'y'> {
  // With a height of 132 and a room of 600, a `y` of 500 would end at 632, so the menu turns
  // upwards if 132 pixels and the edge fit above `top`. If they do not, it stays below.
  const isAbove = at.y + height > room - EDGE && fitsAbove(at, height);
  return { x: at.x, y: isAbove ? at.top : at.y };
}

function fitsAbove({ top }: MenuPlace, height: number): boolean {
  return top - height >= EDGE;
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
