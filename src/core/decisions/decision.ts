import type { DecisionUseId } from '../../shared/words/decisionUses.ts';

/** One closed question. The abstention is one of its options, and what every failed answer says. */
export interface DecisionQuestion {
  readonly instruction: string;
  readonly options: readonly { readonly value: string; readonly meaning: string }[];
  readonly abstention: string;
  /** Counts the meanings that the question has had for whoever reads its answers. */
  readonly contract: number;
  /** Served as it is to the person's own models, in place of the instruction and its options. */
  readonly adapterInstruction?: string;
}

/** What the question is about. */
export interface DecisionState {
  readonly facts: Readonly<Record<string, string | number | null>>;
  /** Served as it is to the person's own models, in place of the facts. */
  readonly adapterText?: string;
}

export interface DecisionCaller {
  /** A short word under which the answer is paid for where there is no task. */
  readonly purpose: string;
  readonly use: DecisionUseId;
  readonly taskId?: string;
}

export interface DecisionAnswer {
  /** One of the question's options. */
  readonly value: string;
  readonly outcome: 'answered' | 'abstained' | 'failed';
  /** What answered, such as "adapted/v1". */
  readonly source: string;
  /** Of the question as it was served, or of the outside model. */
  readonly version: string;
  /** The person's own model that answered: its provider and its id. */
  readonly model?: string;
  /** Why it failed, in one word. */
  readonly reason?: string;
  /** That another model answered in place of the chosen one. */
  readonly detail?: string;
}

/** Asks small closed questions of a model. It never throws: a failure is an answer too. */
export interface Decisions {
  decide<Name extends string>(
    caller: DecisionCaller,
    state: DecisionState,
    questions: Readonly<Record<Name, DecisionQuestion>>,
    signal?: AbortSignal,
  ): Promise<Readonly<Record<Name, DecisionAnswer>>>;
  allowsUse(use: DecisionUseId): boolean;
}
