import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { dataFolderMovedMessage, dataFolderMovedTitle } from '../../../shared/i18n/messages.ts';
import type { DataName } from '../../common/dataFolder.ts';

/** Its presence alone retires a data folder: the saved work moved on, and two apps must never write it. */
export const RETIRED_PROFILE_MARKER = 'retired-profile.json' satisfies DataName;

export const RETIRED_PROFILE_TITLE = dataFolderMovedTitle;
export const RETIRED_PROFILE_MESSAGE = dataFolderMovedMessage;

export function isProfileRetired(dataFolder: string): boolean {
  return lstatSync(join(dataFolder, RETIRED_PROFILE_MARKER), { throwIfNoEntry: false }) !== undefined;
}
