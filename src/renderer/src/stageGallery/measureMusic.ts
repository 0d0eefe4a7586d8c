import { CREW_LEVELS, type Style } from '../../../shared/ambient/style.ts';
import { STYLES } from '../../../shared/ambient/styles.ts';
import type { AmbientStyle } from '../../../shared/looks/ambientStyles.ts';
import { balanceStyle } from '../ambient/balanceStyle.ts';
import { loudnessOf, peakOf } from '../ambient/loudness.ts';
import { renderMusic } from '../ambient/renderMusic.ts';

/** The first notes come out of silence. */
const FROM_S = 6;

/** What scripts and tests ask this page to measure. */
export const musicMeasures = {
  /** The loudness of each layer by itself, as `layerLoudness.ts` holds it. */
  async layers(id: AmbientStyle, seconds: number, sampleRate: number) {
    return (await balanceStyle({ ...STYLES[id], loudness: {} }, seconds, sampleRate)).loudness;
  },

  /** Loudness and peak of a style at each crew level. */
  async levels(id: AmbientStyle, seconds: number, sampleRate: number) {
    return measureLevels(STYLES[id], seconds, sampleRate);
  },

  /** How many connections a style makes, how many there are at once, and how many are left when it has ended. */
  async connections(id: AmbientStyle, seconds: number, sampleRate: number) {
    const count = countConnections();
    await renderMusic(STYLES[id], { seconds, level: 2, sampleRate });
    return count.end();
  },
};

async function measureLevels(style: Style, seconds: number, sampleRate: number) {
  const measured = [];
  for (const level of CREW_LEVELS) {
    const buffer = await renderMusic(style, { seconds, level, sampleRate });
    measured.push({ loudness: loudnessOf(buffer, FROM_S), peak: peakOf(buffer) });
  }
  return measured;
}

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
