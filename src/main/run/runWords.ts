/*
 * Turns what happens to a command run into the text it prints, with the wording taken from the
 * shared messages.
 */
import {
  runAlreadyOpen,
  runProgramReplaced,
  runRestartAsked,
  runSettingsRefused,
  runStarted,
  runStartsAgain,
  runStopped,
} from '../../shared/i18n/messages.ts';
import type { RunSettings } from './runSettings.ts';

/** What a command run prints, one line each. */
export const RUN_WORDS = {
  started: (folder: string) => runStarted({ folder }),
  stopped: () => runStopped(),
  // From here on an entry gives a list, one element for each printed line.
  updated: () => [runProgramReplaced(), runStartsAgain()],
  restart: () => [runRestartAsked(), runStartsAgain()],
  alreadyOpen: (folder: string) => [runAlreadyOpen({ folder })],
  settings: ({ file, reason }: Extract<RunSettings, { readonly ok: false }>) => [
    runSettingsRefused({ file }),
    reason,
  ],
} as const;
