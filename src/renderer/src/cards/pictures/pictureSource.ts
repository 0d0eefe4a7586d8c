import { CARD_PICTURE_HOST, servedNameIn } from '../../../../shared/cardMarkup/servedFiles.ts';
import { toBase64 } from '../../attachments/base64.ts';
import { DRAWING_SOURCE_PREFIX } from '../../frameRealm/limits.ts';
import type { ViewedPicture } from '../../state/cards/viewerSlice.ts';
import { facesOf } from './cardFace.ts';

/**
 * A picture as an address that holds all of it, so that it can be drawn on, copied and kept. Nothing when the home no
 * longer has it.
 */
export async function pictureSource({ src, drawing }: ViewedPicture): Promise<string | undefined> {
  const name = servedNameIn(src, CARD_PICTURE_HOST);
  if (name !== undefined) {
    const picture = await ambrovex.cards.picture(name);
    return picture ? `data:${picture.contentType};base64,${picture.data}` : undefined;
  }
  return drawing && src.startsWith(DRAWING_SOURCE_PREFIX) ? withFaces(src) : src;
}

/** A drawing that is shown as a picture loads nothing, so it carries its typefaces. */
async function withFaces(src: string): Promise<string> {
  const drawing = decodeURIComponent(src.slice(DRAWING_SOURCE_PREFIX.length));
  const faces = await facesOf(drawing);
  const inside = drawing.indexOf('>') + 1;
  if (faces === '' || inside === 0) return src;
  const whole = `${drawing.slice(0, inside)}<style>${faces}</style>${drawing.slice(inside)}`;
  return DRAWING_SOURCE_PREFIX + encodeURIComponent(whole);
}

export async function loadPicture(source: string): Promise<HTMLImageElement> {
  const picture = new Image();
  picture.src = source;
  await picture.decode();
  return picture;
}

/** The picture on a canvas, with whatever else is drawn over it, and never with a longer side than `most`. */
export async function drawnPicture(
  sources: readonly string[],
  background: string,
  most = Number.POSITIVE_INFINITY,
): Promise<HTMLCanvasElement> {
  const layers = await Promise.all(sources.map(loadPicture));
  const { naturalWidth = 1, naturalHeight = 1 } = layers[0] ?? {};
  const scale = Math.min(1, most / Math.max(naturalWidth, naturalHeight));
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(naturalWidth * scale));
  canvas.height = Math.max(1, Math.round(naturalHeight * scale));
  const context = canvas.getContext('2d');
  if (!context) throw new Error('This window can draw no picture.');
  context.fillStyle = background;
  context.fillRect(0, 0, canvas.width, canvas.height);
  for (const layer of layers) context.drawImage(layer, 0, 0, canvas.width, canvas.height);
  return canvas;
}

export function blobOf(canvas: HTMLCanvasElement, type: string): Promise<Blob> {
  return new Promise((resolve, reject) => {
    canvas.toBlob(
      (blob) => (blob ? resolve(blob) : reject(new Error('The picture is too large.'))),
      type,
      0.9,
    );
  });
}

export async function base64Of(blob: Blob): Promise<string> {
  return toBase64(new Uint8Array(await blob.arrayBuffer()));
}
