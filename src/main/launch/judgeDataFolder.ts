import { tmpdir } from 'node:os';
import {
  type DataFolderPrivacy,
  dataFolderRefusal,
  keepDataFolderPrivate,
} from '../../core/storage/dataFolder/privacy.ts';
import {
  isProfileRetired,
  RETIRED_PROFILE_MESSAGE,
  RETIRED_PROFILE_TITLE,
} from '../../core/storage/dataFolder/retiredProfile.ts';
import { askWindowsAccess } from '../../core/storage/dataFolder/windowsAccess.ts';

export interface FolderRefusal {
  readonly title: string;
  readonly message: string;
}

export interface FolderJudgement {
  /** What to tell the person about a folder that must not be opened. */
  readonly refusal: FolderRefusal | null;
  /** Absent for a folder that was not looked at: its saved work has moved on, and nothing in it may change. */
  readonly privacy?: DataFolderPrivacy;
}

/** Whether a data folder may be opened, after closing it to other accounts where its files' modes don't. */
export async function judgeDataFolder(folder: string): Promise<FolderJudgement> {
  if (isProfileRetired(folder)) {
    return { refusal: { title: RETIRED_PROFILE_TITLE(), message: RETIRED_PROFILE_MESSAGE() } };
  }
  const { platform, env } = process;
  const privacy = await keepDataFolderPrivate(platform, folder, env, tmpdir(), askWindowsAccess);
  return { refusal: dataFolderRefusal(folder, privacy), privacy };
}
