import { useState } from 'react';
import { settingsProjectsFolderPickerFailed } from '../../../../shared/i18n/messages.ts';
import { failureWords } from '../../common/failureWords.ts';

/** The system's own way to pick a folder. Once it has failed, the person can type the folder's path. */
export function useFolderChooser() {
  const [isMissing, setMissing] = useState(false);
  /** Answers the folder, or null when the person picks none. */
  const choose = async (): Promise<string | null> => {
    try {
      return await ambrovex.app.chooseFolder();
    } catch (problem) {
      setMissing(true);
      throw new Error(failureWords(problem, settingsProjectsFolderPickerFailed()));
    }
  };
  return { isMissing, choose };
}
