// Waits for the crew's report.

/** What the captain's "Got it" says of a note without choices. */
export const ORDINARY_NOTE_READ_ACK = 'Got it on an ordinary note acknowledges it, not task completion.';
