import { useEffect, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { usePopoverPresence } from '../motion/usePopoverPresence.ts';
import { layerOf } from './layer.ts';
import { MenuPanel, type RowMenuItem, stepMenuFocus } from './MenuPanel.tsx';
import { placeAtPoint } from './placement.ts';

export interface PointMenuProps {
  /** The menu's name for assistive technology. */
  readonly label: string;
  readonly items: readonly RowMenuItem[];
  /** Where the press was, in the window's pixels; null closes the menu. */
  readonly at: { readonly x: number; readonly y: number } | null;
  readonly onClose: () => void;
  /** Over what else floats, such as the picture viewer. */
  readonly zIndex?: number;
}

/** A menu that opens at a point of the window. */
export function PointMenu({ label, items, at, onClose, zIndex }: PointMenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  /** Who had the focus before the menu, and gets it back. */
  const before = useRef<HTMLElement>(null);
  const layer = useRef<Element>(null);
  const shown = useRef({ items, at });
  if (at) shown.current = { items, at };
  if (at && !layer.current) layer.current = layerOf(document.activeElement);
  const drawn = usePopoverPresence(at !== null, menu, before);

  const open = at !== null;
  // It takes the focus in its place: elsewhere, that would scroll the page to it.
  useLayoutEffect(() => {
    if (at && menu.current) placeAtPoint(menu.current, at);
  }, [at]);
  useLayoutEffect(() => {
    if (!open) {
      layer.current = null;
      return;
    }
    if (document.activeElement instanceof HTMLElement) before.current = document.activeElement;
    if (menu.current) stepMenuFocus(menu.current, 'first');
  }, [open]);
  useEffect(() => {
    if (!open) return;
    const onPress = ({ target }: PointerEvent) => {
      if (target instanceof Node && !menu.current?.contains(target)) onClose();
    };
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      event.stopPropagation();
      onClose();
    };
    addEventListener('pointerdown', onPress, true);
    addEventListener('keydown', onKey, true);
    return () => {
      removeEventListener('pointerdown', onPress, true);
      removeEventListener('keydown', onKey, true);
    };
  }, [open, onClose]);

  if (!drawn) return null;
  return createPortal(
    <div ref={menu} className="kit-menu-at-point" style={{ zIndex }}>
      <MenuPanel label={label} items={shown.current.items} onClose={onClose} />
    </div>,
    layer.current ?? document.body,
  );
}
