import { z } from 'zod';
import { givenFields } from '../../shared/common/givenFields.ts';
import {
  cardFields,
  cardFrom,
  cardRefused,
  cardShown,
  EMIT_CARD_TOOL_NAME,
  EMIT_CARD_WORDS,
} from './cardFields.ts';
import { type CardLintContext, lintSteerwrightCard } from './cardLint.ts';
import type { EmittedCardInput } from './crewmateToolDelegate.ts';
import { answeredMessage, optionalText } from './fields.ts';
import { type ToolOfKind, toolOfKind } from './toolOfKind.ts';

/** A line under a card, without a change of the card. */
export interface CardLine {
  readonly cardId: string;
  readonly words: string;
  /** The captain's message that it answers. */
  readonly answersMessage?: number;
  /** It ends the card. */
  readonly signsOff?: true;
}

export interface SteerwrightCardDelegate<Call> {
  /** Answers the card's id, or throws the app's refusal. */
  readonly onCard: (card: EmittedCardInput, call: Call) => string;
  /** Hears of each card that did not go up, by the id that the steerwright gave it. */
  readonly onCardRefused: (cardId: string | undefined, call: Call) => void;
  /** Answers what came of the line; a miss is words, never thrown. */
  readonly onReply: (line: CardLine, call: Call) => string;
  readonly lint: CardLintContext;
}

const parameters = z.object({
  ...cardFields,
  title: optionalText.describe('Plain words, without markup. Only a line in a thread has none.'),
  task_id: optionalText.describe('The task that the card is about.'),
  review_task_id: optionalText.describe('The review task that the card answers for.'),
  related: z
    .array(z.string().trim())
    .optional()
    .describe('The tasks that the card mentions, by their keys or ids.'),
  answering: z.boolean().optional().describe("True when the card answers the captain's present message."),
  reply: optionalText.describe(
    "Your line in a card's thread. With id and reply alone, the card itself stays as it is.",
  ),
  answers_message: answeredMessage,
  signs_off: z.boolean().optional().describe('True when the line is your last word and ends the card.'),
});

/** The steerwright's tool for its cards. */
export function createEmitCardTool<Call>(delegate: SteerwrightCardDelegate<Call>): ToolOfKind<Call> {
  const { onReply, onCardRefused } = delegate;
  const tool = toolOfKind({
    kind: 'shows',
    name: EMIT_CARD_TOOL_NAME,
    label: 'Emit card',
    description: `Shows the captain a card of yours: ${EMIT_CARD_WORDS}`,
    parameters,
    run: async (given, call: Call) => {
      const { id = '', title, body, actions } = given;
      const line = lineIn(given);
      if (line && title === undefined && body === undefined && actions === undefined) {
        return onReply({ ...line, cardId: id }, call);
      }
      try {
        const card = cardOf(given, delegate.lint);
        const cardId = delegate.onCard(card, call);
        const shown = cardShown(card.title, cardId);
        return line ? `${shown}\n${onReply({ ...line, cardId }, call)}` : shown;
      } catch (error) {
        onCardRefused(given.id, call);
        throw error;
      }
    },
  });
  return { ...tool, run: (args, call) => tool.run(withoutRisk(args), call) };
}

function lineIn(given: z.output<typeof parameters>): Omit<CardLine, 'cardId'> | undefined {
  const { reply: words, answers_message: answersMessage, signs_off: signsOff } = given;
  if (words === undefined) return undefined;
  return { ...givenFields({ words, answersMessage }), ...(signsOff && { signsOff }) };
}

/** The card as the app takes it; throws what keeps it from going up. */
function cardOf(given: z.output<typeof parameters>, lint: CardLintContext): EmittedCardInput {
  const { title, body = '', task_id: taskId, review_task_id: reviewTaskId, answering } = given;
  if (title === undefined) throw new Error('title is required');
  const related = [...new Set(given.related)].filter((reference) => reference !== '');
  const card: EmittedCardInput = {
    ...cardFrom({ ...given, title }),
    body,
    ...givenFields({ taskId, reviewTaskId }),
    ...(related.length > 0 && { relatedTaskIds: related }),
    ...(answering && { answering: true }),
  };
  const problem = lintSteerwrightCard(card, lint);
  if (problem !== undefined) throw cardRefused(problem);
  return card;
}

/** Crewmates declare a card's risk. A model that has read one of theirs may send it here, where it counts for nothing. */
function withoutRisk(args: unknown): unknown {
  if (typeof args !== 'object' || args === null || !('risk' in args)) return args;
  const { risk: _, ...others } = args;
  return others;
}
