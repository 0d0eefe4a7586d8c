import {
  deviceWordsComputer,
  deviceWordsFoundAll,
  deviceWordsFoundClaude,
  deviceWordsFoundGit,
  deviceWordsFoundNothing,
  deviceWordsHere,
  deviceWordsHereFirst,
  deviceWordsHome,
  deviceWordsRunningAs,
} from '../i18n/messages.ts';
import type { DeviceView } from '../records/device.ts';

/** This computer, inside a sentence and at its start. */
export const HERE = { this: deviceWordsHere, This: deviceWordsHereFirst } as const;

/** The computer that holds the person's data and runs the core. */
export const HOME = { the: deviceWordsHome } as const;

// Waits for crewmates on other computers.
export const COMPUTER = { one: deviceWordsComputer } as const;

/** The systems' own names, the same in every language. */
export const SYSTEM_WORDS = { macos: 'macOS', linux: 'Linux', windows: 'Windows' } as const;

/** How a list names a device: another account of the home's own computer by whose it is. */
export function deviceLabel({
  name,
  user,
  onThisMac,
}: Pick<DeviceView, 'name' | 'user' | 'onThisMac'>): string {
  return onThisMac && user !== undefined ? deviceWordsRunningAs({ user }) : name;
}

/** What a computer that was just added already has. */
// Waits for crewmates on other computers.
export function foundWords({
  git,
  claudeCode,
}: {
  readonly git: boolean;
  readonly claudeCode: boolean;
}): string {
  if (git) return claudeCode ? deviceWordsFoundAll() : deviceWordsFoundGit();
  return claudeCode ? deviceWordsFoundClaude() : deviceWordsFoundNothing();
}
