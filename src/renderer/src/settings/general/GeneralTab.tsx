import {
  panelSettingsGeneral,
  settingsVersion,
  settingsVersionNamed,
  settingsVersionReading,
} from '../../../../shared/i18n/messages.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';
import { SteerwrightModelRow } from '../intelligence/SteerwrightModelRow.tsx';
import { useSteerwrightSeat } from '../intelligence/useSteerwrightSeat.ts';

export function GeneralTab() {
  return (
    <SettingGroup title={panelSettingsGeneral()}>
      <SteerwrightModelRow held={useSteerwrightSeat()} />
      <VersionRow />
    </SettingGroup>
  );
}

function VersionRow() {
  const { value, error } = useSettingSave(ambrovex.app.healthcheck);
  const line = value ? settingsVersionNamed({ name: value.version }) : !error && settingsVersionReading();
  return <SettingRow name="version" title={settingsVersion()} line={line} error={error} />;
}
