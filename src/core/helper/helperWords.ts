/** Where the home lives, as the computer that runs its work reaches it. */
export interface HomePlace {
  /** Another user of this very computer. */
  readonly thisMac: boolean;
  /**
   * Shown where the home has no name yet, or where a line is about the address itself. With
   * `thisMac` set, the lines leave it out.
   */
  readonly host: string;
}

/** Whether the work starts by itself. */
export type BackgroundState = 'none' | 'running' | 'at-login' | 'failed';

/**
 * Null while no name is known; the lines then say "the computer at" with the host. An empty string
 * counts as a name.
 */
export type HomeName = string | null;

/** What a computer that runs work tells the person in its terminal. Each answers the lines, in plain English. */
export const helperWords = {
  joined: (
    place: HomePlace,
    name: HomeName,
    user: string,
    background: BackgroundState,
    controls = false,
  ): readonly string[] => {
    // Returns before `controls` is looked at, so the hint about opening Ambrovex here is never
    // shown for a home on this same computer.
    if (place.thisMac) return joinedHere(capital(user), background);
    const home = named(place, name);
    // Each ending is glued straight onto the home's name, so it brings its own leading space and
    // full stop. For the home "Studio", the user "builder" and 'running', the line reads "Joined.
    // This computer runs work for Studio now, whenever builder is logged in."
    const when = {
      none: ' now.',
      failed: ' now.',
      running: ` now, whenever ${user} is logged in.`,
      'at-login': ` whenever ${user} is logged in, from the next time ${user} logs in.`,
    }[background];
    // 'none' and 'failed' share their first line; only 'failed' adds the two lines on what went
    // wrong and how to try again. A failed background start still counts as joined.
    return [
      `Joined. This computer runs work for ${home}${when}`,
      ...(background === 'failed'
        ? [NOT_BY_ITSELF, `Remove it on ${home}, then run a new command to try again.`]
        : []),
      ...(controls
        ? ['Open Ambrovex here any time to control it from this computer, with no new link.']
        : []),
    ];
  },
  /** Nothing starts the work by itself. */
  startIt: (): readonly string[] => ['Start it with "ambrovex work run", and leave it running.'],
  outOfReach: (place: HomePlace, name: HomeName): readonly string[] => [
    `${subject(place, name)} is out of reach. This computer keeps trying.`,
  ],
  inReach: (place: HomePlace, name: HomeName): readonly string[] => [
    `${subject(place, name)} is in reach. This computer runs its work.`,
  ],
  quit: (place: HomePlace, name: HomeName): readonly string[] => [
    `Ambrovex on ${named(place, name)} quit. This computer keeps trying.`,
  ],
  // The home begins the first sentence and stands within the second, so each line needs its own
  // helper. Without a name, the first starts with "The computer at" and the second says "the
  // computer at".
  removed: (place: HomePlace, name: HomeName): readonly string[] => [
    `${subject(place, name)} removed this computer.`,
    `A new command from ${named(place, name)} joins it again.`,
  ],
  /** What stayed, because it never came home. */
  stays: (folders: readonly string[]): readonly string[] =>
    folders.length === 0 ? [] : ['Work that never merged stays on this computer:', ...folders],
  // Takes no name, so a home elsewhere is shown by its host. For one on this computer, `named`
  // would give "Crewmates of this computer", which is why "Ambrovex" is put in directly.
  askJoin: (place: HomePlace, user: string): readonly string[] => [
    `Crewmates of ${place.thisMac ? 'Ambrovex' : named(place, null)} will work on this computer as ${place.thisMac ? capital(user) : user}: they run commands and change files here.`,
  ],
  // `name` is a plain string that is put in as it is, so a caller with a null name has to choose
  // the words first.
  askLeave: (name: string): readonly string[] => [
    `This user runs work for ${name}, which does not answer.`,
    `Joining leaves it: Ambrovex removes what it set up here for ${name}, with its sign-ins.`,
    'Work that never merged stays on this computer.',
  ],
  // The space at the end keeps the typed answer apart from the colon.
  prompt: (): readonly string[] => ['Type yes to go on: '],
  joinedAlready: (place: HomePlace, name: HomeName): readonly string[] => [
    `This computer runs work for ${named(place, name)} already.`,
  ],
  removeFirst: (place: HomePlace, name: HomeName): readonly string[] => [
    `This user runs work for ${named(place, name)}.`,
    'Remove this computer there first, which brings its work home, and run the command again.',
  ],
  leftHome: (name: string): readonly string[] => [`This user left ${name}.`],
  // `stays` is the folder with unmerged work, or null if there is none to tell of. So 'removed'
  // with "Studio" and null gives "Studio removed this computer." and then that this user has not
  // joined since. `name` begins that sentence just as it was given.
  left: (name: string, stays: string | null, how: 'left' | 'removed'): readonly string[] => [
    how === 'left' ? `This user left ${name}.` : `${name} removed this computer.`,
    stays === null
      ? 'This user has not joined Ambrovex since.'
      : `Work that never merged is still in ${stays}.`,
  ],
  unreachable: (place: HomePlace): readonly string[] => [
    `Could not reach ${named(place, null)}.`,
    'Both computers need the same network, or the same private network.',
  ],
  used: (place: HomePlace): readonly string[] => [
    `That command was used already. Make a new one on ${named(place, null)}.`,
  ],
  // The ten minutes are fixed text, not read from where links are made. If their lifetime changes,
  // this line has to change with it.
  expired: (place: HomePlace): readonly string[] => [
    `That command expired. It lasts ten minutes; make a new one on ${named(place, null)}.`,
  ],
  notALink: (): readonly string[] => [
    'That is not a link of Ambrovex. Copy the whole of it, from "ambrovex-link:" on.',
  ],
  viewLink: (): readonly string[] => [
    'That link shows Ambrovex in a window of another computer. It does not run work there.',
    'Make one with "New link" in Settings > Devices, or with "ambrovex link".',
  ],
  // Speaks of an address rather than a computer, so neither `named` nor `subject` fits here.
  notThatMac: (place: HomePlace): readonly string[] => [
    `Another computer answers at ${place.thisMac ? 'that address' : place.host} than the one that made the link.`,
  ],
  sameUser: (): readonly string[] => [
    'Ambrovex itself runs as this user on this computer, and its crewmates work here already.',
    'Join as another user of this computer, or on another one.',
  ],
  busy: (): readonly string[] => ['Another process runs work from this folder now. End it, and try again.'],
  notJoined: (): readonly string[] => [
    'This computer runs no work for Ambrovex.',
    'To have it do so, make a link with "New link" in Settings > Devices there, and run "ambrovex work join" with it here.',
  ],
  /** How the work stands that this computer runs. */
  status: (place: HomePlace, name: HomeName, isRunning: boolean): readonly string[] => [
    place.thisMac
      ? 'This user runs work for Ambrovex on this computer.'
      : `This computer runs work for ${named(place, name)}.`,
    isRunning ? 'It is running now.' : 'It is not running now. Start it with "ambrovex work run".',
  ],
  /** Names a former home that the same place made anew. */
  earlierHome: (place: HomePlace): readonly string[] => [`an earlier Ambrovex on ${named(place, null)}`],
};

