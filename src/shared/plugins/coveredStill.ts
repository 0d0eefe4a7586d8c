/** On a still over which the live drawing is up. */
export const COVERED_STILL = 'data-covered';
