/*
 * Holds what the card tools of crewmates and of the steerwright have in common: the fields that an
 * author fills in, their conversion to the app's form, and the words for a card shown or refused.
 * Each tool spreads cardFields into its own schema, passes the parsed result to cardFrom, and adds
 * the body itself.
 */
import { z } from 'zod';
import { agentEffectSchema, putOffUntilSchema } from '../../shared/cards/actions.ts';
import { parseStableCardId } from '../../shared/cards/ids.ts';
import { givenFields } from '../../shared/common/givenFields.ts';
import { CARD_MECHANICS } from './cardMechanics.ts';
import type { EmittedAction, EmittedCardInput } from './crewmateToolDelegate.ts';
import { isoTime, optionalText, required } from './fields.ts';

export const EMIT_CARD_TOOL_NAME = 'emit_card';
export const CLOSE_CARD_TOOL_NAME = 'close_card';

/** What every author's card tool says of its cards. */
export const EMIT_CARD_WORDS =
  "every action closes the card, and changes come by reply, never a revise button. Reuse an open card's id to revise it in place when new information augments or overlaps it.";

/**
 * Taken by position, so the order of the options in the shared schema matters here. The date kind
 * is written anew below, because an author gives an ISO time where the card holds milliseconds.
 */
const [word, close] = putOffUntilSchema.options;

const actionSchema = z.object({
  id: required('id').describe('Such as "keep-it"; the answer names it.'),
  label: required('label').describe("The button's words."),
  default: z.boolean().optional().describe('True on the one step that you would take.'),
  effect: agentEffectSchema
    .optional()
    .describe('What the app does on the click besides telling you. Most choices need none.'),
  danger: z.boolean().optional().describe("True when it can't be undone."),
  declines: z
    .boolean()
    .optional()
    .describe('True on your own way to say no; the card has a Decline otherwise.'),
  until: z
    .discriminatedUnion('kind', [word, close, z.object({ kind: z.literal('date'), at: isoTime })])
    .optional()
    .describe('For a choice that puts the matter off: until then.'),
});

/** The fields that each author's card has. */
export const cardFields = {
  title: required('title').describe('Plain words, without markup.'),
  body: z.string().optional().describe(CARD_MECHANICS),
  actions: z.array(actionSchema).optional().describe('The buttons; none on a note.'),
  id: optionalText.describe('Your own name for the card, in kebab-case, such as "pick-a-colour".'),
  width: z.enum(['wide', 'full']).optional().describe('Asks for a wider card than its body needs.'),
  holds_place: z
    .boolean()
    .optional()
    .describe(
      'True when the card continues what the captain is in the middle of, such as the next round of a game.',
    ),
  expected_revision: optionalText.describe(
    "The revision that you read in the timeline of the card's task, when you revise a card that others write on too.",
  ),
};

/**
 * The body is left out because its source differs: a crewmate may name a file or a saved story,
 * while the steerwright gives only text.
 */
type CardFields = Omit<z.output<z.ZodObject<typeof cardFields>>, 'body'>;

/** What the fields say of a card, but for its body. Throws where they don't make one. */
export function cardFrom(given: CardFields): Omit<EmittedCardInput, 'body'> {
  // A card without actions is a note, and gets an empty list.
  const { title, actions = [], width } = given;
  return {
    title,
    actions: actions.map(actionFrom),
    ...givenFields({ id: parseStableCardId(given.id), width, expectedRevision: given.expected_revision }),
    ...(given.holds_place && { holdsPlace: true }),
  };
}

/**
 * The marks default, danger and declines arrive together in the rest parameter.
 */
function actionFrom({ id, label, effect, until, ...marks }: z.output<typeof actionSchema>): EmittedAction {
  // The schema accepts this pair, so it is caught here: an open effect with folder true and any
  // target but projects throws.
  if (effect?.kind === 'open' && effect.folder && effect.target !== 'projects') {
    throw new Error('folder true goes with target projects');
  }
  // A mark that is false or missing leaves no key, so default: false and no default give the same
  // action. A date is turned into epoch milliseconds: one day after the Unix epoch becomes
  // 86400000. The other until kinds pass unchanged.
  return {
    id,
    label,
    ...(marks.default && { default: true }),
    ...(marks.danger && { danger: true }),
    ...(marks.declines && { declines: true }),
    ...givenFields({ effect }),
    ...(until && { until: until.kind === 'date' ? { kind: 'date', at: Date.parse(until.at) } : until }),
  };
}

/**
 * Returns the error and leaves the throw to the caller, where TypeScript can see that the path
 * ends.
 */
export function cardRefused(problem: string): Error {
  return new Error(`Card refused: ${problem}`);
}

/**
 * The id in brackets is the one that onCard answered, which the author needs to revise the card:
 * "Card shown: Pick a colour (pick-a-colour)".
 */
export function cardShown(title: string, cardId: string): string {
  return `Card shown: ${title} (${cardId})`;
}
