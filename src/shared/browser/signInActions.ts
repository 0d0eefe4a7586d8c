/** The action of a request card by which the captain takes the browser over to sign in. */
export const SIGN_IN_ACTION = 'sign-in';
/** The app's own action beside it, which lets the task use a sign-in that is kept. */
export const USE_SAVED_SIGN_IN_ACTION = 'use-saved-sign-in';
