import type { DecisionQuestion, Decisions } from '../decision.ts';

const HOUR_MS = 60 * 60_000;

/** An account whose allowance is spent, and that has resets saved up. */
export interface SpentAccount {
  readonly resets: number;
  /** How long until its allowance comes back by itself, where the provider says so. */
  readonly backInMs: number | undefined;
  readonly working: number;
}

const QUESTION: DecisionQuestion = {
  instruction:
    'The allowance of the only account that can serve this work is spent. A saved reset fills it at once and is gone then. Is it worth one now?',
  options: [
    { value: 'use', meaning: 'work is held up for hours, and a reset is well spent on it' },
    { value: 'wait', meaning: 'the allowance comes back soon, or hardly anything waits for it' },
  ],
  abstention: 'wait',
  contract: 1,
};

/** Whether a model says that a saved reset is to be used. Without a clear answer the account waits. */
export async function isUseAnswered(
  decisions: Pick<Decisions, 'decide'>,
  { resets, backInMs, working }: SpentAccount,
): Promise<boolean> {
  const facts = {
    'allowance left, in percent': 0,
    'hours until it comes back by itself': backInMs === undefined ? null : Math.round(backInMs / HOUR_MS),
    'saved resets': resets,
    'agents at work': working,
  };
  const caller = { purpose: 'saved-reset', use: 'saved-reset' } as const;
  const { use } = await decisions.decide(caller, { facts }, { use: QUESTION });
  return use.outcome === 'answered' && use.value === 'use';
}
