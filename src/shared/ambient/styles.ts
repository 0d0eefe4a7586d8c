/*
 * Gathers the shipped styles under their ids and completes each with what its own module leaves
 * out. A style arrives with levels already balanced among its layers; here each level is scaled by
 * its trim and the measured loudness is put beside it. The facts for custom styles are taken from
 * the same table, so they can't drift from the music.
 */
import { mapFields } from '../common/mapFields.ts';
import type { AmbientStyle } from '../looks/ambientStyles.ts';
import { LAYER_LOUDNESS, LEVEL_TRIMS } from './layerLoudness.ts';
import type { Style, StyleLevel } from './style.ts';
import { islandMorning, wayfinderNight } from './styles/island.ts';
import { fairWinds, harborDawn } from './styles/nautical.ts';
import { moonlitDeck, quietCove, tavernEmbers } from './styles/pirate.ts';
import { coldSleep, deepDrift, starCruise } from './styles/space.ts';

/**
 * A style id that is missing or misspelled here fails to compile, and so does a style that lacks a
 * field.
 */
const MUSIC = {
  'deep-drift': deepDrift,
  'star-cruise': starCruise,
  'cold-sleep': coldSleep,
  'quiet-cove': quietCove,
  'tavern-embers': tavernEmbers,
  'moonlit-deck': moonlitDeck,
  'harbor-dawn': harborDawn,
  'fair-winds': fairWinds,
  'wayfinder-night': wayfinderNight,
  'island-morning': islandMorning,
} as const satisfies Readonly<Record<AmbientStyle, Omit<Style, 'loudness'>>>;

/** The music that the app brings. */
export const STYLES: Readonly<Record<AmbientStyle, Style>> = mapFields(MUSIC, (id) => ({
  ...MUSIC[id],
  levels: trimmed(MUSIC[id].levels, LEVEL_TRIMS[id]),
  loudness: LAYER_LOUDNESS[id],
}));

/** What the person's own styles can start from. */
export const SHIPPED_STYLE_FACTS = mapFields(MUSIC, (id) => {
  const { beats, grid, voices } = MUSIC[id];
  // Names of voices only: the pad is a layer too, but it isn't among them.
  return { beats, grid, voices: Object.keys(voices) };
});

function trimmed(
  levels: Style['levels'],
  trims: readonly [idle: number, working: number, busy: number],
): Style['levels'] {
  // Decibels become a factor on amplitude: a trim of -6 is about 0.5, so a layer at 0.6 ends near
  // 0.3. One factor serves a whole level, which keeps the balance between its layers, and a layer
  // at 0 stays silent whatever the trim.
  const trim = ({ layers }: StyleLevel, decibels: number): StyleLevel => ({
    layers: mapFields(layers, (name) => (layers[name] ?? 0) * 10 ** (decibels / 20)),
  });
  // Written out because `map` would be typed as an array of any length, not as the three levels
  // that are asked for.
  return [trim(levels[0], trims[0]), trim(levels[1], trims[1]), trim(levels[2], trims[2])];
}
