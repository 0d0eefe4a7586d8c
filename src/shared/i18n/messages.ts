import * as MESSAGES from './generated/catalog.js';

/**
 * Every message is a function that words itself in the current language. Import the ones you say by name; take
 * `MESSAGES` only where the name is known at run time, since it brings the whole catalog along.
 */
export * from './generated/catalog.js';
export { COUNTED_MESSAGES, MESSAGE_FILLS } from './generated/fills.js';
export { MESSAGES };

export type MessageName = keyof typeof MESSAGES;
