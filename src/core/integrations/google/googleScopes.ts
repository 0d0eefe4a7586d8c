const SCOPE = 'https://www.googleapis.com/auth/';

/** Tell whose account it is. */
const ACCOUNT_SCOPES = ['openid', 'email'];

/** No sign-in is kept without all of these. */
const MAIL_AND_CALENDAR_SCOPES = [
  `${SCOPE}gmail.modify`,
  `${SCOPE}calendar.calendarlist.readonly`,
  `${SCOPE}calendar.events`,
  `${SCOPE}calendar.events.freebusy`,
];

/** Opens Drive, and with it Docs and Sheets. The captain may leave it out. */
const DRIVE_SCOPE = `${SCOPE}drive`;

export const GOOGLE_SCOPES: readonly string[] = [...ACCOUNT_SCOPES, ...MAIL_AND_CALENDAR_SCOPES, DRIVE_SCOPE];

export function hasMailAndCalendar(granted: readonly string[]): boolean {
  return MAIL_AND_CALENDAR_SCOPES.every((scope) => granted.includes(scope));
}

export function hasDrive(granted: readonly string[]): boolean {
  return granted.includes(DRIVE_SCOPE);
}
