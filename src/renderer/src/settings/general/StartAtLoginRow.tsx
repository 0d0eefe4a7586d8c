import { settingsStartAtLogin, settingsStartAtLoginLine } from '../../../../shared/i18n/messages.ts';
import { SavedSwitchRow } from '../../settingRows/SwitchRow.tsx';

/** Has this computer's steerwright run from the moment that the captain logs in, also while no window is open. */
export function StartAtLoginRow() {
  return (
    <SavedSwitchRow
      name="start-at-login"
      title={settingsStartAtLogin()}
      line={settingsStartAtLoginLine()}
      read={async () => (await ambrovex.presence.get()).startAtLogin}
      write={async (startAtLogin) =>
        (await ambrovex.presence.set({ ...(await ambrovex.presence.get()), startAtLogin })).startAtLogin
      }
    />
  );
}
