/** The version of the app that tests run. */
export const TEST_VERSION = '1.0.0';
