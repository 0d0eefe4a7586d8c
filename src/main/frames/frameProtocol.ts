/*
 * Answers each address of the frame scheme with a document, a file or null. The host name decides
 * who answers: fixed hosts are matched whole and first, then mounts by the prefix of their host,
 * with the rest of the host as the mount's id. Mounted documents come from the registry, the
 * library and typefaces from disk, and what cards carry from the shell or, for recordings, also
 * from a local file. Names are checked against a pattern or a list of pins before disk or shell is
 * asked.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { HostFrameLib } from '../../core/host.ts';
import {
  CARD_DATA_HOST,
  CARD_MEDIA_HOST,
  CARD_PICTURE_HOST,
  CARD_TYPEFACE_HOST,
  parseCardDataFileName,
  parseCardMediaFileName,
  parseCardPictureFileName,
  parseCardTypefaceFileName,
} from '../../shared/cardMarkup/servedFiles.ts';
import type { CardMedia } from '../../shared/cards/files.ts';
import { parseUrl } from '../../shared/common/parseUrl.ts';
import { FRAME_LIB_HOST } from '../../shared/plugins/frameAddresses.ts';
import type { RequestDoor } from '../requestDoor.ts';
import type { AddressAnswer, AddressHandler, AddressRequest } from '../webview/webview.ts';
import {
  CARD_MOUNT_HOST_PREFIX,
  type FrameMountRegistry,
  PANEL_MOUNT_HOST_PREFIX,
  type ServedFrameDocument,
  TEMPLATE_MOUNT_HOST_PREFIX,
} from './frameMounts.ts';
import { fileOnDisk, type RangedFile, rangedAnswer } from './rangedAnswer.ts';
import { scriptHash } from './scriptHashes.ts';

const FONT_HOST = 'fonts';

export interface FrameHosts {
  readonly mounts: FrameMountRegistry;
  /** Reads what cards carry from whoever keeps it. */
  readonly shell: RequestDoor;
  readonly lib: HostFrameLib;
  /** Where the design kit's typefaces lie. */
  readonly fontsDir: string;
  /** The file of a recording that lies on this computer. */
  readonly localMedia?: (fileName: string) => string | undefined;
}

/**
 * The name is the path without its leading slash, still percent-encoded. Null means that nothing
 * is served there.
 */
type Serve = (name: string, request: AddressRequest) => Promise<AddressAnswer | null>;

/** Answers the addresses of frames: their documents and files, the library, and what cards carry. */
export function handleFrameProtocol(hosts: FrameHosts): AddressHandler {
  const { mounts, shell, fontsDir } = hosts;
  const byHost: Readonly<Record<string, Serve>> = {
    [FRAME_LIB_HOST]: (path) => libraryFile(hosts.lib, path),
    // The pattern allows neither a slash nor a percent sign, and no dot but the one of the ending,
    // so the joined path stays directly inside fontsDir.
    [FONT_HOST]: async (name) =>
      /^[\w-]+\.woff2$/.test(name) ? fileAnswer(join(fontsDir, name), 'font/woff2') : null,
    // The name is parsed before the dispatch, so one of the wrong form costs the shell no request.
    [CARD_PICTURE_HOST]: async (name) =>
      parseCardPictureFileName(name) ? wholeAsset(await shell.dispatch('amx:cards:picture', [name])) : null,
    [CARD_TYPEFACE_HOST]: async (name) =>
      parseCardTypefaceFileName(name) ? wholeAsset(await shell.dispatch('amx:cards:typeface', [name])) : null,
    [CARD_DATA_HOST]: async (name) =>
      parseCardDataFileName(name) ? wholeAsset(await shell.dispatch('amx:cards:data', [name])) : null,
    [CARD_MEDIA_HOST]: (name, request) => recording(hosts, name, request),
  };
  // A card or template has nothing but its document, at the empty path. A panel also serves its
  // own files, all of them as scripts.
  const byMount: Readonly<Record<string, (mountId: string, path: string) => AddressAnswer | null>> = {
    [CARD_MOUNT_HOST_PREFIX]: (id, path) => (path === '' ? documentAnswer(mounts.cardDocument(id)) : null),
    [TEMPLATE_MOUNT_HOST_PREFIX]: (id, path) => (path === '' ? documentAnswer(mounts.document(id)) : null),
    [PANEL_MOUNT_HOST_PREFIX]: (id, path) =>
      path === '' ? documentAnswer(mounts.panelDocument(id)) : moduleAnswer(mounts.panelFile(id, path)),
  };
  return async (request) => {
    // An address that can't be parsed gets an empty host, which matches no entry below and so ends
    // in null.
    const { hostname, pathname } = parseUrl(request.address) ?? { hostname: '', pathname: '' };
    const path = pathname.slice(1);
    // The own-property check keeps a host such as 'constructor' from finding what every object
    // inherits.
    if (Object.hasOwn(byHost, hostname)) return (await byHost[hostname]?.(path, request)) ?? null;
    for (const [prefix, serve] of Object.entries(byMount)) {
      // The host 'card-id-4' is served as the card mount 'id-4'.
      if (hostname.startsWith(prefix)) return serve(hostname.slice(prefix.length), path);
    }
    return null;
  };
}

