/** The most characters of one captain's message. */
export const CONVERSE_TEXT_MAX_CHARS = 100_000;
/** The most characters of one reply under a card. */
export const CARD_REPLY_MAX_CHARS = 20_000;

/** The most questions whose answers one press of a card carries. */
export const CARD_MAX_ANSWERS = 60;
/** The most that the answers of one press take together, as the UTF-8 of their JSON. */
export const CARD_ANSWERS_MAX_BYTES = 48 * 1024;
/** The most that a value from a card body's own script takes, as the UTF-8 of its JSON. */
export const CARD_FRAME_VALUE_MAX_BYTES = 4096;

/** The most characters of a live attachment's label. */
export const LIVE_ATTACHMENT_LABEL_MAX = 80;
/** The most destinations that one revision of a card offers. */
export const REVISION_TARGETS_MAX = 64;
