import {
  settingsGeneralReset,
  settingsGeneralResetAsk,
  settingsGeneralResetAskTasks,
  settingsGeneralResetButton,
  settingsGeneralResetKeep,
  settingsGeneralResetLine,
  settingsGeneralResetting,
} from '../../../../shared/i18n/messages.ts';
import { AskedRow } from '../../settingRows/AskedRow.tsx';

/** Takes this computer's app back to how it was just installed. The computer itself asks whether it is the captain. */
export function ResetRow() {
  return (
    <AskedRow
      name="reset"
      title={settingsGeneralReset()}
      line={settingsGeneralResetLine()}
      button={settingsGeneralResetButton()}
      action={settingsGeneralReset()}
      busy={settingsGeneralResetting()}
      keep={settingsGeneralResetKeep()}
      danger
      ask={async () => {
        const { tasks } = await ambrovex.app.resetScope();
        return tasks === 0 ? settingsGeneralResetAsk() : settingsGeneralResetAskTasks({ count: tasks });
      }}
      act={async () => {
        const { outcome } = await ambrovex.app.reset();
        // The app is about to quit, or everything stays as it is.
        return outcome === 'restarting' ? 'busy' : 'closed';
      }}
    />
  );
}
