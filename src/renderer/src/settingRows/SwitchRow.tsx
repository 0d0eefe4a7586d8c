import { Switch } from '../design/index.ts';
import { SettingRow, type SettingRowProps } from './SettingRow.tsx';
import { useSettingSave } from './useSettingSave.ts';

type RowProps = Omit<SettingRowProps, 'children'> & { readonly title: string };

export interface SwitchRowProps extends RowProps {
  readonly checked: boolean;
  /** Names the switch where the title doesn't say what it does. */
  readonly label?: string;
  readonly onChange: (checked: boolean) => void;
}

/** A setting that is on or off. */
export function SwitchRow({ checked, label, onChange, ...row }: SwitchRowProps) {
  return (
    <SettingRow {...row}>
      <Switch checked={checked} aria-label={label ?? row.title} onChange={onChange} />
    </SettingRow>
  );
}

export interface SavedSwitchRowProps extends Omit<RowProps, 'error'> {
  readonly read: () => Promise<boolean>;
  /** Answers what is saved now. */
  readonly write: (checked: boolean) => Promise<boolean>;
}

/** A setting that is on or off and that the home keeps. Its switch comes once it has been read. */
export function SavedSwitchRow({ read, write, ...row }: SavedSwitchRowProps) {
  const { value, error, save } = useSettingSave(read);
  return value === null ? (
    <SettingRow {...row} error={error} />
  ) : (
    <SwitchRow {...row} error={error} checked={value} onChange={(on) => void save(() => write(on))} />
  );
}
