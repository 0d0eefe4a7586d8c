/*
 * Names the ambient styles and groups the app's own ones into families. An id is resolved in three
 * steps: the app's styles, then the captain's own saved ones, then the default style's name.
 */
import {
  ambientFamilyIsland,
  ambientFamilyNautical,
  ambientFamilyPirate,
  ambientFamilySpace,
  ambientStyleColdSleep,
  ambientStyleDeepDrift,
  ambientStyleFairWinds,
  ambientStyleHarborDawn,
  ambientStyleIslandMorning,
  ambientStyleMoonlitDeck,
  ambientStyleQuietCove,
  ambientStyleStarCruise,
  ambientStyleTavernEmbers,
  ambientStyleWayfinderNight,
} from '../i18n/messages.ts';
import { type AmbientStyle, isAmbientStyle } from '../looks/ambientStyles.ts';
import { DEFAULT_AMBIENT_STYLE, type SavedOwnAmbientStyle } from '../records/appearance.ts';

/**
 * A style added to AmbientStyle won't compile until it has a name here.
 */
const NAMES: Readonly<Record<AmbientStyle, () => string>> = {
  'deep-drift': ambientStyleDeepDrift,
  'star-cruise': ambientStyleStarCruise,
  'cold-sleep': ambientStyleColdSleep,
  'quiet-cove': ambientStyleQuietCove,
  'tavern-embers': ambientStyleTavernEmbers,
  'moonlit-deck': ambientStyleMoonlitDeck,
  'harbor-dawn': ambientStyleHarborDawn,
  'fair-winds': ambientStyleFairWinds,
  'wayfinder-night': ambientStyleWayfinderNight,
  'island-morning': ambientStyleIslandMorning,
};

/** The app's music in the groups that it is offered in. */
export const AMBIENT_FAMILIES: readonly {
  readonly name: () => string;
  /**
   * Unlike the names, this list isn't checked for completeness: a style left out of each family
   * still compiles, but is missing from the groups.
   */
  readonly styles: readonly AmbientStyle[];
}[] = [
  { name: ambientFamilySpace, styles: ['deep-drift', 'star-cruise', 'cold-sleep'] },
  { name: ambientFamilyPirate, styles: ['quiet-cove', 'tavern-embers', 'moonlit-deck'] },
  { name: ambientFamilyNautical, styles: ['harbor-dawn', 'fair-winds'] },
  { name: ambientFamilyIsland, styles: ['wayfinder-night', 'island-morning'] },
];

/** What a style is called; one that this build doesn't know goes by the name of the one that plays in its place. */
export function ambientStyleName(
  id: string = DEFAULT_AMBIENT_STYLE,
  own: readonly SavedOwnAmbientStyle[] = [],
): string {
  // The guard also narrows the id to a key of NAMES. An app style wins over an own style with the
  // same id.
  if (isAmbientStyle(id)) return NAMES[id]();
  return own.find((style) => style.id === id)?.name ?? NAMES[DEFAULT_AMBIENT_STYLE]();
}
