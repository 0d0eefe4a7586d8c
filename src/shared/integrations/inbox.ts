import { CAPTAIN_COMMAND } from '../records/through.ts';

/** The row that switches the captain's command-line tool. */
export const INBOX_ID = 'inbox';
/** A note arrived. */
export const INBOX_EVENT = 'note';
/** Marks the words of notes: programs leave them, and may hand on whatever they read. */
export const INBOX_FENCE = 'inbox-data';
/** With which a program leaves a note. */
export const INBOX_COMMAND = `${CAPTAIN_COMMAND} note`;
