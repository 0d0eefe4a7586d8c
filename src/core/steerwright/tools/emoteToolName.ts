/** The motion beside an answer's words. It interrupts them no more than a gesture does. */
export const EMOTE_TOOL_NAME = 'emote';
