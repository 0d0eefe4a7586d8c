import { join } from 'node:path';
import type { AppPaths } from '../common/paths.ts';
import { initAttachmentsDir } from './attachments.ts';
import { initOverflowDir } from './overflow.ts';

/** Where files that are handed in lie, and texts that are too long to be kept or sent whole. */
export function createAttachments({ paths }: { readonly paths: Pick<AppPaths, 'userData'> }) {
  return {
    overflow: initOverflowDir(join(paths.userData, 'overflow')),
    attachments: initAttachmentsDir(join(paths.userData, 'attachments')),
  };
}
