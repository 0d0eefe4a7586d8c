/*
 * Carries files and pictures of cards from the home, which answers through `shell`, to the
 * downloads folder, and opens what was saved. Files arrive as base64 pieces that flow through a
 * generator straight into `saveInto`; the finished file is marked and then remembered in `saved`,
 * which later requests to list or open it read. Pictures come in one answer or from the page
 * itself, and are not remembered.
 */
import { rm } from 'node:fs/promises';
import { extname } from 'node:path';
import type { PictureSaveSource, SavedCardFile } from '../../shared/cards/files.ts';
import { downloadIncomplete, downloadPictureGone } from '../../shared/i18n/messages.ts';
import type { RequestDoor } from '../requestDoor.ts';
import { markDownload } from './downloadMark.ts';
import { makeFreeFolder, saveInto } from './downloads.ts';
import { hostHandlers } from './hostHandlers.ts';
import type { SavedCardFileStore, SystemShell } from './savedCardFiles.ts';

export interface CardFileHandlersOptions {
  readonly shell: RequestDoor;
  readonly saved: SavedCardFileStore;
  readonly system: SystemShell;
  /**
   * Asked anew for each save, so a folder that changes in between is followed.
   */
  readonly downloads: () => Promise<string>;
}

const PICTURE_ENDINGS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/svg+xml': 'svg',
};

/** Saves what cards carry into the person's downloads, and opens it from there. */
export function cardFileHandlers(options: CardFileHandlersOptions) {
  const { shell, saved, system, downloads } = options;

  const saveCardFile = async (folder: string, cardId: string, fileId: string): Promise<SavedCardFile> => {
    // Only the first piece has been read here. The others are fetched while `saveInto` writes, so
    // an error from the home surfaces there.
    const { name, pieces } = await readCardFile(shell, cardId, fileId);
    const file = await saveInto(folder, name, pieces);
    // The mark needs the path that was really used: a second `report.txt` lies at `report
    // (2).txt`.
    await markDownload(file.path);
    return { id: fileId, ...file };
  };

  return hostHandlers({
    'amx:cards:save-file': async (_window, cardId, fileId) => {
      const file = await saveCardFile(await downloads(), cardId, fileId);
      saved.remember(cardId, [file]);
      return file;
    },
    'amx:cards:save-files': async (_window, cardId, fileIds, name) => {
      const folder = await makeFreeFolder(await downloads(), name);
      const files: SavedCardFile[] = [];
      try {
        // One after another, so the files keep the order of `fileIds` and names that collide are
        // settled in that order.
        for (const fileId of fileIds) {
          files.push({ ...(await saveCardFile(folder.path, cardId, fileId)), folder: folder.savedAs });
        }
      } catch (error) {
        // All or nothing: files already saved go with the folder. `remember` has not run yet, so
        // what was known of the card before stays as it was.
        await rm(folder.path, { recursive: true, force: true });
        throw error;
      }
      const batch = { ...folder, ids: fileIds };
      saved.remember(cardId, files, batch);
      return batch;
    },
    'amx:cards:save-picture': async (_window, name, source) => {
      const { ending, bytes } = await readPicture(shell, source);
      const file = await saveInto(await downloads(), `${name}.${ending}`, [bytes]);
      await markDownload(file.path);
      return file;
    },
    'amx:cards:saved-files': (_window, cardId) => saved.read(cardId),
    'amx:cards:open-saved-file': async (_window, cardId, fileId) => ({
      outcome: await saved.open(cardId, fileId, system),
    }),
  });
}

/** A card's file in pieces, so that a large one never passes through whole. Its name comes with the first. */
async function readCardFile(shell: RequestDoor, cardId: string, fileId: string) {
  // `offset` counts decoded bytes, not characters of base64.
  const pieceAt = async (offset: number) => {
    const { name, data, last } = await shell.dispatch('amx:cards:file', [cardId, fileId, offset]);
    const bytes = Buffer.from(data, 'base64');
    // Asked again at the same place, it would answer the same for ever.
    if (bytes.length === 0 && !last) throw new Error(downloadIncomplete());
    return { name, bytes, last };
  };
  // Fetched ahead of the generator, because the name is needed before the first byte can be
  // written. The generator then starts with this piece instead of asking for it twice.
  const first = await pieceAt(0);
  async function* pieces() {
    let offset = 0;
    // The body moves `offset` on before the loop's step asks again. With pieces of 4 bytes, a file
    // of 13 is asked for at 0, 4, 8 and 12. An empty file is one empty piece that is also the
    // last.
    for (let piece = first; ; piece = await pieceAt(offset)) {
      yield piece.bytes;
      if (piece.last) return;
      offset += piece.bytes.length;
    }
  }
  return { name: first.name, pieces: pieces() };
}

async function readPicture(shell: RequestDoor, source: PictureSaveSource) {
  if (source.kind === 'drawn') {
    // The page sent the bytes along, so the home isn't asked. A type that the table lacks gets the
    // ending `png`; its bytes stay as they are.
    return { ending: PICTURE_ENDINGS[source.mimeType] ?? 'png', bytes: Buffer.from(source.data, 'base64') };
  }
  const picture = await shell.dispatch('amx:cards:picture', [source.name]);
  if (picture === null) throw new Error(downloadPictureGone());
  // `extname` answers with the dot, `.png`, and the caller adds its own.
  return { ending: extname(source.name).slice(1), bytes: Buffer.from(picture.data, 'base64') };
}
