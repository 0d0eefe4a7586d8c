/** The ambient music that the app brings, in the order in which Settings lists it. */
export const AMBIENT_STYLES = {
  'deep-drift': 'Deep drift',
  'star-cruise': 'Star cruise',
  'cold-sleep': 'Cold sleep',
  'quiet-cove': 'Quiet cove',
  'tavern-embers': 'Tavern embers',
  'moonlit-deck': 'Moonlit deck',
  'harbor-dawn': 'Harbor dawn',
  'fair-winds': 'Fair winds',
  'wayfinder-night': 'Wayfinder night',
  'island-morning': 'Island morning',
} as const;
export type AmbientStyle = keyof typeof AMBIENT_STYLES;

export function isAmbientStyle(id: string): id is AmbientStyle {
  return Object.hasOwn(AMBIENT_STYLES, id);
}
