/*
 * Sorts the files named for a message into what it can carry itself, as pictures or text, and what
 * it can only point to by path. The files are read one after another, so each list keeps the given
 * order, and a single unreadable one ends the whole call with a usage error.
 */
import { realpath } from 'node:fs/promises';
import { InvalidUseError } from '../../axi/commandLine.ts';
import { importChosenFile } from '../../core/attachments/chosenFiles.ts';
import { PASTED_FILE_MAX_BYTES, type PastedFile, type TurnImage } from '../../shared/records/attachment.ts';

/** Pictures and texts go along as they do from the composer; of anything else the message names the place. */
export async function attachedFiles(paths: readonly string[]) {
  const images: TurnImage[] = [];
  const files: PastedFile[] = [];
  const named: string[] = [];
  for (const given of paths) {
    const path = await realpath(given).catch(() => given);
    const read = await importChosenFile(path);
    if (read.kind === 'image') {
      images.push({ name: read.name, mimeType: read.mimeType, data: read.data });
    } else if (read.kind === 'text') {
      const bytes = Buffer.from(read.data, 'base64');
      // The limit counts decoded bytes, not base64 characters, and a text of exactly that size
      // still goes along.
      if (bytes.length > PASTED_FILE_MAX_BYTES) named.push(path);
      else files.push({ name: read.name, text: bytes.toString('utf8') });
    } else if (read.kind === 'unsupported' || read.kind === 'too-big') named.push(path);
    else if (read.kind === 'folder') named.push(path);
    else throw new InvalidUseError(`${given} can't be read`);
  }
  // Empty lists are left out of the result, except paths, which is there even when empty.
  return {
    paths: named,
    ...(images.length > 0 && { images }),
    ...(files.length > 0 && { files }),
  };
}
