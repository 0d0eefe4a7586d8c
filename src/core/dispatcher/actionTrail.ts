import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { ActionLine } from '../../shared/actions/actionLine.ts';
import { inLanguage, SOURCE_LANGUAGE } from '../../shared/i18n/language.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import { type CoreActor, currentActor } from '../actor.ts';

/** How long the captain's next step on the same setting still belongs to the line of the last one. */
export const SETTLE_MS = 10_000;

/** Keeps the changes that were made, each as a closed task of kind "operation" titled with its words. */
export interface ActivityTrail {
  /** Keeps a change and answers its operation's id. */
  record(title: string): string;
  /** Titles an operation anew; false when it is no longer there. */
  reword(operationId: string, title: string): boolean;
}

export interface ActionTrailOptions {
  readonly activity: ActivityTrail;
  /** The run whose line is Activity's newest, if its newest line is a run's. */
  readonly activityRun: () => string | undefined;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly now: () => number;
}

/** A request that was carried out, with what the line's read answered before and after it. */
export interface CarriedOut {
  readonly args: readonly unknown[];
  readonly result: unknown;
  readonly from: unknown;
  readonly to: unknown;
  /** What the change says of itself, where only its owner knows what came of it. */
  readonly said?: string | undefined;
}

/** Where the captain changes something: steps that agree in all of it run together. */
interface Place {
  /** The catalog line. */
  readonly name: string;
  /** What of several things the line can change, such as a project or an account. */
  readonly target: string;
  readonly panel: string | undefined;
}

/** The captain's steps on one setting in quick succession, which share one line in Activity. */
interface Run {
  readonly id: string;
  readonly place: Place;
  readonly operationId: string;
  /** What the line's read answered before the first step. */
  readonly from: unknown;
  /** The time of the latest step. */
  readonly at: number;
}

/** Leaves one line in Activity for each change of a setting, and none for a request that changed nothing. */
export class ActionTrail {
  readonly #options: ActionTrailOptions;
  #open: Run | undefined;

  constructor(options: ActionTrailOptions) {
    this.#options = options;
  }

  settle(name: string, line: ActionLine, step: CarriedOut): void {
    const actor = currentActor();
    const settled = inItsWindow(settledBy(line, step), actor);
    if (settled === undefined) return;
    const { activity, now } = this.#options;
    const captain = actor?.kind === 'captain';
    const place = { name, target: settled.target, panel: captain ? actor.panel : undefined };
    const open = captain ? this.#runAt(place) : undefined;
    if (open !== undefined) {
      // Back at the run's first value, the line tells the last step, which did happen.
      const words = settledBy(line, { ...step, from: open.from })?.words ?? settled.words;
      if (activity.reword(open.operationId, words)) {
        this.#open = { ...open, at: now() };
        this.#show(open.id, words);
        return;
      }
    }
    const operationId = activity.record(settled.words);
    const run = { id: randomUUID(), place, operationId, from: step.from, at: now() };
    this.#open = captain ? run : undefined;
    this.#show(run.id, settled.words);
  }

  /** The open run, when a step at this place still belongs to it. */
  #runAt(place: Place): Run | undefined {
    const open = this.#open;
    return open !== undefined &&
      isDeepStrictEqual(open.place, place) &&
      this.#options.now() - open.at <= SETTLE_MS &&
      this.#options.activityRun() === open.id
      ? open
      : undefined;
  }

  /** Activity writes a run's line once and rewrites it in place from then on. */
  #show(runId: string, text: string): void {
    this.#options.broadcastEvent({ type: 'personalized', text, run: { id: runId } });
  }
}

interface Settled {
  /** The line's English words. */
  readonly words: string;
  readonly target: string;
}

/** What a step settled, or nothing when it changed nothing. */
function settledBy(line: ActionLine, { args, result, from, to, said }: CarriedOut): Settled | undefined {
  const [first] = args;
  const named = typeof first === 'string' ? first : '';
  if (said !== undefined) return { words: said, target: named };
  return inLanguage(SOURCE_LANGUAGE, () => {
    const facts =
      line.trailOf === undefined ? changedValue(line, from, to) : line.trailOf(args, result, from);
    if (facts === undefined) return undefined;
    const words = line.trailOf === undefined && line.settled ? line.settled(from, to) : line.done(facts);
    return { words, target: line.targetOf?.(facts) ?? named };
  });
}

/** Says whose window it was, where that is another computer's. */
function inItsWindow(settled: Settled | undefined, actor: CoreActor | undefined): Settled | undefined {
  const window = actor?.kind === 'steerwright' ? actor.window : undefined;
  if (!settled || !window) return settled;
  return { ...settled, words: `${settled.words.replace(/ on this computer$/, '')} on ${window.name}` };
}

function changedValue(line: ActionLine, from: unknown, to: unknown): unknown {
  const value = line.readValue(to);
  return isDeepStrictEqual(line.readValue(from), value) ? undefined : value;
}
