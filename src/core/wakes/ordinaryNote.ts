/** What the captain's "Got it" says of a note without choices. */
export const ORDINARY_NOTE_READ_ACK = 'Got it on an ordinary note acknowledges it, not task completion.';

/** What a crewmate is told to do after it. */
export const ORDINARY_NOTE_READ_GUIDANCE = `${ORDINARY_NOTE_READ_ACK} After Got it, report finished if nothing remains. Aside is not acknowledgement; a marked saved answer waits for Done.`;
