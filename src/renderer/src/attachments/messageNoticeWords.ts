/*
 * Turns the reason for a refused file or a held message into a sentence in the window's language.
 * The limits named in it come from the shared constants, so the words follow when a limit changes.
 */
import { formatNumber } from '../../../shared/i18n/language.ts';
import {
  attachmentFilesPreparing,
  attachmentFileTooBig,
  attachmentFolder,
  attachmentNotLocal,
  attachmentOtherComputer,
  attachmentPicturesMax,
  attachmentPictureTooBig,
  attachmentShortcut,
  attachmentTextsMax,
  attachmentUnreadable,
} from '../../../shared/i18n/messages.ts';
import {
  ATTACHMENT_MAX_BYTES,
  PASTED_FILE_MAX_BYTES,
  PASTED_FILES_MAX,
  TURN_IMAGES_MAX,
} from '../../../shared/records/attachment.ts';
import type { MessageNotice } from './fileDestination.ts';

/**
 * Turns byte limits into the number that is shown: 5 * 1024 * 1024 bytes would read as 5.
 */
const MEGABYTE = 1024 * 1024;

/** Says why a message didn't take something, or didn't go. `home` is the computer that the window shows, where it is another one. */
export function messageNoticeWords(notice: MessageNotice, home: string): string {
  // Has no default, so under strict type checks a new kind of notice without words here is an
  // error.
  switch (notice) {
    case 'file-folder':
      return attachmentFolder();
    case 'file-not-local':
      return attachmentNotLocal();
    case 'file-other-mac':
      // The only case that uses `home`.
      return attachmentOtherComputer({ computer: home });
    case 'file-shortcut':
      return attachmentShortcut();
    case 'file-too-big':
      // Texts and pictures have limits of their own, so each notice names a different constant.
      return attachmentFileTooBig({ megabytes: formatNumber(PASTED_FILE_MAX_BYTES / MEGABYTE) });
    case 'file-unreadable':
      return attachmentUnreadable();
    case 'files-preparing':
      return attachmentFilesPreparing();
    case 'pictures-max':
      return attachmentPicturesMax({ count: TURN_IMAGES_MAX });
    case 'texts-max':
      return attachmentTextsMax({ count: PASTED_FILES_MAX });
    case 'picture-too-big':
      return attachmentPictureTooBig({ megabytes: formatNumber(ATTACHMENT_MAX_BYTES / MEGABYTE) });
  }
}
