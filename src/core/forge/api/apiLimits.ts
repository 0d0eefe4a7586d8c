/** The longest answer that the crew's raw requests are given. */
export const API_RESPONSE_MAX_BYTES = 256 * 1024;
