/*
 * Renders rows as buttons of which one at a time is in the Tab order, placed by the caller's
 * `selected` id. The component holds no state: an arrow key moves the focus and reports the row
 * through `onSelect`, and the Tab stop follows once the caller passes the new id back. Enter is
 * not handled in `walk`, because the browser turns it into a click on the focused button.
 */
import { focusWithRing } from '@ambrovex/ui';
import type { KeyboardEvent, ReactNode } from 'react';
import './rowList.css';

export interface RowListProps<Row> {
  readonly label: string;
  readonly rows: readonly Row[];
  /**
   * Has to be unique among the rows, as it is both the React key and what `selected` is compared
   * with.
   */
  readonly idOf: (row: Row) => string;
  readonly selected?: string | undefined;
  /** The arrows came to the row, or the pointer pressed it. */
  readonly onSelect?: (row: Row, via: 'key' | 'pointer') => void;
  /** Enter. */
  readonly onOpen: (row: Row) => void;
  readonly children: (row: Row) => ReactNode;
}

/** Rows that the arrows walk, stopping at either end. Tab reaches one of them: the selected one, or the first. */
export function RowList<Row>(props: RowListProps<Row>) {
  const { label, rows, idOf, selected, onSelect, onOpen, children } = props;
  const at = rows.findIndex((row) => idOf(row) === selected);
  // `at` is -1 when nothing is selected or the selected row is no longer listed. The first row
  // then takes the Tab stop; without that the keyboard couldn't get into the list.
  const stop = Math.max(at, 0);
  const walk = (event: KeyboardEvent<HTMLElement>) => {
    const { key, altKey, ctrlKey, metaKey, shiftKey, currentTarget, target } = event;
    if (altKey || ctrlKey || metaKey || shiftKey) return;
    const buttons = [...currentTarget.querySelectorAll<HTMLElement>('[data-know-row]')];
    // The buttons stand in row order, so this index also serves for `rows`. A key pressed outside
    // the rows gives -1 and is dropped below.
    const place = buttons.findIndex((button) => button.contains(target instanceof Node ? target : null));
    const last = rows.length - 1;
    // All four targets are worked out and the key picks one; another key picks undefined. With 5
    // rows and the focus on the last, ArrowDown gives min(4 + 1, 4) = 4, so the focus stays and
    // `onSelect` is called again for that row.
    const next = {
      ArrowDown: Math.min(place + 1, last),
      ArrowUp: Math.max(place - 1, 0),
      Home: 0,
      End: last,
    }[key];
    const row = next === undefined ? undefined : rows[next];
    if (place < 0 || next === undefined || row === undefined) return;
    event.preventDefault();
    const button = buttons[next];
    if (button) focusWithRing(button);
    onSelect?.(row, 'key');
  };
  return (
    <ul className="know-rows" aria-label={label} onKeyDown={walk}>
      {rows.map((row, place) => {
        const id = idOf(row);
        // A click made by the keyboard has a `detail` of 0 and opens the row. A pointer click has
        // 1 or more and selects it, or opens it if the caller takes no selections.
        return (
          <li key={id}>
            <button
              type="button"
              className="know-row"
              data-know-row={id}
              aria-current={id === selected || undefined}
              tabIndex={place === stop ? 0 : -1}
              onClick={({ detail }) => (detail === 0 || !onSelect ? onOpen(row) : onSelect(row, 'pointer'))}
            >
              {children(row)}
            </button>
          </li>
        );
      })}
    </ul>
  );
}
