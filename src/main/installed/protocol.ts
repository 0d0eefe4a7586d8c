/** What the app and the helper that installs its next version say to each other, a line each. */
export const WHEN_ASKED = '--when-asked';
export const READY_WORD = 'ready';
export const INSTALL_WORD = 'install';

/** Why the helper installs nothing, for the app and, in words, for a person in a terminal. */
export const REFUSALS = {
  unreadable: 'The file could not be read, so nothing was installed.',
  'not-copied': 'The file could not be copied to /var/cache, so nothing was installed. Is the disk full?',
  'not-released': 'This is no release of Ambrovex, so nothing was installed.',
  'not-newer': 'This version of Ambrovex is not newer than the one that is here, so nothing was installed.',
} as const;
export type Refusal = keyof typeof REFUSALS;

export function isRefusal(line: string): line is Refusal {
  return Object.hasOwn(REFUSALS, line);
}

/**
 * How the helper ends: with "failed" only once it was to install. One that couldn't even start ends with 1, and numbers from
 * 126 on are those of a password that was refused.
 */
export const INSTALL_EXIT = { notStarted: 1, refused: 3, notWanted: 4, failed: 5 } as const;
