/*
 * Picks the title and line of a notice from two nested tables: first by state, then by ending. An
 * ending that its state doesn't list gets that state's other entry, which the type check demands
 * of both. The entries are message functions, so the caller gets text only by calling them.
 */
import {
  besideCrashed,
  besideNoAnswer,
  besideNotBack,
  besideNotStarted,
  besideSilentTitle,
  besideStopped,
  besideStoppedTitle,
  besideUpdating,
  besideWaiting,
  besideWaitingTitle,
} from '../i18n/messages.ts';
import type { CommandNotice } from '../records/thisMac.ts';

interface NoticeWords {
  readonly title: () => string;
  readonly line: () => string;
}

/** What a window says of the command run beside it, by how that ended. */
export const COMMAND_NOTICE_WORDS = {
  waiting: {
    updated: { title: besideWaitingTitle, line: besideUpdating },
    other: { title: besideWaitingTitle, line: besideWaiting },
  },
  stopped: {
    'not-answering': { title: besideSilentTitle, line: besideNoAnswer },
    'start-failed': { title: besideStoppedTitle, line: besideNotStarted },
    updated: { title: besideStoppedTitle, line: besideNotBack },
    restart: { title: besideStoppedTitle, line: besideNotBack },
    crashed: { title: besideStoppedTitle, line: besideCrashed },
    other: { title: besideStoppedTitle, line: besideStopped },
  },
} as const satisfies Readonly<
  Record<CommandNotice['state'], Readonly<Record<string, NoticeWords>> & { readonly other: NoticeWords }>
>;

export function commandNoticeWords({ state, ending }: CommandNotice): NoticeWords {
  // Widened to string keys because the two states list different endings. An ending of 'crashed'
  // has its own line under stopped, but under waiting it falls to besideWaiting.
  const words: Readonly<Record<string, NoticeWords>> = COMMAND_NOTICE_WORDS[state];
  return words[ending] ?? COMMAND_NOTICE_WORDS[state].other;
}
