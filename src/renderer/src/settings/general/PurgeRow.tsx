/*
 * Shows a row whose button deletes the task data and then tells how many tasks went, or why it
 * failed. The button holds the confirming step and calls purge after it; the two states here drive
 * the button's label and the words in the row.
 */
import { useState } from 'react';
import {
  settingsGeneralPurge,
  settingsGeneralPurgeButton,
  settingsGeneralPurgeConfirm,
  settingsGeneralPurgeLine,
  settingsGeneralPurging,
  settingsGeneralTasksPurged,
} from '../../../../shared/i18n/messages.ts';
import { failureWords } from '../../common/failureWords.ts';
import { ResetButton } from '../../settingRows/ResetButton.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';

/** Removes every task for good, at the second press. */
export function PurgeRow() {
  const [isBusy, setBusy] = useState(false);
  const [told, setTold] = useState<{ readonly words?: string; readonly error?: string }>({});
  const purge = async () => {
    setBusy(true);
    // Clears the last result first, so old words or an old error don't stand beside a new run.
    setTold({});
    try {
      const { purgedTasks } = await ambrovex.app.purgeTaskData();
      setTold({ words: settingsGeneralTasksPurged({ count: purgedTasks }) });
    } catch (problem) {
      setTold({ error: failureWords(problem) });
    } finally {
      // Runs after a failure too; otherwise the button would stay disabled.
      setBusy(false);
    }
  };
  return (
    <SettingRow
      name="purge-task-data"
      title={settingsGeneralPurge()}
      line={settingsGeneralPurgeLine()}
      error={told.error}
      below={told.words && <span role="status">{told.words}</span>}
    >
      <ResetButton
        label={isBusy ? settingsGeneralPurging() : settingsGeneralPurgeButton()}
        confirm={settingsGeneralPurgeConfirm()}
        disabled={isBusy}
        onReset={() => void purge()}
      />
    </SettingRow>
  );
}
