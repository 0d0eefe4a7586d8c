/**
 * How long a crewmate's call waits for the home: 24 days, which is less than the longest timer that its client can have, so that a call
 * always ends with words of ours.
 */
export const PLACED_REQUEST_WAIT_MS = 24 * 24 * 60 * 60 * 1_000;
