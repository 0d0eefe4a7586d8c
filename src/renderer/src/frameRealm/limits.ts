/** The most characters of a document that are searched. */
export const FOUND_TEXT_MAX_CHARS = 2_000_000;
/** The most keys of tasks that a document links, and the most characters of one. */
export const LINKED_KEYS_MAX = 200;
export const TASK_KEY_MAX_CHARS = 64;
/** The most entries of knowledge that a document links. */
export const LINKED_ENTRIES_MAX = 200;
/** The most characters of what was pointed at in a document. */
export const POINTED_EXCERPT_MAX_CHARS = 2_000;
/** The most pictures of a document that the viewer pages through, and the most characters of one's words and address. */
export const FRAME_MAX_PICTURES = 60;
export const FRAME_PICTURE_ALT_MAX = 300;
export const FRAME_PICTURE_SOURCE_MAX = 8_000_000;
/** How the address of a drawing begins that was made a picture. */
export const DRAWING_SOURCE_PREFIX = 'data:image/svg+xml;charset=utf-8,';
/** The most pictures of a group that a document shows; the viewer shows the others. */
export const PICTURE_STRIP_SHOWN = 6;
