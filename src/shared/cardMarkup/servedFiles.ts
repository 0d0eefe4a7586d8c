/** The scheme under which the app serves the documents and files of frames. */
export const APP_FRAME_SCHEME = 'app-frame';

export const CARD_PICTURE_HOST = 'images';
export const CARD_MEDIA_HOST = 'media';
export const CARD_TYPEFACE_HOST = 'typefaces';
export const CARD_DATA_HOST = 'data';

export const CARD_PICTURE_TYPES = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
} as const;
export const CARD_MEDIA_TYPES = { mp4: 'video/mp4', gif: 'image/gif' } as const;
export const CARD_TYPEFACE_TYPES = { woff2: 'font/woff2', woff: 'font/woff' } as const;
export const CARD_LOG_TYPES = { log: 'text/plain; charset=utf-8', txt: 'text/plain; charset=utf-8' } as const;
export const CARD_DATA_TYPE = 'application/json';

/** A file that the home keeps for a card, as its served name tells it. */
export interface CardFile {
  readonly taskId: string;
  readonly fileName: string;
  readonly contentType: string;
}

export interface CardMediaFile extends CardFile {
  readonly kind: keyof typeof CARD_MEDIA_TYPES;
}

/** The task that made the file, 32 digits that no other copy has, and what kind of file it is. */
const SERVED_NAME = /^([A-Za-z0-9](?:[A-Za-z0-9_-]*[A-Za-z0-9])?)-[0-9a-f]{32}\.([a-z0-9]+)$/;

export function parseCardPictureFileName(name: string): CardFile | undefined {
  return servedFile(name, CARD_PICTURE_TYPES);
}

export function parseCardMediaFileName(name: string): CardMediaFile | undefined {
  return servedFile(name, CARD_MEDIA_TYPES);
}

export function parseCardTypefaceFileName(name: string): CardFile | undefined {
  return servedFile(name, CARD_TYPEFACE_TYPES);
}

export function parseCardDataFileName(name: string): CardFile | undefined {
  return servedFile(name, { json: CARD_DATA_TYPE });
}

// Waits for the logs that cards show.
export function parseCardLogFileName(name: string): CardFile | undefined {
  return servedFile(name, CARD_LOG_TYPES);
}

/** The address under which a card's body names one of its files. */
export function cardFileAddress(host: string, fileName: string): string {
  return `${APP_FRAME_SCHEME}://${host}/${fileName}`;
}

/** The name of the file that an address of that host serves; nothing for any other address. */
export function servedNameIn(address: string, host: string): string | undefined {
  const prefix = cardFileAddress(host, '');
  return address.startsWith(prefix) ? address.slice(prefix.length) : undefined;
}

/** The data files that a body refers to, each once, in the order in which they first appear. */
export function cardDataNames(body: string): readonly string[] {
  return cardFileNames(body, CARD_DATA_HOST).filter((name) => parseCardDataFileName(name) !== undefined);
}

/** What a body names under a host's addresses, each once, in the order in which it first appears. */
export function cardFileNames(body: string, host: string): readonly string[] {
  const named = body
    .split(cardFileAddress(host, ''))
    .slice(1)
    .map((after) => after.split(/["'\s>);]/, 1)[0] ?? '');
  return [...new Set(named)];
}

function servedFile<Kind extends string>(
  name: string,
  types: Readonly<Record<Kind, string>>,
): (CardFile & { readonly kind: Kind }) | undefined {
  const [, taskId, extension] = SERVED_NAME.exec(name) ?? [];
  if (taskId === undefined || extension === undefined || !isKindOf(types, extension)) return undefined;
  return { taskId, fileName: name, kind: extension, contentType: types[extension] };
}

function isKindOf<Kind extends string>(types: Readonly<Record<Kind, string>>, name: string): name is Kind {
  return Object.hasOwn(types, name);
}
