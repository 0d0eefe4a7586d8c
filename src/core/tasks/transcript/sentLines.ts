import type { CrewSender } from '../../../shared/records/crewTranscript.ts';
import type { TaskActor } from '../../../shared/records/task.ts';
import type { TaskEvent } from '../../../shared/records/taskEvent.ts';
import { REDACTED_INSTRUCTIONS, redactObserveText } from '../../common/redactObserveText.ts';
import { recordOf } from '../../session/records/sessionFile.ts';
import { RESTART_REPLAY_NOTE } from '../../wakes/renderWake.ts';

/** A part of what a crewmate was served: a steer that the task's record has, the app's note on a restart, or other words. */
export type PromptPart =
  | { readonly kind: 'steer'; readonly steer: TaskEvent }
  | { readonly kind: 'note' | 'words'; readonly text: string };

const BETWEEN = '\n\n';

/**
 * Finds a task's steers in the prompts of its crewmate. One prompt may serve several of them, beside the brief or a note
 * of the app, and the record holds a steer's words without the secrets in them.
 */
export class SentLines {
  /** By their words, those that say the same in the order in which they were sent. */
  readonly #steers: ReadonlyMap<string, readonly TaskEvent[]>;
  /** How many paragraphs a steer can have, the most first. */
  readonly #lengths: readonly number[];
  readonly #seen = new Map<string, number>();

  constructor(steers: readonly TaskEvent[]) {
    const paragraphs = steers.map((steer) => ({ steer, words: paragraphsOf(steer.text) }));
    this.#steers = Map.groupBy(steers, ({ text }) => paragraphsOf(text).join(BETWEEN));
    this.#lengths = [...new Set(paragraphs.map(({ words }) => words.length))].toSorted((a, b) => b - a);
  }

  partsOf(prompt: string): readonly PromptPart[] {
    // A secret that goes on over several paragraphs is told only from the whole.
    const whole = this.#take(redactObserveText(prompt.trim()));
    if (whole) return [whole];
    const words = paragraphsOf(prompt);
    const parts: PromptPart[] = [];
    for (let at = 0; at < words.length; ) {
      const length = this.#lengths.find((count) => this.#steers.has(wordsAt(words, at, count))) ?? 1;
      const text = wordsAt(words, at, length);
      const last = parts.at(-1);
      const steer = this.#take(text);
      if (steer) parts.push(steer);
      else if (text === RESTART_REPLAY_NOTE) parts.push({ kind: 'note', text });
      else if (last?.kind === 'words') parts.splice(-1, 1, { ...last, text: last.text + BETWEEN + text });
      else parts.push({ kind: 'words', text });
      at += length;
    }
    return parts;
  }

  /** The steers that stood in no prompt so far. */
  unread(): readonly TaskEvent[] {
    return [...this.#steers].flatMap(([words, steers]) => steers.slice(this.#seen.get(words) ?? 0));
  }

  /** Words that are served more often than they were sent were taken back and served again. */
  #take(words: string): PromptPart | undefined {
    const steers = this.#steers.get(words);
    const seen = this.#seen.get(words) ?? 0;
    const steer = steers?.[seen] ?? steers?.at(-1);
    if (steer === undefined) return undefined;
    this.#seen.set(words, seen + 1);
    return { kind: 'steer', steer };
  }
}

/** The sender's own words, without what the app put around them. */
export function ownWords({ text, data }: Pick<TaskEvent, 'text' | 'data'>): string {
  const { from, to } = recordOf(data?.words) ?? {};
  return typeof from === 'number' && typeof to === 'number' ? text.slice(from, to) : text;
}

export function senderOf(actor: TaskActor): CrewSender {
  return actor === 'captain' || actor === 'steerwright' ? actor : 'app';
}

/** The paragraphs without their secrets. Instructions can't be told by their later ones, so all that follows goes too. */
function paragraphsOf(text: string): readonly string[] {
  const paragraphs = text.trim().split(BETWEEN).map(redactObserveText);
  const instructions = paragraphs.indexOf(REDACTED_INSTRUCTIONS);
  return instructions === -1 ? paragraphs : paragraphs.slice(0, instructions + 1);
}

function wordsAt(paragraphs: readonly string[], at: number, count: number): string {
  return paragraphs.slice(at, at + count).join(BETWEEN);
}
