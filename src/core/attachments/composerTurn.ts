import { randomUUID } from 'node:crypto';
import { excerpt } from '../../shared/common/cutText.ts';
import type { PastedFile } from '../../shared/records/attachment.ts';
import type { CaptainTurn } from '../../shared/records/conversation.ts';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { fullTextPointer, type OverflowFiles } from './overflow.ts';

/** A pasted text in the file that keeps it byte for byte. */
export interface MessageFile {
  readonly name: string;
  readonly path: string;
}

/** A message of the captain as everything behind the window's door takes it. */
export interface PreparedTurn extends Omit<CaptainTurn, 'text' | 'files'> {
  /** The typed words with the pasted files folded in. */
  readonly text: string;
  /** The typed words alone. */
  readonly captainText: string;
  readonly messageFiles: readonly MessageFile[];
}

/** The most characters of a pasted file that are read without opening it. */
const PREVIEW_LIMIT = 500;
const UNNAMED = 'pasted text';

/**
 * Takes in a message as a window or the phone sends it. Only that door uses it: words that were accepted before and are
 * served again have their files folded in already.
 */
export function prepareComposerTurn(
  turn: string | CaptainTurn,
  overflow: Pick<OverflowFiles, 'overflowFilePath'>,
): PreparedTurn {
  const { text = '', files = [], ...others } = typeof turn === 'string' ? { text: turn } : turn;
  const messageFiles: MessageFile[] = [];
  return {
    ...others,
    text: withPastedFiles(text, files, messageFiles, overflow),
    captainText: text.trim(),
    messageFiles,
  };
}

/** The words followed by each pasted file's name, its beginning and where all of it lies; `written` gets the files. */
export function withPastedFiles(
  text: string,
  files: readonly PastedFile[],
  written: MessageFile[],
  overflow: Pick<OverflowFiles, 'overflowFilePath'>,
): string {
  const folded = files.map((file) => {
    const name = file.name?.replace(/\s+/g, ' ').trim() || UNNAMED;
    const path = overflow.overflowFilePath('pasted', randomUUID());
    writeOwnerOnlyFile(path, file.text);
    written.push({ name, path });
    return `\n\n[attached file: ${name}]\n${excerpt(file.text, PREVIEW_LIMIT)}\n${fullTextPointer(path)}`;
  });
  return text + folded.join('');
}
