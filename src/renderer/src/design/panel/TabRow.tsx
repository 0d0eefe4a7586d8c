import type { ComponentPropsWithRef, KeyboardEvent, ReactNode } from 'react';
import { stepTabs } from '../focus/stepTabs.ts';
import './TabRow.css';

export interface TabRowProps {
  /** The row's name for assistive technology. */
  readonly label: string;
  /** The arrow down leaves the tabs for what they show. */
  readonly onDown?: () => void;
  readonly children: ReactNode;
}

/** Ways to look at what lies below. The row is one Tab stop, and the arrows to either side turn it. */
export function TabRow({ label, onDown, children }: TabRowProps) {
  const step = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === 'ArrowDown' && onDown) {
      event.preventDefault();
      onDown();
    } else if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') {
      stepTabs(event)?.click();
    }
  };
  return (
    <div role="tablist" aria-label={label} className="kit-tabs" onKeyDown={step}>
      {children}
    </div>
  );
}

export interface TabButtonProps extends Omit<ComponentPropsWithRef<'button'>, 'className'> {
  readonly label: string;
  readonly isShown: boolean;
  /** How much it shows. */
  readonly count?: string | undefined;
}

/** One tab of such a row. What lies within stands behind its label and count. */
export function TabButton({ label, isShown, count, children, ...rest }: TabButtonProps) {
  return (
    <button
      type="button"
      role="tab"
      {...rest}
      className="kit-tab"
      aria-selected={isShown}
      tabIndex={isShown ? 0 : -1}
    >
      {label}
      {count !== undefined && <span className="kit-tab-count">{count}</span>}
      {children}
    </button>
  );
}
