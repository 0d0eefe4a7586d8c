import type { ZwUsage } from '../../shared/records/usage.ts';
import type { ModelRef } from '../session/contract.ts';
import type { DecisionAnswer, DecisionQuestion, DecisionState } from './decision.ts';
import { type Questions, questionVersion } from './renderQuestion.ts';

export interface DecisionCall {
  /** The task or the purpose that it is paid for under. */
  readonly owner: string;
  readonly questions: Questions;
  readonly state: DecisionState;
  readonly signal: AbortSignal;
}

export interface DecisionBurn {
  readonly accountId?: string;
  readonly model?: ModelRef;
  readonly usage: ZwUsage;
}

export interface ModelDecisions {
  readonly answers: Readonly<Record<string, DecisionAnswer>>;
  readonly usage: readonly DecisionBurn[];
}

/** Whoever answers closed questions. */
export interface DecisionModel {
  readonly id: string;
  /** A vendor's own, reached with a key that the person gave the app for it. */
  readonly native: boolean;
  decide(call: DecisionCall): Promise<ModelDecisions>;
}

/** Who answers, and in which version; without a version of its own, that of the words it was served. */
export interface Answerer {
  readonly source: string;
  readonly served: string;
  readonly version?: string;
  readonly model?: string;
}

/** An answer to each question; one without a value among its options failed for the reason given. */
export function answersBy(
  { source, served, version, model }: Answerer,
  questions: Questions,
  chosenFor: (name: string, question: DecisionQuestion) => string | undefined,
  reason: string,
): ModelDecisions['answers'] {
  const answers = Object.entries(questions).map(([name, question]): [string, DecisionAnswer] => {
    const value = chosenFor(name, question);
    const isOffered = question.options.some((option) => option.value === value);
    const by = { source, version: version ?? questionVersion(question, served), ...(model && { model }) };
    if (value === undefined || !isOffered) {
      return [name, { value: question.abstention, outcome: 'failed', ...by, reason }];
    }
    return [name, { value, outcome: value === question.abstention ? 'abstained' : 'answered', ...by }];
  });
  return Object.fromEntries(answers);
}
