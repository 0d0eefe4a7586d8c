/** Only what never comes takes so long, also on a busy computer. */
export const PATIENCE_MS = 120_000;
