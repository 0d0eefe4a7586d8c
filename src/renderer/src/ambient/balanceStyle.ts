import {
  type CrewLevel,
  layersOf,
  loudestLevel,
  type Style,
  type Voice,
} from '../../../shared/ambient/style.ts';
import { LAYER_LOUDNESS_DB } from './ambientMix.ts';
import { loudnessOf } from './loudness.ts';
import { renderMusic } from './renderMusic.ts';

const MEASURED_S = 24;
/** The first notes come out of silence. */
const FROM_S = 4;
const OFTEN = 0.6;

/** The style with the loudness of every layer that wasn't measured yet, each played by itself where it is loudest. */
export async function balanceStyle(style: Style, seconds = MEASURED_S, sampleRate = 16_000): Promise<Style> {
  const loudness: Record<string, number> = { ...style.loudness };
  for (const layer of layersOf(style)) {
    const level = loudestLevel(style, layer);
    if (level === null || layer in loudness) continue;
    const measured = await measureLayer(style, layer, level, seconds, sampleRate);
    if (measured !== undefined) loudness[layer] = measured;
  }
  return { ...style, loudness };
}

async function measureLayer(
  style: Style,
  layer: string,
  level: CrewLevel,
  seconds: number,
  sampleRate: number,
): Promise<number | undefined> {
  const voice = style.voices[layer];
  const alone = { layers: { [layer]: 1 } };
  const { rain: _rain, wind: _wind, sea: _sea, ...music } = style;
  const buffer = await renderMusic(
    // As if it had just the loudness that it should have: so it plays unchanged.
    {
      ...music,
      voices: voice ? { [layer]: oftener(voice) } : {},
      levels: [alone, alone, alone],
      loudness: { [layer]: LAYER_LOUDNESS_DB },
    },
    { seconds, level, sampleRate },
  );
  return loudnessOf(buffer, FROM_S);
}

/** A voice that rarely speaks is measured by what it says, not by its silence. */
function oftener(voice: Voice): Voice {
  const { part } = voice;
  return { ...voice, part: { ...part, chance: Math.max(OFTEN, part.chance ?? 1) } };
}
