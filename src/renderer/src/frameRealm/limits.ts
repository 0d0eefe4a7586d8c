/** The most characters of a document that are searched. */
export const FOUND_TEXT_MAX_CHARS = 2_000_000;
/** The most keys of tasks that a document links, and the most characters of one. */
export const LINKED_KEYS_MAX = 200;
export const TASK_KEY_MAX_CHARS = 64;
