import { dataPath } from '../common/dataFolder.ts';
import type { AppPaths } from '../common/paths.ts';
import { initAttachmentsDir } from './attachments.ts';
import { initOverflowDir } from './overflow.ts';

/** Where files that are handed in lie, and texts that are too long to be kept or sent whole. */
export function createAttachments({ paths }: { readonly paths: Pick<AppPaths, 'userData'> }) {
  return {
    overflow: initOverflowDir(dataPath(paths.userData, 'overflow')),
    attachments: initAttachmentsDir(dataPath(paths.userData, 'attachments')),
  };
}
