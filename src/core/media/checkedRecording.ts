/*
 * Checks a recording in stages: what its bytes state, whether the poster has the same shape, and
 * what a player then reports. The probe comes last, so a file that the earlier checks refuse is
 * never played. Each failure is thrown as an error worded for the author, and the result carries
 * the played facts, not the stated ones.
 */
import { CARD_MEDIA_TYPES } from '../../shared/cardMarkup/servedFiles.ts';
import { isGif, readDemoGif } from './demoGif.ts';
import { readDemoVideo } from './demoVideo.ts';
import { type MediaProbe, probeAgrees, type RecordingFacts } from './mediaProbe.ts';
import type { Picture } from './picture.ts';

export interface Recording extends RecordingFacts {
  readonly kind: 'mp4' | 'gif';
}

/** What a recording is once it has really been played. One that can't be shown is refused, in words for its author. */
export async function checkedRecording(
  source: string,
  bytes: Uint8Array,
  poster: Picture,
  probe: MediaProbe | undefined,
): Promise<Recording> {
  // Whatever isn't a GIF goes to the MP4 reader, which then refuses files of other kinds.
  const kind = isGif(bytes) ? 'gif' : 'mp4';
  const stated = kind === 'gif' ? readDemoGif(bytes) : readDemoVideo(bytes);
  if ('refused' in stated) throw new Error(`${source} ${stated.refused}`);
  const { width, height, durationMs } = stated;
  if (!hasShapeOf(poster, stated)) {
    throw new Error(
      `its poster is ${poster.width} × ${poster.height}, which is not the shape of ${source} (${width} × ${height}): take the poster from the recording`,
    );
  }
  const played = await play(source, { bytes, contentType: CARD_MEDIA_TYPES[kind] }, probe);
  if (!probeAgrees(stated, played)) {
    throw new Error(
      `${source} plays as ${played.width} × ${played.height} for ${played.durationMs} ms, but states ${width} × ${height} and ${durationMs} ms: save it anew`,
    );
  }
  return { ...played, kind };
}

async function play(
  source: string,
  file: Parameters<MediaProbe>[0],
  probe: MediaProbe | undefined,
): Promise<RecordingFacts> {
  if (probe === undefined) {
    throw new Error(
      `${source} can't be checked, since this computer has nothing that plays recordings: show pictures`,
    );
  }
  try {
    return await probe(file);
  } catch (error) {
    // The probe's own error goes to the log, since the one thrown next holds just advice.
    console.error('[cards] a recording could not be played:', error);
    throw new Error(`${source} can't be played: save it as an MP4 with H.264 video, or show pictures`);
  }
}

/** How far the sides of a poster may be off the recording's ratio, which whole pixels can't always keep. */
const SHAPE_OFF = 0.02;

function hasShapeOf(poster: Picture, { width, height }: RecordingFacts): boolean {
  // A 320 × 181 poster for a 640 × 360 recording gives 115,200 / 115,840, about 0.0055 off 1, and
  // passes; 320 × 200 is 0.1 off and fails.
  return Math.abs((poster.width * height) / (poster.height * width) - 1) <= SHAPE_OFF;
}
