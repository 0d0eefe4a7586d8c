import { toBase64 } from '../attachments/base64.ts';

/** A shorter hold of the key was no dictation. */
export const MIN_CLIP_SECONDS = 0.4;
const SILENT_BELOW = 0.006;

/** How loud samples are on average. */
export function loudnessOf(samples: Float32Array): number {
  if (samples.length === 0) return 0;
  return Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length);
}

export function isAudioSilent(samples: Float32Array, threshold = SILENT_BELOW): boolean {
  return loudnessOf(samples) < threshold;
}

/** What the model writes for noise, without case and punctuation. */
const STOCK_PHRASES: ReadonlySet<string> = new Set([
  '',
  'bye',
  'bye bye',
  'blank audio',
  'music',
  'please subscribe',
  'silence',
  'so',
  'subtitles by the amara org community',
  'thank you',
  'thank you for watching',
  'thank you so much for watching',
  'thank you very much',
  'thanks',
  'thanks for watching',
  'you',
]);

/** Whether the whole of it is such a phrase. One that only holds such words is what somebody said. */
export function isLikelyHallucination(transcript: string): boolean {
  const words = transcript
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
  return STOCK_PHRASES.has(words);
}

/** The samples as the recogniser takes them: 16 bits each, the low byte first, as base64. */
export function clipText(samples: Float32Array): string {
  const bytes = new DataView(new ArrayBuffer(samples.length * 2));
  for (const [index, sample] of samples.entries()) {
    const whole = Math.round(Math.max(-1, Math.min(1, sample)) * 0x7fff);
    bytes.setInt16(index * 2, whole, true);
  }
  return toBase64(new Uint8Array(bytes.buffer));
}
