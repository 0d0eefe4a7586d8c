import { type ReactNode, useId } from 'react';
import './controls.css';
import './ChoicePills.css';

export interface PillOption<Id extends string> {
  readonly id: Id;
  readonly label: ReactNode;
  readonly disabled?: boolean;
}

export interface ChoicePillsProps<Id extends string> {
  /** The group's name for assistive technology. */
  readonly label: string;
  readonly options: readonly PillOption<Id>[];
  readonly value: Id | null;
  readonly onChange: (id: Id) => void;
}

/** One choice among a few. The group is one Tab stop, and the arrow keys choose. */
export function ChoicePills<Id extends string>({ label, options, value, onChange }: ChoicePillsProps<Id>) {
  const name = useId();
  return (
    <div className="kit-pills" role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label key={option.id} className="kit-pill">
          <input
            type="radio"
            className="kit-unseen"
            name={name}
            checked={option.id === value}
            disabled={option.disabled}
            onChange={() => onChange(option.id)}
          />
          {option.label}
        </label>
      ))}
    </div>
  );
}
