/*
 * Holds the fixed question that decides whether a message is a correction, and turns a saved input
 * into the facts that it is judged by.
 */
import type { DecisionQuestion, DecisionState } from '../../decisions/decision.ts';
import type { CorrectionInput } from './correctionInput.ts';

/**
 * The one answer that opens a case. The consumer compares with this same constant, so option and
 * check can't drift apart; `other` and `unsure` both let the message be dropped.
 */
export const IS_CORRECTION = 'correction';

/** Whether the captain's words are worth offering to keep. */
export const CORRECTION_QUESTION: DecisionQuestion = {
  instruction:
    'A user wrote these words to the AI agents that work on their projects. Do they correct how the work is done, in a way that later work should follow too?',
  options: [
    { value: IS_CORRECTION, meaning: 'they say how such work is to be done from now on' },
    {
      value: 'other',
      meaning: 'they ask for work, ask or answer a question, decide this one matter, or only talk',
    },
    { value: 'unsure', meaning: 'the words leave it open' },
  ],
  abstention: 'unsure',
  contract: 1,
};

export function correctionState({ words, context }: CorrectionInput): DecisionState {
  // Only titles go along, not ids or keys. What is missing becomes null, so the facts have the
  // same fields for each message.
  const { project, task, card, latestReply, earlier, unavailable } = context;
  return {
    facts: {
      words,
      project: project?.title ?? null,
      task: task?.title ?? null,
      on_card: card ?? null,
      answers: latestReply ?? null,
      wrote_before: earlier ?? null,
      context: unavailable ? 'could not be read' : null,
    },
  };
}
