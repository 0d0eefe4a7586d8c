import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { RELEASE_USER_DATA_FOLDER } from '../shared/codeNames.ts';
import { settingFrom } from '../shared/common/environment.ts';

export interface DataFolder {
  readonly path: string;
  /** Nobody named it: it is the one that the person's own installed app uses as well. */
  readonly ownData: boolean;
}

const SWITCH = '--user-data-dir=';

export function isDataFolderSwitch(word: string): boolean {
  return word.startsWith(SWITCH);
}

/** The folder that keeps everything: the one that a switch or the environment names, else the person's own. */
export function chooseDataFolder(
  words: readonly string[],
  environment: Readonly<Record<string, string | undefined>>,
): DataFolder {
  const switched = words.findLast(isDataFolderSwitch)?.slice(SWITCH.length);
  const named = switched || settingFrom(environment, 'USER_DATA_DIR')?.trim();
  if (named) return { path: resolve(named), ownData: false };
  const applicationData = environment.XDG_CONFIG_HOME || join(homedir(), '.config');
  return { path: join(applicationData, RELEASE_USER_DATA_FOLDER), ownData: true };
}
