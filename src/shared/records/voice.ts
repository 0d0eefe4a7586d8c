import { z } from 'zod';

/** How many samples a second a clip has on its way to the recogniser. */
export const VOICE_SAMPLE_RATE = 16_000;
/** The longest dictation, in seconds. */
export const CLIP_MAX_SECONDS = 180;
/** Two bytes a sample, as base64. */
export const CLIP_MAX_CHARS = Math.ceil((CLIP_MAX_SECONDS * VOICE_SAMPLE_RATE * 2 * 4) / 3) + 4;

/** A file of the speech model, as a release pins it. */
export interface SpeechModelFile {
  readonly path: string;
  readonly bytes: number;
  /** In hexadecimal. */
  readonly sha256: string;
}

/** The speech model that a release brings dictation with. A build without one takes no dictation. */
export interface SpeechModelPins {
  /** The address of its repository; each file lies there under `resolve`, the revision and its path. */
  readonly repo: string;
  readonly revision: string;
  readonly encoder: SpeechModelFile;
  readonly decoder: SpeechModelFile;
  readonly tokens: SpeechModelFile;
}

export const speechModelStateSchema = z.object({
  /** "none" in a build that has no dictation. */
  model: z.enum(['none', 'missing', 'ready']),
  /** How much a download would fetch. */
  bytes: z.number(),
});
export type SpeechModelState = z.infer<typeof speechModelStateSchema>;

/** What the window's keyboard does that dictation goes by: a modifier by its place, and that any other key was pressed. */
export const voiceKeySchema = z.object({ code: z.string().nullable(), down: z.boolean() });
export type VoiceKey = z.infer<typeof voiceKeySchema>;
