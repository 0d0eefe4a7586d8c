/** The captain's own command, run by them, by a script or by an agent of theirs. */
export const CAPTAIN_COMMAND = 'ambrovex-axi';

/** The mark of words and choices that came through that command; without it they came through a window. */
export const THROUGH_THE_COMMAND = 'command';
export type Through = typeof THROUGH_THE_COMMAND;
