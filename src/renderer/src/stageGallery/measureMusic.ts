import { CREW_LEVELS, type CrewLevel } from '../../../shared/ambient/style.ts';
import { STYLES } from '../../../shared/ambient/styles.ts';
import type { AmbientStyle } from '../../../shared/looks/ambientStyles.ts';
import { balanceStyle } from '../ambient/balanceStyle.ts';
import { loudnessOf, peakOf } from '../ambient/loudness.ts';
import { type Rendering, renderMusic } from '../ambient/renderMusic.ts';
import { toBase64 } from '../attachments/base64.ts';

/** The first notes come out of silence. */
const FROM_S = 6;

interface Measuring extends Omit<Rendering, 'level'> {
  readonly loudness?: Readonly<Record<string, number>>;
}

interface MeasuredLevel {
  readonly loudness: number | undefined;
  readonly peak: number;
}

/** What scripts and tests ask this page to measure. */
export const musicMeasures = {
  /** The loudness of each layer by itself, as `layerLoudness.ts` holds it. */
  async layers(id: AmbientStyle, seconds: number, sampleRate: number) {
    return (await balanceStyle({ ...STYLES[id], loudness: {} }, seconds, sampleRate)).loudness;
  },

  /** Loudness and peak of a style at each crew level; its layers' loudness may have been measured just now. */
  async levels(
    id: AmbientStyle,
    { loudness = STYLES[id].loudness, ...rendering }: Measuring,
  ): Promise<readonly MeasuredLevel[]> {
    const measured = [];
    for (const level of CREW_LEVELS) {
      const buffer = await renderMusic({ ...STYLES[id], loudness }, { ...rendering, level });
      measured.push({ loudness: loudnessOf(buffer, FROM_S), peak: peakOf(buffer) });
    }
    return measured;
  },

  /** A style's music as samples of both ears in turn, 16 bits each, in base64. */
  async samples(id: AmbientStyle, level: CrewLevel, seconds: number, sampleRate: number) {
    const buffer = await renderMusic(STYLES[id], { seconds, level, sampleRate });
    const [left, right] = [buffer.getChannelData(0), buffer.getChannelData(1)];
    const samples = new Int16Array(left.length * 2);
    for (const [index, sample] of left.entries()) {
      samples[index * 2] = sample * 32_767;
      samples[index * 2 + 1] = (right[index] ?? 0) * 32_767;
    }
    return toBase64(new Uint8Array(samples.buffer));
  },

  /** How many connections a style makes, how many there are at once, and how many are left when it has ended. */
  async connections(id: AmbientStyle, seconds: number, sampleRate: number) {
    const count = countConnections();
    await renderMusic(STYLES[id], { seconds, level: 2, sampleRate });
    return count.end();
  },
};

function countConnections() {
  const { connect, disconnect } = AudioNode.prototype;
  const open = new Map<AudioNode, number>();
  let now = 0;
  let made = 0;
  let most = 0;
  AudioNode.prototype.connect = function (this: AudioNode, ...to: unknown[]) {
    open.set(this, (open.get(this) ?? 0) + 1);
    now += 1;
    made += 1;
    most = Math.max(most, now);
    return Reflect.apply(connect, this, to);
  } as typeof connect;
  AudioNode.prototype.disconnect = function (this: AudioNode) {
    now -= open.get(this) ?? 0;
    open.delete(this);
    Reflect.apply(disconnect, this, []);
  } as typeof disconnect;
  return {
    end() {
      AudioNode.prototype.connect = connect;
      AudioNode.prototype.disconnect = disconnect;
      return { most, made, left: now };
    },
  };
}
