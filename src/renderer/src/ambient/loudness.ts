/** The ear takes in so much at once, and what is so much softer than the rest counts as a pause. */
const BLOCK_S = 0.4;
const PAUSE_LU = 10;
/** Softer than this is silence. */
const SILENCE_DB = -70;

/**
 * How loud music is to the ear while it sounds, in decibels, as ITU-R BS.1770 measures it: highs count for more, and the
 * lowest lows for little. Undefined for silence.
 */
export function loudnessOf(buffer: AudioBuffer, fromSecond = 0): number | undefined {
  const blocks = blockPowers(buffer, fromSecond).filter((power) => decibels(power) > SILENCE_DB);
  const gate = decibels(mean(blocks)) - PAUSE_LU;
  const heard = blocks.filter((power) => decibels(power) > gate);
  return heard.length === 0 ? undefined : decibels(mean(heard));
}

function blockPowers(buffer: AudioBuffer, fromSecond: number): readonly number[] {
  const { sampleRate, numberOfChannels, length } = buffer;
  const size = Math.round(BLOCK_S * sampleRate);
  const from = Math.floor(fromSecond * sampleRate);
  const powers: number[] = new Array(Math.floor((length - from) / size)).fill(0);
  for (let channel = 0; channel < numberOfChannels; channel++) {
    const [shelved, passed] = [shelf(sampleRate), highPass(sampleRate)];
    for (const [index, sample] of buffer.getChannelData(channel).entries()) {
      const heard = passed(shelved(sample));
      const block = Math.floor((index - from) / size);
      const power = powers[block];
      if (power !== undefined) powers[block] = power + (heard * heard) / size;
    }
  }
  return powers;
}

function decibels(power: number): number {
  return -0.691 + 10 * Math.log10(power);
}

function mean(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}

/** The furthest that any sample is from silence: beyond 1 it would be cut off. */
export function peakOf(buffer: AudioBuffer): number {
  let peak = 0;
  for (let channel = 0; channel < buffer.numberOfChannels; channel++) {
    for (const sample of buffer.getChannelData(channel)) peak = Math.max(peak, Math.abs(sample));
  }
  return peak;
}

type Filter = (sample: number) => number;

function shelf(sampleRate: number): Filter {
  const [frequency, gain, quality] = [1681.974450955533, 3.999843853973347, 0.7071752369554196];
  const k = Math.tan((Math.PI * frequency) / sampleRate);
  const high = 10 ** (gain / 20);
  const band = high ** 0.4996667741545416;
  const scale = 1 + k / quality + k * k;
  return filter(
    [
      (high + (band * k) / quality + k * k) / scale,
      (2 * (k * k - high)) / scale,
      (high - (band * k) / quality + k * k) / scale,
    ],
    [(2 * (k * k - 1)) / scale, (1 - k / quality + k * k) / scale],
  );
}

function highPass(sampleRate: number): Filter {
  const [frequency, quality] = [38.13547087602444, 0.5003270373238773];
  const k = Math.tan((Math.PI * frequency) / sampleRate);
  const scale = 1 + k / quality + k * k;
  return filter([1, -2, 1], [(2 * (k * k - 1)) / scale, (1 - k / quality + k * k) / scale]);
}

function filter(
  [b0, b1, b2]: readonly [number, number, number],
  [a1, a2]: readonly [number, number],
): Filter {
  let [x1, x2, y1, y2] = [0, 0, 0, 0];
  return (x) => {
    const y = b0 * x + b1 * x1 + b2 * x2 - a1 * y1 - a2 * y2;
    [x2, x1, y2, y1] = [x1, x, y1, y];
    return y;
  };
}
