import {
  settingsGeneralYourPanels,
  settingsGeneralYourPanelsOn,
  settingsGeneralYourPanelsSafeMode,
} from '../../../../shared/i18n/messages.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SwitchRow } from '../../settingRows/SwitchRow.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';

/** Whether panels that aren't the app's own may run; after launches that failed, the way back to them. */
export function YourPanelsRow() {
  const { value, error, save } = useSettingSave(ambrovex.settings.getPanels, {
    // The steerwright and other windows turn them on and off too.
    follow: ({ apply }) => ambrovex.settings.onShellPreferences(({ panels }) => apply(panels)),
  });
  const row = { name: 'panels', title: settingsGeneralYourPanels(), error };
  if (value === null) return <SettingRow {...row} />;
  const { enabled, offReason } = value;
  const whyOff = offReason === null ? undefined : settingsGeneralYourPanelsSafeMode();
  return (
    <SwitchRow
      {...row}
      line={enabled ? settingsGeneralYourPanelsOn() : whyOff}
      checked={enabled}
      onChange={(on) => void save(() => ambrovex.settings.setPanels(on))}
    />
  );
}
