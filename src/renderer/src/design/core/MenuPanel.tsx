import type { KeyboardEvent, ReactNode, Ref } from 'react';
import { runsRightToLeft, type Step, stepOfKey, stepTo } from '../focus/rovingFocus.ts';
import { CheckGlyph } from './icons.tsx';
import './controls.css';
import './Menu.css';

export { EDGE } from './placement.ts';

/** Finds a menu's items in the order in which the keyboard moves through them. */
export const MENU_ITEMS = '[role^="menuitem"]:not(:disabled)';

export interface RowMenuItem {
  readonly label: string;
  readonly onPick: () => void;
  /** Given, the item is one of several of which the current one is checked. */
  readonly checked?: boolean;
  readonly danger?: boolean;
  readonly disabled?: boolean;
}

export interface MenuPanelProps {
  /** The menu's name for assistive technology. */
  readonly label: string;
  readonly items: readonly RowMenuItem[];
  /** Called after a pick, before what it does, and on Tab. */
  readonly onClose: () => void;
  readonly ref?: Ref<HTMLDivElement>;
  /** Stands above the items. */
  readonly children?: ReactNode;
}

/** The panel of a menu that is open. */
export function MenuPanel({ label, items, onClose, ref, children }: MenuPanelProps) {
  return (
    <div ref={ref} className="kit-menu" role="menu" aria-label={label} tabIndex={-1} onKeyDown={moveByKey}>
      {children}
      {items.map((item) => (
        <button
          key={item.label}
          type="button"
          {...itemRole(item)}
          className="kit-menu-item"
          data-danger={item.danger}
          disabled={item.disabled}
          tabIndex={-1}
          onPointerMove={({ currentTarget }) => currentTarget.focus({ preventScroll: true })}
          onClick={() => {
            onClose();
            item.onPick();
          }}
        >
          <span className="kit-menu-item-label">{item.label}</span>
          {item.checked !== undefined && <MenuCheck on={item.checked} />}
        </button>
      ))}
    </div>
  );

  function moveByKey(event: KeyboardEvent<HTMLDivElement>) {
    if (event.key === 'Tab') onClose();
    const step = stepOfKey(event, runsRightToLeft(event.currentTarget));
    if (!step) return;
    event.preventDefault();
    stepMenuFocus(event.currentTarget, step);
  }
}

function itemRole({ checked }: RowMenuItem) {
  return checked === undefined ? { role: 'menuitem' } : { role: 'menuitemradio', 'aria-checked': checked };
}

/** The check at the end of the current one of several items; the others keep its room. */
export function MenuCheck({ on }: { readonly on: boolean }) {
  return (
    <span className="kit-menu-check" data-menu-check={on ? 'on' : 'off'}>
      {on && <CheckGlyph size={14} />}
    </span>
  );
}

/** Moves the focus among a menu's items, round either end. */
export function stepMenuFocus(menu: Element, step: Step): void {
  const items = [...menu.querySelectorAll<HTMLElement>(MENU_ITEMS)];
  const place = items.findIndex((item) => item.matches(':focus'));
  items[stepTo(step, place, items.length)]?.focus();
}
