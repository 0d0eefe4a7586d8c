import { bringIntoSight } from '../../common/bringIntoSight.ts';
import { findWords } from '../../common/findWords.ts';
import { lightFound, showFound } from '../../common/foundLights.ts';
import { rangesOf, type Span, shownText } from '../../common/shownText.ts';
import type { FrameController } from '../../frameRealm/frameController.ts';
import { placeInWindow } from '../../frameRealm/placeInWindow.ts';
import { controllerOf } from '../../frameRealm/shownFrames.ts';

/** The parts of a card that are searched, in reading order. */
const SEARCHED = '[data-card-body], [data-card-facts], [data-thread-cue], [data-thread-list]';
/** How long a match is kept in sight while its frame still grows with the fold that was opened for it. */
const GROWTH_MS = 600;
const READ_TRIES = 20;

/** A stretch of the window's own text. */
interface WindowRun {
  readonly matches: readonly StaticRange[];
}

/** What a frame's document showed at one read. */
interface FrameRun {
  readonly matches: readonly Span[];
  readonly frame: HTMLIFrameElement;
  readonly controller: FrameController;
  readonly read: number;
}

type Run = WindowRun | FrameRun;

/** Finds words in one card, lights them all, and leads from one to the next. */
export class Finding {
  readonly #card: Element;
  #generation = 0;
  #runs: readonly Run[] = [];
  #endFollowing: (() => void) | undefined;

  constructor(card: Element) {
    this.#card = card;
  }

  /** How often the words stand in the card; nothing when they were looked for anew meanwhile. */
  async look(words: string): Promise<number | undefined> {
    this.#generation += 1;
    const generation = this.#generation;
    const isNewest = () => generation === this.#generation;
    const parts = [...this.#card.querySelectorAll(SEARCHED)].filter((part) => part.checkVisibility());
    const runs = await Promise.all(parts.flatMap((part) => runsOf(part, words, isNewest)));
    if (!isNewest()) return undefined;
    this.#runs = runs.flatMap((run) => run ?? []);
    this.#light(undefined);
    for (const run of this.#runs) {
      if ('frame' in run) run.controller.findMark(run.read, run.matches);
    }
    return this.#runs.reduce((sum, { matches }) => sum + matches.length, 0);
  }

  /** Lights one match apart from the others, and brings it into sight where that is wanted. */
  show(match: number, inSight: boolean): void {
    this.#endFollowing?.();
    let before = 0;
    let shown: StaticRange | undefined;
    for (const run of this.#runs) {
      const place = match - before;
      const isHere = place >= 0 && place < run.matches.length;
      before += run.matches.length;
      if ('frame' in run) void this.#showInFrame(run, isHere ? place : null, inSight);
      else if (isHere) shown = run.matches[place];
    }
    this.#light(shown);
    if (shown && inSight) showFound(shown);
  }

  end(): void {
    this.#generation += 1;
    this.#endFollowing?.();
    for (const run of this.#runs) if ('frame' in run) run.controller.findEnd();
    this.#runs = [];
    this.#light(undefined);
  }

  #light(shown: StaticRange | undefined): void {
    lightFound(
      this.#runs.flatMap((run) => ('frame' in run ? [] : run.matches)),
      shown,
    );
  }

  async #showInFrame(
    { frame, controller, read }: FrameRun,
    match: number | null,
    inSight: boolean,
  ): Promise<void> {
    const generation = this.#generation;
    const place = await controller.findShow(read, match, inSight);
    if (!place || generation !== this.#generation) return;
    const bring = () => bringIntoSight(frame.parentElement, placeInWindow(frame, place));
    const growth = new ResizeObserver(bring);
    growth.observe(frame);
    const timer = setTimeout(() => growth.disconnect(), GROWTH_MS);
    this.#endFollowing = () => {
      clearTimeout(timer);
      growth.disconnect();
    };
    bring();
  }
}

/** The runs of a part of the card. A frame that doesn't tell its words has none. */
function runsOf(
  part: Element,
  words: string,
  isNewest: () => boolean,
): readonly (Run | Promise<Run | undefined>)[] {
  const shown = shownText(part);
  const spans = findWords(shown.text, words);
  const between = (from: number, to: number): Run => ({
    matches: rangesOf(
      shown,
      spans.filter(([start]) => start >= from && start < to),
    ),
  });
  let from = 0;
  const runs = shown.frames.flatMap(({ frame, at }) => {
    const run = between(from, at);
    from = at;
    return [run, readFrame(frame, words, isNewest)];
  });
  return [...runs, between(from, shown.text.length)];
}

async function readFrame(
  frame: HTMLIFrameElement,
  words: string,
  isNewest: () => boolean,
): Promise<Run | undefined> {
  const controller = controllerOf(frame);
  // A newer version of the body is drawn behind the one that is read.
  if (!controller || frame.closest('[data-behind]')) return undefined;
  // On a busy computer an answer can come too late.
  for (let tries = 0; tries < READ_TRIES && controller.isReady && isNewest(); tries += 1) {
    const shown = await controller.findRead();
    if (shown) return { frame, controller, read: shown.read, matches: findWords(shown.text, words) };
  }
  return undefined;
}
