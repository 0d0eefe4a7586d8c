import type { WakeFacts } from './wakeWords.ts';

/** A suggested way out of what holds a task: the steerwright's tool that takes it, with its arguments. */
export interface HoldWay {
  readonly label: string;
  readonly tool: string;
  readonly args: Readonly<Record<string, unknown>>;
}

/** Something a model must hear, kept as facts; the words are made when a turn serves it. */
export interface TypedWake {
  readonly facts: WakeFacts;
  readonly ways?: readonly HoldWay[];
  /** Names the fact: a lane takes a wake with this name once for each matter. */
  readonly once?: string;
  /** Words that stand in place of those of its kind. */
  readonly text?: string;
}

/** A wake whose fact is told once. */
export type OnceWake = TypedWake & { readonly once: string };

/** What a lane takes: a wake, or words that are served as they stand. */
export type WakeBody = TypedWake | string;

/** A wake as a lane gives it back. Another version may have written it: of an unknown kind, or with other facts. */
export interface SavedWake {
  readonly facts: SavedFacts;
  readonly ways?: readonly HoldWay[] | undefined;
  readonly text?: string | undefined;
}

export interface SavedFacts {
  readonly kind: string;
  readonly [field: string]: unknown;
}

export interface PlainWords {
  readonly text: string;
  readonly facts?: undefined;
  readonly ways?: undefined;
}
