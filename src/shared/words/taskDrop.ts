/** The closing note of work that the captain dropped. */
export const NO_LONGER_WANTED = 'No longer wanted.';
/** The line on the record of work that was dropped before it began. */
export const DROPPED_BEFORE_START_ACTIVITY = 'Dropped before it started.';
