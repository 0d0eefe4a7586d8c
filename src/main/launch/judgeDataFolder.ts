import { accessSync, constants } from 'node:fs';
import { tmpdir } from 'node:os';
import { makeOwnerOnlyFolder } from '../../core/common/ownerOnlyFile.ts';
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
import { dataFolderUnusableMessage, dataFolderUnusableTitle } from '../../shared/i18n/messages.ts';

export interface FolderRefusal {
  readonly title: string;
  readonly message: string;
}

export interface FolderJudgement {
  /** What to tell the person about a folder that must not be opened. */
  readonly refusal: FolderRefusal | null;
  /** Absent for a folder that can't be written, or whose saved work has moved on, so that nothing in it may change. */
  readonly privacy?: DataFolderPrivacy;
}

/**
 * Whether a data folder may be opened. Makes it where there is none, and closes it to other accounts where its files'
 * modes don't.
 */
export async function judgeDataFolder(folder: string): Promise<FolderJudgement> {
  try {
    if (isProfileRetired(folder)) {
      return { refusal: { title: RETIRED_PROFILE_TITLE(), message: RETIRED_PROFILE_MESSAGE() } };
    }
    makeOwnerOnlyFolder(folder);
    accessSync(folder, constants.W_OK);
  } catch {
    return { refusal: { title: dataFolderUnusableTitle(), message: dataFolderUnusableMessage({ folder }) } };
  }
  const { platform, env } = process;
  const privacy = await keepDataFolderPrivate(platform, folder, env, tmpdir(), async (ask) => {
    const { askWindowsAccess } = await import('../../core/storage/dataFolder/windowsAccess.ts');
    return askWindowsAccess(ask);
  });
  return { refusal: dataFolderRefusal(folder, privacy), privacy };
}
