/** The words that a launch tells a person through a copy of the app; `personWord.ts` shows them. */
export const PERSON_WORDS = ['dock', 'once-closed'] as const;
export type PersonWord = (typeof PERSON_WORDS)[number];

export const PERSON_WORD_ARG = '--person-word';

/** What a start of the program is, by the first word behind it. */
export type LaunchMode =
  | { readonly kind: 'person-word'; readonly word: PersonWord }
  | {
      readonly kind: 'status' | 'run' | 'link' | 'work' | 'reset' | 'start-at-boot';
      readonly words: readonly string[];
    }
  | { readonly kind: 'window' };

const COMMANDS = ['status', 'run', 'link', 'work', 'reset', 'start-at-boot'] as const;

/**
 * Reads the arguments behind the program's own path. In a build that is not packaged the first of them is the
 * program's entry, whatever it is called.
 */
export function launchMode(args: readonly string[], unpackaged: boolean): LaunchMode {
  const word = personWordArg(args);
  if (word !== null) return { kind: 'person-word', word };
  for (const kind of COMMANDS) {
    const words = wordsAfter(kind, args, unpackaged);
    if (words !== null) return { kind, words };
  }
  return { kind: 'window' };
}

/** The words after `run`, or null when the launch is no command run. */
export function runCommand(args: readonly string[], unpackaged: boolean): readonly string[] | null {
  return wordsAfter('run', args, unpackaged);
}

/** The word that a copy is to show, wherever it stands. */
export function personWordArg(args: readonly string[]): PersonWord | null {
  const value = args
    .findLast((arg) => arg.startsWith(`${PERSON_WORD_ARG}=`))
    ?.slice(PERSON_WORD_ARG.length + 1);
  return PERSON_WORDS.find((word) => word === value) ?? null;
}

/** Switches before the first word are the engine's or the app's own, and skipped. */
function wordsAfter(command: string, args: readonly string[], unpackaged: boolean): readonly string[] | null {
  const behindEntry = unpackaged ? args.slice(1) : args;
  const first = behindEntry.findIndex((arg) => !arg.startsWith('-'));
  return behindEntry[first] === command ? behindEntry.slice(first + 1) : null;
}
