import type { ReactNode } from 'react';
import { useRestWords } from './useRestWords.tsx';
import './Switch.css';

export interface SwitchProps {
  readonly checked: boolean;
  readonly onChange: (checked: boolean) => void;
  readonly label?: ReactNode;
  /** A label that tells the state goes before the switch, which so keeps its place at the end of its row. */
  readonly labelPosition?: 'before' | 'after';
  /** The name, where the visible label lies elsewhere. */
  readonly 'aria-label'?: string;
  readonly disabled?: boolean;
  /** -1 inside a row that is itself the Tab stop and answers Space. */
  readonly tabIndex?: number;
  /** Can't be switched now, for the reason that `note` gives; it stays within the keyboard's reach. */
  readonly off?: boolean;
  readonly note?: string;
}

export function Switch({
  checked,
  onChange,
  label,
  labelPosition = 'after',
  'aria-label': name,
  disabled = false,
  tabIndex,
  off = false,
  note,
}: SwitchProps) {
  const { trigger, words } = useRestWords<HTMLButtonElement>(note);
  return (
    <label className="kit-switch">
      {labelPosition === 'before' && label}
      <button
        {...trigger}
        type="button"
        role="switch"
        className="kit-switch-track"
        aria-checked={checked}
        aria-label={name}
        aria-disabled={off || undefined}
        disabled={disabled}
        tabIndex={tabIndex}
        onClick={() => {
          if (!off) onChange(!checked);
        }}
      />
      {labelPosition === 'after' && label}
      {words}
    </label>
  );
}
