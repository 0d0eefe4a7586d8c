import { lstat } from 'node:fs/promises';
import { dirname, extname, join } from 'node:path';
import type { z } from 'zod';
import { pathSegment } from '../../core/common/pathSegment.ts';
import { RecordFile } from '../../core/common/recordFile.ts';
import {
  type SavedCardFile,
  type SavedCardFiles,
  type savedCardFileBatchSchema,
  savedCardFilesSchema,
} from '../../shared/cards/files.ts';

export type SavedBatch = z.infer<typeof savedCardFileBatchSchema>;

/** The system's shell, as far as a saved file needs it; both reject when the system could not. */
export interface SystemShell {
  openPath(path: string): Promise<void>;
  showItemInFolder(path: string): Promise<void>;
}

/** Files that would run when they are opened. The person sees where they lie and decides. */
const PROGRAM_ENDINGS: ReadonlySet<string> = new Set(
  'app appimage bat cmd com command deb desktop dmg exe hta jar js lnk msi pkg ps1 reg rpm run scr sh vbs workflow wsf'
    .split(' ')
    .map((ending) => `.${ending}`),
);

const NOTHING_SAVED: SavedCardFiles = { files: [], batch: null };

/** What was saved of each card on this computer, one record a card. */
export class SavedCardFileStore {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  read(cardId: string): SavedCardFiles {
    return this.#record(cardId).read();
  }

  /** A file saved again takes the place of what was noted of it. */
  remember(cardId: string, files: readonly SavedCardFile[], batch?: SavedBatch): void {
    const saved = this.read(cardId);
    const others = saved.files.filter(({ id }) => !files.some((file) => file.id === id));
    this.#record(cardId).write({ files: [...others, ...files], batch: batch ?? saved.batch });
  }

  /** Opens a saved file. One that is gone, or that something else now stands for, is missing. */
  async open(cardId: string, fileId: string, shell: SystemShell): Promise<'opened' | 'shown' | 'missing'> {
    const file = this.read(cardId).files.find(({ id }) => id === fileId);
    if (file === undefined || !(await isStillThere(file))) return 'missing';
    if (PROGRAM_ENDINGS.has(extname(file.path).toLowerCase())) {
      await shell.showItemInFolder(file.path);
      return 'shown';
    }
    await shell.openPath(file.path);
    return 'opened';
  }

  #record(cardId: string): RecordFile<SavedCardFiles> {
    return new RecordFile(
      join(this.#folder, `${pathSegment(cardId)}.json`),
      savedCardFilesSchema,
      NOTHING_SAVED,
    );
  }
}

/** Neither the file nor the folder of its batch may have become a link to somewhere else. */
async function isStillThere({ path, folder }: SavedCardFile): Promise<boolean> {
  try {
    const isFile = (await lstat(path)).isFile();
    return isFile && (folder === undefined || (await lstat(dirname(path))).isDirectory());
  } catch {
    return false;
  }
}
