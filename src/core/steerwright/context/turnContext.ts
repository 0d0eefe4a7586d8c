import { encode } from '@toon-format/toon';
import { digestOf } from '../../common/digest.ts';
import { OPERATIONAL } from '../../wakes/kindWords.ts';
import {
  type ContextSources,
  type FactRow,
  type MessagePlace,
  messageFacts,
  momentFacts,
  type StandingFact,
  standingFacts,
} from './facts.ts';

export const CONTEXT_HEADER = `${OPERATIONAL} context (not the user)`;
/** Marks a block that holds every fact; any other holds what changed since the last. */
export const DELIVERY_COMPLETE = 'every fact; later blocks hold only what changed';
export const FOLD_RECOVERY =
  'This conversation was shortened, and what came before is only summed up in it. These are all the facts as they stand now.';

export const FRESH_CONVERSATION =
  'This conversation is new, because the one before had grown too long. These are all the facts as they stand now, and its last turns, oldest first:';

/** What a conversation holds of a fact: its digest, or those of its rows. */
type Held = string | ReadonlyMap<string, string>;

export interface ContextBlock {
  readonly text: string;
  /** To be called once the model has read the block: the next one then leaves out what this one told. */
  readonly carried: () => void;
}

type Told = Record<string, string | readonly string[] | readonly FactRow[]>;

/** What each turn is told beside its rows: all there is to know once, and then what changed. */
export class TurnContext {
  readonly #sources: ContextSources;
  #conversation: string | undefined;
  #held: ReadonlyMap<string, Held> | undefined;
  /** What opens the next blocks, until the model has read one of them. */
  #recovery: string | undefined;
  #toldUntil: number;
  #folds = 0;

  /** `toldUntil` is up to when the last run's turns were told what the captain did. */
  constructor(sources: ContextSources, toldUntil = sources.now()) {
    this.#sources = sources;
    this.#toldUntil = toldUntil;
  }

  /** The conversation was shortened, or is a new one that has to go on from another's end. */
  folded(recovery = FOLD_RECOVERY): void {
    this.#held = undefined;
    this.#recovery = recovery;
    this.#folds += 1;
  }

  /** The conversation is the one from before a fresh one was tried, and needs no word of that. */
  returned(): void {
    this.#recovery = undefined;
  }

  /** The block for the next turn of this conversation. A block that no model read is told again. */
  block(conversation: string | undefined, place: MessagePlace = {}): ContextBlock {
    if (conversation !== this.#conversation) this.#held = undefined;
    this.#conversation = conversation;
    const held = this.#held;
    const facts = standingFacts(this.#sources);
    const told: Told = {};
    if (held === undefined) told.delivery = DELIVERY_COMPLETE;
    if (this.#recovery !== undefined) told.recovery = this.#recovery;
    for (const [name, fact] of facts) Object.assign(told, changesOf(name, fact, held?.get(name)));
    const at = this.#sources.now();
    const folds = this.#folds;
    Object.assign(told, Object.fromEntries(momentFacts(this.#sources, place, this.#toldUntil)));
    return {
      text: blockOf(told),
      carried: () => {
        // What was told before the conversation was shortened is no longer in it.
        if (folds !== this.#folds) return;
        this.#held = new Map([
          ...(held ?? []),
          ...[...facts].map(([name, fact]) => [name, heldOf(fact)] as const),
        ]);
        this.#recovery = undefined;
        this.#toldUntil = at;
      },
    };
  }

  /** What a message needs beside it that reaches a turn which runs already; mostly nothing. */
  blockBeside(place: MessagePlace): string | undefined {
    const facts = messageFacts(this.#sources, place);
    return facts.size === 0 ? undefined : blockOf(Object.fromEntries(facts));
  }
}

function blockOf(told: Told): string {
  return `${CONTEXT_HEADER}\n${encode(told)}`;
}

function heldOf(fact: StandingFact): Held {
  return typeof fact === 'string'
    ? digestOf(fact)
    : new Map([...fact].map(([id, row]) => [id, digestOf(row)]));
}

/** The fact as a conversation that holds `held` of it has to be told; nothing when it knows it. */
function changesOf(name: string, fact: StandingFact, held: Held | undefined): Told {
  if (typeof fact === 'string') return held === digestOf(fact) ? {} : { [name]: fact };
  const known = typeof held === 'object' ? held : new Map<string, string>();
  const changed = [...fact].filter(([id, row]) => known.get(id) !== digestOf(row));
  const gone = [...known.keys()].filter((id) => !fact.has(id));
  return {
    ...(changed.length > 0 && { [name]: changed.map(([, row]) => row) }),
    ...(gone.length > 0 && { [`${name}_gone`]: gone }),
  };
}
