import type { ImageType, PastedFile } from '../../../shared/records/attachment.ts';

/** A picture that a message holds until it is sent. */
export interface HeldPicture {
  readonly id: string;
  readonly name: string;
  /** The address of what to show of it. */
  readonly preview: string;
  readonly mimeType: ImageType;
  /** Its bytes as base64. */
  readonly data: string;
}

/** A text that a message holds as a file until it is sent. */
export interface HeldText extends PastedFile {
  readonly id: string;
}

/** Why a file was not added. */
export type FileNotice =
  | 'file-folder'
  | 'file-not-local'
  | 'file-other-mac'
  | 'file-shortcut'
  | 'file-too-big'
  | 'file-unreadable'
  | 'picture-too-big';

/** Why a message didn't take something, or didn't go. */
export type MessageNotice = FileNotice | 'files-preparing' | 'pictures-max' | 'texts-max';

/** A field that takes files. What it is given after it has gone from the page must still reach its message. */
export interface FileDestination {
  /** "main" for the main message, the card's id for the reply under a card. */
  readonly key: string;
  readonly accepts: boolean;
  /** Whether the place of a file that is neither picture nor text may be typed into the words. */
  readonly takesPaths: boolean;
  readonly applyImages: (pictures: readonly HeldPicture[]) => void;
  readonly applyText: (file: PastedFile) => void;
  readonly notice: (kind: FileNotice) => void;
  /** Types places of files at the caret. */
  readonly insertPaths: (paths: readonly string[]) => void;
  /** Offers a dropped folder as a project; without it, a folder can't be added. */
  readonly offerFolder?: (path: string) => void;
}
