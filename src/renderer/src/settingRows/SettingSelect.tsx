import { ChevronGlyph } from '../design/index.ts';
import './SettingSelect.css';

export interface SelectOption<Value extends string> {
  readonly value: Value;
  readonly label: string;
}

export interface SelectGroup<Value extends string> {
  readonly label: string;
  readonly options: readonly SelectOption<Value>[];
}

export interface SettingSelectProps<Value extends string> {
  readonly label: string;
  readonly value: Value;
  /** Options by themselves stand first. */
  readonly options?: readonly SelectOption<Value>[];
  readonly groups?: readonly SelectGroup<Value>[];
  readonly disabled?: boolean;
  /** It had the focus when the window was drawn anew. */
  readonly autoFocus?: boolean;
  readonly onChange: (value: Value) => void;
}

/** One choice among many, which open in a list. */
export function SettingSelect<Value extends string>({
  label,
  value,
  options = [],
  groups = [],
  disabled = false,
  autoFocus = false,
  onChange,
}: SettingSelectProps<Value>) {
  const all = [...options, ...groups.flatMap((group) => group.options)];
  return (
    <span className="setting-select">
      <select
        aria-label={label}
        value={value}
        disabled={disabled}
        // biome-ignore lint/a11y/noAutofocus: The person put the focus here themselves.
        autoFocus={autoFocus}
        onKeyDown={(event) => {
          // In the open list, Escape closes the list alone.
          if (event.key === 'Escape' && event.target !== event.currentTarget) event.stopPropagation();
        }}
        onChange={({ target }) => {
          const chosen = all.find((option) => option.value === target.value);
          if (chosen) onChange(chosen.value);
        }}
      >
        {options.map(drawOption)}
        {groups
          .filter((group) => group.options.length > 0)
          .map((group) => (
            <optgroup key={group.label} label={group.label}>
              {group.options.map(drawOption)}
            </optgroup>
          ))}
      </select>
      <ChevronGlyph size={12} />
    </span>
  );
}

function drawOption({ value, label }: SelectOption<string>) {
  return (
    <option key={value} value={value}>
      {label}
    </option>
  );
}
