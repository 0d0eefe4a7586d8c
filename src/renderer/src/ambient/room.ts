import { parkMiller } from '../../../shared/stage/parkMiller.ts';

const SECONDS = 3.2;
/** The first sound comes back a moment later. */
const PREDELAY_S = 0.018;
/** How much darker each second of the echo is. */
const DARKENING = 0.9;

/** A room that gives sounds back, softly and from all sides. */
export function createRoom(context: BaseAudioContext): ConvolverNode {
  const { sampleRate } = context;
  const buffer = new AudioBuffer({
    numberOfChannels: 2,
    length: Math.ceil(SECONDS * sampleRate),
    sampleRate,
  });
  for (const channel of [0, 1]) {
    const random = parkMiller(4711 + channel);
    const samples = buffer.getChannelData(channel);
    let smooth = 0;
    for (let index = Math.ceil(PREDELAY_S * sampleRate); index < samples.length; index++) {
      const at = index / sampleRate;
      // A low pass whose edge sinks with time.
      const keep = Math.min(0.97, 0.45 + (DARKENING * at) / SECONDS / 1.8) ** (44_100 / sampleRate);
      smooth = keep * smooth + (1 - keep) * (random() * 2 - 1);
      samples[index] = smooth * Math.exp((-5.2 * at) / SECONDS) * Math.min(1, at / 0.05);
    }
  }
  // The browser brings every room to the same loudness.
  return new ConvolverNode(context, { buffer });
}