/**
 * Declared below the object that uses it, which works because the lines are built only when one of
 * its functions is called.
 */
const NOT_BY_ITSELF = 'It could not set itself to start in the background.';

/**
 * Expects `user` with its capital already, since the name begins a sentence. There is no default
 * case, so a new state without a case of its own fails type checking.
 */
function joinedHere(user: string, background: BackgroundState): readonly string[] {
  // Left without a full stop, because each case ends the sentence itself: 'none' adds "now.",
  // while 'at-login' leaves "now" out, as the work begins only with the next login.
  const now = `Joined. ${user} runs work for Ambrovex on this computer`;
  switch (background) {
    case 'none':
      return [`${now} now.`];
    case 'running':
      return [
        `${now} now.`,
        `It runs whenever ${user} is logged in, even in the background. You can switch back.`,
      ];
    case 'at-login':
      return [`${now} whenever ${user} is logged in, from the next time ${user} logs in.`];
    case 'failed':
      return [
        `${now} now.`,
        NOT_BY_ITSELF,
        'Remove it in Ambrovex on this computer, then run a new command to try again.',
      ];
  }
}

/** The home within a sentence. */
function named({ thisMac, host }: HomePlace, name: HomeName): string {
  // Wins over a known name: a home called "MacBook Pro" on this computer is still "this computer".
  if (thisMac) return 'this computer';
  return name ?? `the computer at ${host}`;
}

/** The home at the beginning of a sentence. */
function subject({ thisMac, host }: HomePlace, name: HomeName): string {
  // Differs from `named` on purpose: "This computer is out of reach" would seem to speak of the
  // computer that prints the line.
  if (thisMac) return 'Ambrovex on this computer';
  return name ?? `The computer at ${host}`;
}

/**
 * Changes the first character only, so "builder" becomes "Builder" and capitals further on stay.
 * An empty string stays empty.
 */
function capital(words: string): string {
  return words.charAt(0).toUpperCase() + words.slice(1);
}
