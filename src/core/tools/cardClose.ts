/*
 * Defines the tool that takes down one of an author's cards. The same words serve two makers: a
 * factory that is handed the close callback and leaves open what a call carries, and the
 * crewmates' tool, which goes through that factory once it is bound to a delegate.
 */
import { z } from 'zod';
import { givenFields } from '../../shared/common/givenFields.ts';
import { CLOSE_CARD_TOOL_NAME } from './cardFields.ts';
import { crewmateTool } from './crewmateTool.ts';
import { optionalText, required } from './fields.ts';
import { type ToolOfKind, toolOfKind } from './toolOfKind.ts';

export interface ClosedCard {
  readonly cardId: string;
  readonly reason?: string | undefined;
}

const words = {
  name: CLOSE_CARD_TOOL_NAME,
  label: 'Close card',
  description:
    'Takes down one of your cards that no longer applies. Close a decision only when the choice no longer applies; when only its words are out of date, revise it under its id.',
  parameters: z.object({
    card_id: required('card_id').describe("The card's id, as emit_card answered it."),
    reason: optionalText.describe('Why it no longer applies, for the captain.'),
  }),
};

/** The tool for an author whose calls know more than when they are cancelled. */
export function createCloseCardTool<Call>(
  onClose: (end: ClosedCard, call: Call) => Promise<string> | string,
): ToolOfKind<Call> {
  return toolOfKind({
    kind: 'shows',
    ...words,
    // The model's card_id becomes cardId here, so callbacks see only the names of ClosedCard.
    run: async ({ card_id: cardId, reason }, call: Call) => onClose(givenFields({ cardId, reason }), call),
  });
}

export const CLOSE_CARD_TOOL = crewmateTool({
  ...words,
  // A delegate without onCloseCard binds to nothing, so that crewmate gets no such tool.
  bind: ({ onCloseCard }) => onCloseCard && createCloseCardTool(onCloseCard),
});
