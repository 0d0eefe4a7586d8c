import {
  deviceWordsComputer,
  deviceWordsFoundAll,
  deviceWordsFoundClaude,
  deviceWordsFoundGit,
  deviceWordsFoundNothing,
  deviceWordsHere,
  deviceWordsHereFirst,
  deviceWordsHome,
} from '../i18n/messages.ts';

/** This computer, inside a sentence and at its start. */
export const HERE = { this: deviceWordsHere, This: deviceWordsHereFirst } as const;

/** The computer that holds the person's data and runs the core. */
export const HOME = { the: deviceWordsHome } as const;

// Waits for crewmates on other computers.
export const COMPUTER = { one: deviceWordsComputer } as const;

/** The systems' own names, the same in every language. */
export const SYSTEM_WORDS = { macos: 'macOS', linux: 'Linux', windows: 'Windows' } as const;

/** What a computer that was just added already has. */
// Waits for task browsers.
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
