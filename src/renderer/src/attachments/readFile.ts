import { cutText } from '../../../shared/common/cutText.ts';
import { PICTURE_TYPE_BYTES, pictureTypeOf } from '../../../shared/common/pictureType.ts';
import {
  ATTACHMENT_MAX_BYTES,
  type ChosenFile,
  type DroppedPath,
  FILE_NAME_MAX_CHARS,
  type ImageType,
  type PastedFile,
} from '../../../shared/records/attachment.ts';
import { fromBase64, toBase64 } from './base64.ts';
import type { FileNotice, HeldPicture } from './fileDestination.ts';

/** What a file turns out to be for a message. */
export type ReadFile =
  | { readonly kind: 'picture'; readonly picture: HeldPicture }
  | { readonly kind: 'text'; readonly file: PastedFile }
  /** Neither picture nor text: only its place can be told. */
  | { readonly kind: 'path'; readonly path: string }
  | { readonly kind: 'folder'; readonly path: string }
  | { readonly kind: 'notice'; readonly notice: FileNotice };

/** How much of a file that is too big to read tells whether it is a text. */
const SAMPLE_BYTES = 4_096;

let pictures = 0;

/** What a file that the picker brought back becomes. */
export function readChosenFile(chosen: ChosenFile): ReadFile {
  const { name } = chosen;
  switch (chosen.kind) {
    case 'image':
      return heldPicture(name, chosen.mimeType, chosen.data);
    case 'text':
      return textFile(name, fromBase64(chosen.data)) ?? told('file-unreadable');
    case 'unsupported':
      return { kind: 'path', path: chosen.path };
    case 'too-big':
      return told(chosen.image ? 'picture-too-big' : 'file-too-big');
    case 'folder':
      return told('file-folder');
    case 'shortcut':
      return told('file-shortcut');
    case 'unreadable':
      return told('file-unreadable');
  }
}

/**
 * What a dropped or pasted file becomes, by its bytes; undefined for one that is neither picture nor text, which is
 * never read in full. Fails where it can't be read.
 */
export async function readGivenFile(file: File): Promise<ReadFile | undefined> {
  const sample = await bytesOf(file.slice(0, SAMPLE_BYTES));
  const mimeType = pictureTypeOf(sample.subarray(0, PICTURE_TYPE_BYTES));
  if (!mimeType && decoded(sample, file.size > sample.length) === undefined) return undefined;
  if (file.size > ATTACHMENT_MAX_BYTES) return told(mimeType ? 'picture-too-big' : 'file-too-big');
  const bytes = await bytesOf(file);
  return mimeType ? heldPicture(file.name, mimeType, toBase64(bytes)) : textFile(file.name, bytes);
}

/** What the place of a file says that it is. */
export function readPlace(place: DroppedPath): ReadFile {
  switch (place.kind) {
    case 'regular':
      return { kind: 'path', path: place.path };
    case 'folder':
      return place.path === undefined ? told('file-folder') : { kind: 'folder', path: place.path };
    case 'shortcut':
      return told('file-shortcut');
    case 'no-path':
      return told('file-not-local');
    case 'other':
      return told('file-unreadable');
  }
}

async function bytesOf(file: Blob): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await file.arrayBuffer());
}

function textFile(name: string, bytes: Uint8Array<ArrayBuffer>): ReadFile | undefined {
  const text = decoded(bytes, false);
  return text === undefined ? undefined : { kind: 'text', file: { name: shortName(name), text } };
}

/** The bytes as UTF-8, or nothing where they are something else; of a text that goes on, the end may be torn. */
function decoded(bytes: Uint8Array<ArrayBuffer>, goesOn: boolean): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: goesOn });
  } catch {
    return undefined;
  }
}

function heldPicture(name: string, mimeType: ImageType, data: string): ReadFile {
  pictures += 1;
  const preview = `data:${mimeType};base64,${data}`;
  return {
    kind: 'picture',
    picture: { id: `picture-${pictures}`, name: shortName(name), preview, mimeType, data },
  };
}

/** A name as a message may carry it. */
export function shortName(name: string): string {
  return cutText(name, FILE_NAME_MAX_CHARS);
}

function told(notice: FileNotice): ReadFile {
  return { kind: 'notice', notice };
}
