/*
 * Draws a row of tabs and lets the arrow keys walk along it. The caller holds the choice: a click
 * or a key reports an id through `onChange`, and the new `value` comes back as a prop. Only the
 * chosen tab is a stop for the Tab key, so the arrows are the way to the others.
 */
import { focusWithRing } from '@ambrovex/ui';
import type { KeyboardEvent } from 'react';

export interface TabsProps<Id extends string> {
  readonly label: string;
  readonly className: string;
  readonly tabs: readonly { readonly id: Id; readonly name: string; readonly count?: string | undefined }[];
  readonly value: Id;
  readonly onChange: (id: Id) => void;
  /** The part of the page that they turn. */
  readonly controls: string;
  /** The arrow down leaves them for what they show. */
  readonly onDown?: () => void;
}

/** Tabs that the arrows to either side turn, round both ends. */
export function Tabs<Id extends string>(props: TabsProps<Id>) {
  const { label, className, tabs, value, onChange, controls, onDown } = props;
  const walk = (event: KeyboardEvent<HTMLElement>) => {
    const { key, altKey, ctrlKey, metaKey, shiftKey, currentTarget } = event;
    // Leaves combinations such as Alt and an arrow to the browser.
    if (altKey || ctrlKey || metaKey || shiftKey) return;
    if (key === 'ArrowDown' && onDown) {
      event.preventDefault();
      onDown();
      return;
    }
    // Where text runs from right to left the next tab lies to the left, so the arrows change their
    // meaning.
    const onward = getComputedStyle(currentTarget).direction === 'rtl' ? 'ArrowLeft' : 'ArrowRight';
    if (key !== 'ArrowLeft' && key !== 'ArrowRight') return;
    event.preventDefault();
    // Adding the length keeps the sum from going below zero: of four tabs, back from the first is
    // 0 - 1 + 4 = 3, the last one.
    const place = tabs.findIndex(({ id }) => id === value) + (key === onward ? 1 : -1) + tabs.length;
    const next = tabs[place % tabs.length];
    // The buttons are drawn in the order of `tabs`, so one index finds both.
    const button = currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')[place % tabs.length];
    if (!next || !button) return;
    onChange(next.id);
    focusWithRing(button);
  };
  return (
    <div role="tablist" aria-label={label} className={className} onKeyDown={walk}>
      {tabs.map(({ id, name, count }) => (
        <button
          key={id}
          type="button"
          role="tab"
          className="know-tab"
          data-know-tab={id}
          aria-selected={id === value}
          aria-controls={controls}
          tabIndex={id === value ? 0 : -1}
          onClick={() => onChange(id)}
        >
          {name}
          {count !== undefined && <span className="know-count">{count}</span>}
        </button>
      ))}
    </div>
  );
}
