import { setImmediate as letOthersGo } from 'node:timers/promises';
import type { TaskRecord } from '../../../shared/records/task.ts';
import { QueueOfOne } from '../../common/queueOfOne.ts';
import { ConversationRewrittenError, type ReadPlaces } from './keptSessions.ts';
import type { StoryLine } from './sessionStory.ts';

/** How many tasks' conversations are held, to be read on from where they were left. */
const HELD_TASKS = 4;
/** How many lines are looked through for secrets before others have their turn. */
const LINES_AT_ONCE = 50;

export interface WantedReading<Made, Answer> {
  readonly begin: () => Made;
  /** Whether what was made earlier can be gone on with. */
  readonly goesOn: (made: Made) => boolean;
  readonly answer: (made: Made) => Answer;
}

interface ReadSoFar<Made> {
  readonly places: ReadPlaces;
  readonly made: Made;
}

interface Held<Made> {
  readonly queue: QueueOfOne;
  soFar?: ReadSoFar<Made> | undefined;
}

export interface ReadSessions<Source, Line> {
  read(
    source: Source,
    places: ReadPlaces,
  ): AsyncIterable<{ readonly conversation: string; readonly lines: readonly Line[] }>;
}

/** Makes something of tasks' conversations, line by line. A new look costs only what they gained since. */
export class ConversationReadings<
  Made,
  Line = StoryLine,
  Source extends { readonly id: string } = TaskRecord,
> {
  readonly #sessions: ReadSessions<Source, Line>;
  readonly #add: (made: Made, line: Line, conversation: string) => void;
  /** Those that were looked at last, the latest at the end. */
  readonly #held = new Map<string, Held<Made>>();

  constructor(
    sessions: ReadSessions<Source, Line>,
    add: (made: Made, line: Line, conversation: string) => void,
  ) {
    this.#sessions = sessions;
    this.#add = add;
  }

  read<Answer>(source: Source, { begin, goesOn, answer }: WantedReading<Made, Answer>): Promise<Answer> {
    const held = this.#heldOf(source.id);
    return held.queue.run(async () => {
      const { soFar: before } = held;
      // A read that breaks off has lost its place.
      held.soFar = undefined;
      const anew = () => ({ places: new Map(), made: begin() });
      let soFar = before && goesOn(before.made) ? before : anew();
      if (!(await this.#readOn(source, soFar))) {
        soFar = anew();
        await this.#readOn(source, soFar);
      }
      held.soFar = soFar;
      return answer(soFar.made);
    });
  }

  /**
   * Answers false where a conversation goes on that a later one was read behind, since its lines belong in between, and
   * where one was rewritten.
   */
  async #readOn(source: Source, { places, made }: ReadSoFar<Made>): Promise<boolean> {
    const before = [...places.keys()];
    try {
      for await (const { conversation, lines } of this.#sessions.read(source, places)) {
        if (before.includes(conversation) && conversation !== before.at(-1)) return false;
        for (const [place, line] of lines.entries()) {
          if (place % LINES_AT_ONCE === LINES_AT_ONCE - 1) await letOthersGo();
          this.#add(made, line, conversation);
        }
      }
    } catch (error) {
      if (error instanceof ConversationRewrittenError) return false;
      throw error;
    }
    return true;
  }

  #heldOf(taskId: string): Held<Made> {
    const held = this.#held.get(taskId) ?? { queue: new QueueOfOne() };
    this.#held.delete(taskId);
    this.#held.set(taskId, held);
    const [oldest] = this.#held.keys();
    if (this.#held.size > HELD_TASKS && oldest !== undefined) this.#held.delete(oldest);
    return held;
  }
}
