/*
 * Takes files from the picker, a drop or a paste, sorts them into pictures, text, paths, folders
 * and notices, and hands them to the field's destination. Picked files go straight to the sorting.
 * Given files first stand as pending in the intake store and are then read one after another, so
 * cancelling an entry there drops its file. Neither way does anything while the destination
 * doesn't accept files.
 */
import { attachmentReady, designImage } from '../../../shared/i18n/messages.ts';
import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import type { FileDestination } from './fileDestination.ts';
import { addPending, announce, cancelPending, isPending } from './intakeStore.ts';
import { type ReadFile, readChosenFile, readGivenFile, readPlace, shortName } from './readFile.ts';

/**
 * Shared by all fields, so two drops never get the same id, even when they land in different
 * places.
 */
let given = 0;

/** Opens the picker, and adds what the person chose in it. */
export async function pickFiles(
  destination: FileDestination,
  files: Pick<SteerwrightApi['files'], 'choose'>,
): Promise<void> {
  if (!destination.accepts) return;
  try {
    const chosen = await files.choose();
    addTo(destination, chosen?.map(readChosenFile) ?? []);
  } catch {
    destination.notice('file-unreadable');
  }
}

/** Adds dropped or pasted files, in their order. */
export async function giveFiles(
  destination: FileDestination,
  files: readonly File[],
  { placeOf }: Pick<SteerwrightApi['files'], 'placeOf'>,
): Promise<void> {
  const { accepts, key, takesPaths } = destination;
  if (!accepts) return;
  const waiting = files.map((file) => ({ id: nextId(), name: shortName(file.name) || designImage(), file }));
  addPending(
    key,
    waiting.map(({ id, name }) => ({ id, name })),
  );
  const paths: ReadFile[] = [];
  for (const { id, name, file } of waiting) {
    // Cancelled while the files before it were read, so it isn't read at all.
    if (!isPending(key, id)) continue;
    const read = await judge(file, takesPaths, placeOf);
    // Asked again, since the person can cancel during the read; what was read is then dropped.
    if (!isPending(key, id)) continue;
    cancelPending(key, id);
    if (read.kind === 'path') {
      // Held back for a single insertion at the end: of a picture, a path, a text and a path, both
      // paths go in last, together.
      paths.push(read);
      continue;
    }
    addTo(destination, [read]);
    if (read.kind === 'picture' || read.kind === 'text') announce(key, attachmentReady({ name }));
  }
  addTo(destination, paths);
}

async function judge(
  file: File,
  takesPaths: boolean,
  placeOf: SteerwrightApi['files']['placeOf'],
): Promise<ReadFile> {
  // A folder can't be read either: what it is, only its place tells.
  const read = await readGivenFile(file).catch(() => UNREADABLE);
  if (read && read !== UNREADABLE) return read;
  if (!takesPaths) return { kind: 'notice', notice: 'file-other-mac' };
  const place = await placeOf(file).catch(() => undefined);
  // A regular file that failed to read stays unreadable even when its place is known. Anything
  // else, such as a folder, goes on by its place.
  if (!place || (read === UNREADABLE && place.kind === 'regular')) return UNREADABLE;
  return readPlace(place);
}

const UNREADABLE: ReadFile = { kind: 'notice', notice: 'file-unreadable' };

function nextId(): string {
  given += 1;
  return `file-${given}`;
}

function addTo(destination: FileDestination, files: readonly ReadFile[]): void {
  const { takesPaths, offerFolder, notice } = destination;
  const paths: string[] = [];
  for (const file of files) {
    switch (file.kind) {
      case 'picture':
        destination.applyImages([file.picture]);
        break;
      case 'text':
        destination.applyText(file.file);
        break;
      case 'path':
        if (takesPaths) paths.push(file.path);
        else notice('file-other-mac');
        break;
      case 'folder':
        if (!takesPaths) notice('file-other-mac');
        else if (offerFolder) offerFolder(file.path);
        else notice('file-folder');
        break;
      case 'notice':
        notice(file.notice);
        break;
    }
  }
  if (paths.length > 0) destination.insertPaths(paths);
}
