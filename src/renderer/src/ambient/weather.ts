/*
 * Plays rain, wind and sea as looped noise that is filtered, scaled and run on the note stage.
 * `startWeather` sets up a separate chain for each kind that the style asks for. Each chain takes
 * its noise from `loop`, which has a fill function write the samples and then blends the end into
 * the beginning. Slow oscillators, led into filter frequencies and gains, make wind and sea swell
 * without a timer.
 */
import type { Style } from '../../../shared/ambient/style.ts';
import { parkMiller } from '../../../shared/stage/parkMiller.ts';
import type { NoteStage } from './noteStage.ts';

const LOOP_S = 9;
/** Until the page lets go of the music. */
const FOREVER_S = 10 * 365 * 24 * 3600;
const LOUDEST = { rain: 0.07, wind: 0.07, sea: 0.05 } as const;
const DROPS_PER_SECOND = 26;

/** Rain, wind and sea, from their beginning until the stage ends. */
export function startWeather(
  stage: NoteStage,
  { rain = 0, wind = 0, sea = false }: Pick<Style, 'rain' | 'wind' | 'sea'>,
  start: number,
  destination: AudioNode,
): void {
  // An amount of zero makes no nodes at all, rather than a silent chain that would run as long as
  // the music.
  if (rain > 0) startRain(stage, rain, start, destination);
  if (wind > 0) startWind(stage, wind, start, destination);
  if (sea) startSea(stage, start, destination);
}

function startRain(stage: NoteStage, amount: number, start: number, destination: AudioNode): void {
  const { context } = stage;
  const source = loop(context, rainSamples);
  const filter = new BiquadFilterNode(context, { type: 'lowpass', frequency: 6500 });
  const loudness = new GainNode(context, { gain: LOUDEST.rain * amount });
  source.connect(filter).connect(loudness).connect(destination);
  stage.run([source], [filter, loudness], start, start + FOREVER_S);
}

/** It rises and falls in its own time, and so does its pitch. */
function startWind(stage: NoteStage, amount: number, start: number, destination: AudioNode): void {
  const { context } = stage;
  const source = loop(context, brownSamples);
  const filter = new BiquadFilterNode(context, { type: 'bandpass', frequency: 420, Q: 0.9 });
  const loudness = new GainNode(context, { gain: LOUDEST.wind * amount * 1.8 });
  const gust = new OscillatorNode(context, { frequency: 0.061 });
  const gustPitch = new GainNode(context, { gain: 190 });
  const breath = new OscillatorNode(context, { frequency: 0.083 });
  const breathDepth = new GainNode(context, { gain: LOUDEST.wind * amount * 0.9 });
  // A signal led into a parameter is added to the parameter's own value: 420 Hz swings by 190,
  // from 230 to 610 Hz, about once in 16 seconds.
  gust.connect(gustPitch).connect(filter.frequency);
  // With an amount of 1 the gain of 0.126 swings by 0.063, so it stays between 0.063 and 0.189 and
  // the wind never falls silent. Both parts scale with the amount, which keeps this so for smaller
  // ones.
  breath.connect(breathDepth).connect(loudness.gain);
  source.connect(filter).connect(loudness).connect(destination);
  // The oscillators are sources too: the stage starts just what is listed here, and one left out
  // would never move its parameter.
  stage.run([gust, breath, source], [filter, loudness, gustPitch, breathDepth], start, start + FOREVER_S);
}

/** Waves that run up a beach and back. */
function startSea(stage: NoteStage, start: number, destination: AudioNode): void {
  const { context } = stage;
  const source = loop(context, brownSamples);
  const filter = new BiquadFilterNode(context, { type: 'lowpass', frequency: 620 });
  const loudness = new GainNode(context, { gain: LOUDEST.sea });
  const wave = new OscillatorNode(context, { frequency: 0.095 });
  const waveDepth = new GainNode(context, { gain: LOUDEST.sea * 0.8 });
  const wavePitch = new GainNode(context, { gain: 380 });
  // One wave drives both loudness and pitch, so the sea is brightest when it is loudest: the gain
  // runs from 0.01 to 0.09 while the filter's edge runs from 240 to 1000 Hz.
  wave.connect(waveDepth).connect(loudness.gain);
  wave.connect(wavePitch).connect(filter.frequency);
  source.connect(filter).connect(loudness).connect(destination);
  stage.run([wave, source], [filter, loudness, waveDepth, wavePitch], start, start + FOREVER_S);
}

type Fill = (samples: Float32Array, random: () => number, sampleRate: number) => void;

/** Noise that begins anew without a seam, another one in each ear. */
function loop(context: BaseAudioContext, fill: Fill): AudioBufferSourceNode {
  const { sampleRate } = context;
  const length = Math.ceil(LOOP_S * sampleRate);
  const seam = Math.ceil(0.5 * sampleRate);
  const buffer = new AudioBuffer({ numberOfChannels: 2, length, sampleRate });
  for (const channel of [0, 1]) {
    // The noise is made half a second longer than the loop, so that there is something that truly
    // follows on from its last sample.
    const longer = new Float32Array(length + seam);
    fill(longer, parkMiller(97 + channel), sampleRate);
    const samples = buffer.getChannelData(channel);
    samples.set(longer.subarray(0, length));
    for (let index = 0; index < seam; index++) {
      // At index 0 the sample is `longer[length]`, the natural successor of the loop's last one.
      // By the end of the seam the loop's own beginning has taken over. The squares of sine and
      // cosine add up to 1, which keeps the power of unrelated noise even throughout.
      const share = (index / seam) * (Math.PI / 2);
      samples[index] =
        (longer[index] ?? 0) * Math.sin(share) + (longer[length + index] ?? 0) * Math.cos(share);
    }
  }
  return new AudioBufferSourceNode(context, { buffer, loop: true });
}

function brownSamples(samples: Float32Array, random: () => number): void {
  let value = 0;
  for (const index of samples.keys()) {
    // The factor below 1 keeps the sum from wandering off: with steps of at most 0.17 it can't
    // pass 0.17 / 0.015, about 11.3.
    value = 0.985 * value + 0.17 * (random() * 2 - 1);
    samples[index] = value;
  }
}

/** A hiss, and single drops in front of it. */
function rainSamples(samples: Float32Array, random: () => number, sampleRate: number): void {
  for (const index of samples.keys()) samples[index] = (random() * 2 - 1) * 0.35;
  // The seam gets its drops too: 9.5 seconds make 247 of them.
  const drops = (samples.length / sampleRate) * DROPS_PER_SECOND;
  for (let drop = 0; drop < drops; drop++) {
    const from = Math.floor(random() * samples.length);
    const pitch = 900 + 2600 * random();
    // The cube makes loud drops rare: a random 0.5 gives about 0.44, while the loudest come near
    // 1.4.
    const level = 0.3 + 1.1 * random() ** 3;
    // After 20 ms a drop has faded to under one percent, so stopping there makes no click. One
    // that falls near the end is cut short to stay within the samples.
    const length = Math.min(samples.length - from, Math.ceil(0.02 * sampleRate));
    for (let index = 0; index < length; index++) {
      const at = index / sampleRate;
      samples[from + index] =
        (samples[from + index] ?? 0) + level * Math.exp(-at / 0.004) * Math.sin(2 * Math.PI * pitch * at);
    }
  }
}
