import { Composer } from '../../../shared/ambient/composer.ts';
import type { CrewLevel, Style } from '../../../shared/ambient/style.ts';
import { AmbientMix } from './ambientMix.ts';

export interface Rendering {
  readonly seconds: number;
  readonly level: CrewLevel;
  readonly seed?: number;
  readonly sampleRate?: number;
}

/** Bars are made this long before they sound, as they are while somebody listens. */
const AHEAD_S = 4;

/** Plays a style as fast as this computer can, into a buffer. */
export async function renderMusic(
  style: Style,
  { seconds, level, seed = 1, sampleRate = 24_000 }: Rendering,
): Promise<AudioBuffer> {
  const context = new OfflineAudioContext({
    numberOfChannels: 2,
    length: Math.ceil(seconds * sampleRate),
    sampleRate,
  });
  const mix = new AmbientMix(context, style, context.destination);
  const composer = new Composer(style, seed);
  let next = 0;
  const fill = () => {
    const until = context.currentTime + 2 * AHEAD_S;
    while (next < Math.min(until, seconds)) next = mix.play(composer.bar(level), next);
  };
  for (let at = AHEAD_S; at < seconds; at += AHEAD_S) {
    void context.suspend(at).then(() => {
      fill();
      return context.resume();
    });
  }
  fill();
  const buffer = await context.startRendering();
  mix.end();
  return buffer;
}
