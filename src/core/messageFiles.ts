import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { excerpt } from '../shared/common/cutText.ts';
import type { PastedFile } from '../shared/records/attachment.ts';
import { writeOwnerOnlyFile } from './common/ownerOnlyFile.ts';

/** A text pasted with a message, kept whole in a file of its own. */
export interface MessageFile {
  readonly name: string;
  readonly path: string;
}

/** How much of a pasted file the message itself shows. */
const PREVIEW_LIMIT = 600;
const UNNAMED = 'pasted text';

/** Folds pasted files into a message's words, and adds each file that it writes to `written`. */
export type WithPastedFiles = (
  words: string,
  files: readonly PastedFile[],
  written?: MessageFile[],
) => string;

/** Where the long texts of messages lie: each pasted text in its own file, byte for byte. */
export function createMessageFiles(folder: string): { readonly withPastedFiles: WithPastedFiles } {
  return {
    withPastedFiles(words, files, written = []) {
      const folded = files.map(({ name, text }) => {
        const file = { name: oneLine(name ?? '') || UNNAMED, path: join(folder, `${randomUUID()}.txt`) };
        writeOwnerOnlyFile(file.path, text);
        written.push(file);
        return `[attached file: ${file.name}]\n${excerpt(text, PREVIEW_LIMIT).trimEnd()}\n[full text: ${file.path}]`;
      });
      return [...(words === '' ? [] : [words]), ...folded].join('\n\n');
    },
  };
}

function oneLine(name: string): string {
  return name.replace(/\s+/g, ' ').trim();
}
