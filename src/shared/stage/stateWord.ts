import type { CrewWord } from '../records/firstRun.ts';
import type { CrewmateFrame } from './orbitFrame.ts';

/** The word that names a crewmate's state under it, until the captain knows the colours. */
export interface StateWordView {
  /** The crewmate's. */
  readonly id: string;
  readonly word: CrewWord;
  /** Off while it fades. */
  readonly on: boolean;
}

export interface StateWord {
  readonly view: StateWordView | null;
  /** When that last changed. */
  readonly since: number;
  /** Whether it stood for long enough to be read. */
  readonly wasRead: boolean;
}

export const NO_STATE_WORD: StateWord = { view: null, since: Number.NEGATIVE_INFINITY, wasRead: false };

export interface StateWordInputs {
  readonly now: number;
  /** Of the last painted frame. */
  readonly crew: readonly CrewmateFrame[];
  readonly taught: Readonly<Record<CrewWord, boolean>>;
  readonly isVisible: boolean;
  /** Whose summary shows: that tells more. */
  readonly summaryOf: string | undefined;
  readonly prefersReducedMotion: boolean;
}

export interface StateWordStep {
  readonly state: StateWord;
  /** The word that has now been taught. */
  readonly taught?: CrewWord;
}

const SHOWN_MS = 5000;
const READ_MS = 2000;
/** As long as the style lets it fade. */
const FADE_MS = 700;
const REST_MS = 1500;

/** One step of the word: one at a time, under somebody who keeps still in that state, and each for good once it was read. */
export function stepStateWord(state: StateWord, inputs: StateWordInputs): StateWordStep {
  const { view, since, wasRead } = state;
  const { now, crew, taught, isVisible, summaryOf, prefersReducedMotion } = inputs;
  const fits = (crewmate: CrewmateFrame, word: CrewWord) =>
    crewmate.phase === 'orbiting' && crewmate.status === word && crewmate.id !== summaryOf;

  if (view?.on) {
    const holds = isVisible && crew.some((crewmate) => crewmate.id === view.id && fits(crewmate, view.word));
    if (holds && now - since < SHOWN_MS) return { state };
    return { state: { view: { ...view, on: false }, since: now, wasRead: now - since >= READ_MS } };
  }
  if (view) {
    if (!prefersReducedMotion && now - since < FADE_MS) return { state };
    const rested = { view: null, since: now, wasRead: false };
    return wasRead ? { state: rested, taught: view.word } : { state: rested };
  }
  if (!isVisible || now - since < REST_MS) return { state };
  for (const word of ['working', 'idle'] as const) {
    const crewmate = taught[word] ? undefined : crew.find((one) => fits(one, word));
    if (crewmate) return { state: { view: { id: crewmate.id, word, on: true }, since: now, wasRead: false } };
  }
  return { state };
}
