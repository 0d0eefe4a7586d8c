import { open, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  CARD_MEDIA_HOST,
  CARD_PICTURE_HOST,
  type CardFile,
  cardFileNames,
  parseCardDataFileName,
  parseCardMediaFileName,
  parseCardPictureFileName,
} from '../../shared/cardMarkup/servedFiles.ts';
import { CARD_MEDIA_PIECE_BYTES, type CardMedia, type CardMediaPiece } from '../../shared/cards/files.ts';
import { type AppPaths, crewmateCardPicturesDir } from '../common/paths.ts';
import { unlessMissing } from '../common/unlessMissing.ts';

/** The app's copies of what crewmates' cards show, read for whoever draws the cards. */
export class KeptCardFiles {
  readonly #paths: AppPaths;

  constructor(paths: AppPaths) {
    this.#paths = paths;
  }

  /** Where the pictures and the recordings lie that a card's body shows. */
  filesIn(body: string): { readonly pictures: readonly string[]; readonly recordings: readonly string[] } {
    const files = (host: string, parse: (name: string) => CardFile | undefined) =>
      cardFileNames(body, host).flatMap((name) => {
        const file = parse(name);
        return file ? this.#pathOf(file) : [];
      });
    return {
      pictures: files(CARD_PICTURE_HOST, parseCardPictureFileName),
      recordings: files(CARD_MEDIA_HOST, parseCardMediaFileName),
    };
  }

  /** Answers null for a picture that is no longer there. */
  async picture(name: string): Promise<CardMedia | null> {
    return this.#whole(parseCardPictureFileName(name) ?? refuse(name));
  }

  /** The same for a data file. */
  async data(name: string): Promise<CardMedia | null> {
    return this.#whole(parseCardDataFileName(name) ?? refuse(name));
  }

  /** A recording's piece from this byte on; null for a recording that is no longer there. */
  async mediaPiece(name: string, from = 0): Promise<CardMediaPiece | null> {
    const file = parseCardMediaFileName(name) ?? refuse(name);
    const recording = await unlessMissing(open(this.#pathOf(file)));
    if (recording === undefined) return null;
    try {
      const { size } = await recording.stat();
      const room = Buffer.alloc(Math.max(0, Math.min(CARD_MEDIA_PIECE_BYTES, size - from)));
      const { bytesRead } = await recording.read(room, 0, room.length, from);
      const data = room.subarray(0, bytesRead).toString('base64');
      return { contentType: file.contentType, data, size };
    } finally {
      await recording.close();
    }
  }

  async #whole(file: CardFile): Promise<CardMedia | null> {
    const bytes = await unlessMissing(readFile(this.#pathOf(file)));
    return bytes ? { contentType: file.contentType, data: bytes.toString('base64') } : null;
  }

  #pathOf({ taskId, fileName }: CardFile): string {
    return join(crewmateCardPicturesDir(this.#paths, taskId), fileName);
  }
}

function refuse(name: string): never {
  throw new Error(`"${name}" names no file of a card.`);
}
