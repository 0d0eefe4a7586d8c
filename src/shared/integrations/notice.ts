/** Says that the captain read and accepted what a service has them accept before its sign-in. */
export const NOTICE_ACCEPTED = 'notice-accepted';
