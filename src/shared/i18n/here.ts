/** What `{here}` and `{hereFirst}` say in messages about the computer where the steerwright lives. */
interface HereWords {
  readonly here: () => string;
  /** At the start of a sentence. */
  readonly hereFirst: () => string;
}

let words: HereWords = { here: () => '', hereFirst: () => '' };
let nameOfHome: () => string | undefined = () => undefined;
let isOwn = false;

/** The catalog's own words for it, as whoever sits there reads them. */
export function setHereWords(own: HereWords): void {
  words = own;
}

/** Names that computer to somebody who sits at another one; nothing for whoever sits there. */
export function nameHome(name: () => string | undefined): void {
  nameOfHome = name;
}

export function here(): string {
  return (isOwn ? undefined : nameOfHome()) ?? words.here();
}

export function hereFirst(): string {
  return (isOwn ? undefined : nameOfHome()) ?? words.hereFirst();
}

/** Words something as it is kept: for whoever sits there, whoever asks. */
export function wordedThere<Worded>(word: () => Worded): Worded {
  const before = isOwn;
  isOwn = true;
  try {
    return word();
  } finally {
    isOwn = before;
  }
}
