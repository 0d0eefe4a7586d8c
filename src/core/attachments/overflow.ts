import { randomUUID } from 'node:crypto';
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { cutText } from '../../shared/common/cutText.ts';
import { makeOwnerOnlyFolder, writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { pathSegment } from '../common/pathSegment.ts';

export interface CapOptions {
  /** The most characters that stay in place. */
  readonly limit: number;
  /** Writes the file even where the text fits, so that only the pointer stays. */
  readonly force?: boolean;
}

/** The files that hold whole what is too long to keep in place. */
export interface OverflowFiles {
  /** The one file of that kind and id. */
  overflowFilePath(kind: string, id: string): string;
  appendOverflow(path: string, text: string): void;
  /** The text when it fits, else its beginning with a pointer to a new file that has all of it. */
  capWithOverflow(text: string, kind: string, options: CapOptions): string;
}

export function initOverflowDir(folder: string): OverflowFiles {
  const overflowFilePath = (kind: string, id: string) => join(folder, `${pathSegment(`${kind}-${id}`)}.txt`);
  return {
    overflowFilePath,
    appendOverflow(path, text) {
      makeOwnerOnlyFolder(folder);
      appendFileSync(path, text, { mode: 0o600 });
    },
    capWithOverflow(text, kind, { limit, force = false }) {
      if (text.length <= limit && !force) return text;
      const path = overflowFilePath(kind, randomUUID());
      writeOwnerOnlyFile(path, text);
      return [cutText(text, limit), fullTextPointer(path)].filter((part) => part !== '').join('\n');
    },
  };
}

/** How words name the file that has the whole of a text. */
export function fullTextPointer(path: string): string {
  return `[full text: ${path}]`;
}