/** A file whose bytes are no longer those of the build is not served. */
async function libraryFile({ dir, pins }: HostFrameLib, path: string): Promise<AddressAnswer | null> {
  // A path without a pin is never read from disk. The others are read and hashed at each request,
  // so a file that changes while the app runs stops being served.
  const pin = Object.hasOwn(pins, path) ? pins[path] : undefined;
  const bytes = pin && (await readFile(join(dir, path)).catch(() => undefined));
  return bytes && scriptHash(bytes) === pin ? moduleAnswer(bytes) : null;
}

async function recording(
  { localMedia, shell }: FrameHosts,
  name: string,
  request: AddressRequest,
): Promise<AddressAnswer | null> {
  const file = parseCardMediaFileName(name);
  if (file === undefined) return null;
  const path = localMedia?.(name);
  // A local path settles where the recording is read: if that file can't be had, the shell is not
  // asked instead.
  const found = path === undefined ? await keptRecording(shell, name) : await fileOnDisk(path);
  return found && rangedAnswer(found, file.contentType, request.headers.range);
}

/** A recording as the home hands it over, a piece at a time. */
async function keptRecording(shell: FrameHosts['shell'], name: string): Promise<RangedFile | null> {
  const pieceAt = async (offset: number) => {
    const piece = await shell.dispatch('amx:cards:media', [name, offset]);
    return piece && { size: piece.size, bytes: Buffer.from(piece.data, 'base64') };
  };
  // The first piece is fetched at once because it tells the size of the whole. It is kept for
  // reads at offset 0, which then need no second request.
  const first = await pieceAt(0);
  return (
    first && {
      size: first.size,
      // A later piece that the shell no longer has reads as zero bytes, not as an error.
      read: async (offset) => (offset === 0 ? first : await pieceAt(offset))?.bytes ?? Buffer.alloc(0),
    }
  );
}

async function fileAnswer(path: string, type: string): Promise<AddressAnswer | null> {
  const body = await readFile(path).catch(() => null);
  return body && { headers: { 'content-type': type }, body };
}

function wholeAsset(asset: CardMedia | null): AddressAnswer | null {
  return asset && { headers: { 'content-type': asset.contentType }, body: Buffer.from(asset.data, 'base64') };
}

function documentAnswer(document: ServedFrameDocument | undefined): AddressAnswer | null {
  if (document === undefined) return null;
  // The policy travels as a header, beside the markup it governs.
  const headers = { 'content-type': 'text/html; charset=utf-8', 'content-security-policy': document.csp };
  return { headers, body: document.body };
}

/**
 * Browsers refuse a module script that comes without a JavaScript content type.
 */
function moduleAnswer(bytes: Uint8Array | undefined): AddressAnswer | null {
  return bytes === undefined
    ? null
    : { headers: { 'content-type': 'text/javascript; charset=utf-8' }, body: bytes };
}
