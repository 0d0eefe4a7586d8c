import { TextField } from '../design/index.ts';
import { closingOnEscape } from './closingOnEscape.ts';
import './SettingSearch.css';

export interface SettingSearchProps {
  readonly label: string;
  readonly value: string;
  readonly onChange: (words: string) => void;
}

/** Narrows the rows of a group, above which it stays in sight. Escape takes back what was typed. */
export function SettingSearch({ label, value, onChange }: SettingSearchProps) {
  return (
    <div className="setting-search">
      <TextField
        type="search"
        aria-label={label}
        placeholder={label}
        value={value}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={value === '' ? undefined : closingOnEscape(() => onChange(''))}
      />
    </div>
  );
}
