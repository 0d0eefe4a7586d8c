/** Who the words that a model is served come from. Saved with each row of a lane, so a name never changes. */
export const SERVED_ORIGINS = ['captain', 'agent', 'scheduled', 'supervision', 'crewmate-report'] as const;
export type ServedOrigin = (typeof SERVED_ORIGINS)[number];
