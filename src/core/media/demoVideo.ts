import { readMovie } from './boxes.ts';
import { type RefusedMedia, readMedia, refuseMedia } from './mediaBytes.ts';

/** What an MP4 states of itself. */
export interface DemoVideo {
  readonly width: number;
  readonly height: number;
  readonly durationMs: number;
}

/** Reads a recording in the form of an MP4 by its boxes; whether it plays, a player has to tell. */
export function readDemoVideo(bytes: Uint8Array): DemoVideo | RefusedMedia {
  return readMedia(bytes, 'is not a structurally valid MP4: it ends within one of its boxes', (file) => {
    const { durationMs, tracks } = readMovie(
      file,
      'is no MP4 that states its length: save it as a plain MP4 file',
    );
    const picture = tracks.find(({ kind }) => kind === 'vide');
    if (picture === undefined || picture.width === 0 || picture.height === 0) {
      return refuseMedia('holds no moving picture');
    }
    return { width: picture.width, height: picture.height, durationMs };
  });
}
