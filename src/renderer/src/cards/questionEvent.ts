/** Asks the shown card for a step through the questions of its body; dispatched on the body. */
export const QUESTION_EVENT = 'zw-question';

export interface QuestionEventDetail {
  readonly step: 1 | -1;
  /** Go to the next question without an answer. */
  readonly unpicked: boolean;
}

export function askQuestionStep(body: Element | undefined, step: 1 | -1, unpicked = false): void {
  const detail: QuestionEventDetail = { step, unpicked };
  body?.dispatchEvent(new CustomEvent(QUESTION_EVENT, { detail }));
}
