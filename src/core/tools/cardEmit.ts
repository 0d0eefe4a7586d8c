/*
 * Gives a crewmate the tool that shows the captain a card, and checks what the crewmate sends. The
 * tool is bound per delegate, whose abilities decide which fields it offers. A call runs through
 * emit, which turns the fields into a card, has readyCard settle where the body comes from, and
 * hands the result to the delegate's onCard. Cards built on another computer enter through
 * cardFromElsewhere instead and meet the same checkedCard, so a rule placed there holds for both
 * ways in. A refusal is a thrown error whose words tell the crewmate what to change.
 */
import { mkdir, stat } from 'node:fs/promises';
import { z } from 'zod';
import {
  agentEffectSchema,
  cardActionSchema,
  mergeEffectOf,
  settleEffectOf,
} from '../../shared/cards/actions.ts';
import { cardSchema, riskDeclarationSchema } from '../../shared/cards/card.ts';
import { parseStableCardId } from '../../shared/cards/ids.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { givenFields } from '../../shared/common/givenFields.ts';
import { RISK_DIMENSIONS, RISK_LEVELS, RISK_WHY_MAX } from '../../shared/words/risk.ts';
import { readNamedFile } from '../common/namedFile.ts';
import { pathWithin } from '../common/pathWithin.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { boundTool } from './boundTool.ts';
import { askedOfBrowser, browserFields, browserNotes } from './cardBrowser.ts';
import {
  cardFields,
  cardFrom,
  cardRefused,
  cardShown,
  EMIT_CARD_TOOL_NAME,
  EMIT_CARD_WORDS,
} from './cardFields.ts';
import { lintCrewmateCard } from './cardLint.ts';
import { verifyCardImages } from './cardPictures.ts';
import { CardRefusedError } from './cardRefusedError.ts';
import { type CrewCall, crewCall } from './crewCall.ts';
import { crewmateTool } from './crewmateTool.ts';
import type { CrewmateToolDelegate, EmittedAction, EmittedCardInput } from './crewmateToolDelegate.ts';
import { optionalText, required } from './fields.ts';

/** A body is read and checked in one go, while the whole core waits. */
const BODY_FILE_MAX_BYTES = 5_000_000;

/**
 * Thrown in two places: by readyCard when the number of body sources isn't one, and by checkedCard
 * when a story sits on a card that may not tell it.
 */
const BODY_REFUSAL =
  'give exactly one of body or body_file. A saved-story merge card gives presentation: the newest revision prepare_change returned at the committed version. Publish it with open_change before the card, except on local-only work, which skips publication. After a push the host republishes the published story; a story whose words changed needs a new revision.';

/**
 * The fields that a bound tool has whatever the delegate can do; bind extends this schema and
 * never narrows it.
 */
const plainCard = z.object({
  ...cardFields,
  body_file: optionalText.describe(
    'The body as a file in your folder for card bodies, for one too long to write out again. A name that is not there is answered with where the folder is.',
  ),
  answering: z
    .boolean()
    .optional()
    .describe('True on the card that gives the answer which your task is for.'),
  allows: z
    .object({
      action: required('action').describe('The id of the action that says yes.'),
      covers: required('covers').describe(
        'What that yes covers, as the body says it: what, where and how much.',
      ),
    })
    .optional()
    .describe(
      'On a card that asks for a consent which is to last: the yes then stands for this work and its retries until the captain takes it back.',
    ),
});

/** The card of a crewmate that can save the story of its change. */
const storyCard = plainCard.extend({
  presentation: z
    .int()
    .optional()
    .describe('The revision of the saved story that the card shows in place of a body.'),
  since_seen: optionalText.describe('In one line, what changed since the captain saw the story.'),
  risk: z
    .partialRecord(
      z.enum(RISK_DIMENSIONS),
      z.object({ level: z.enum(RISK_LEVELS), why: z.string().trim().max(RISK_WHY_MAX) }),
    )
    .optional()
    .describe('How risky the merge is that the card offers, for each thing that matters.'),
});

/** What the card of a crewmate may ask that records how its change was proven. */
const provingFields = {
  validationDecision: z
    .object({
      request: required('request').describe('The id of the request that you recorded.'),
      action: required('action').describe('The id of the action that approves it.'),
    })
    .optional()
    .describe(
      "On a card that asks the captain to approve one request of your change's live validation. The yes then stands like one that allows says.",
    ),
};

/**
 * Shared by the unbound tool and the bound one, so that both go by the same name and description.
 */
const words = {
  name: EMIT_CARD_TOOL_NAME,
  label: 'Emit card',
  description: `Shows the captain a card about your task, at the end of your turn: ${EMIT_CARD_WORDS}`,
};

export const EMIT_CARD_TOOL = crewmateTool({
  ...words,
  parameters: plainCard,
  // Without onCard there is nowhere to show a card, so there is no bound tool. Otherwise the
  // schema grows step by step with what the delegate offers.
  bind: (delegate) => {
    const { onCard, onPrepareChange, keepsValidation, browser } = delegate;
    if (onCard === undefined) return undefined;
    const card = onPrepareChange ? storyCard : plainCard;
    const proving = keepsValidation ? card.extend(provingFields) : card;
    const parameters = browser ? proving.extend(browserFields) : proving;
    return boundTool({
      ...words,
      parameters,
      // onCard is set again because the check above narrows only the destructured constant, not
      // the property of delegate that Emitting requires.
      run: (card, call: CrewCall) => emit(card, { ...delegate, onCard }, call),
    });
  },
});

type Emitting = CrewmateToolDelegate & Required<Pick<CrewmateToolDelegate, 'onCard'>>;
/**
 * Joins the fields of every variant of the schema, so that one emit serves them all. The story
 * fields are partial, since a tool bound to plainCard yields none of them.
 */
type GivenCard = z.output<typeof plainCard> &
  Partial<z.output<typeof storyCard>> &
  z.output<z.ZodObject<typeof provingFields>> &
  z.output<z.ZodObject<typeof browserFields>>;

/**
 * cardFrom stands before the try: what it throws goes straight to the caller without
 * onCardRefused, since there are no converted actions yet to tell whether a merge was offered.
 */
async function emit(given: GivenCard, delegate: Emitting, call: CrewCall): Promise<string> {
  const card = cardFrom(given);
  try {
    const browser = await askedOfBrowser(given, delegate);
    const shown = { ...(await readyCard(given, card, delegate)), ...(browser && { browser }) };
    // The browser and the body are awaited above, and the call may have been aborted meanwhile;
    // such a card must not go up.
    call.signal.throwIfAborted();
    // A kept sign-in that failed is marked before its browser is paused.
    const notes = browserNotes(given, delegate);
    // The first line names the card and its id, and each note follows on a line of its own.
    return [cardShown(card.title, await delegate.onCard(shown, call)), ...notes].join('\n');
  } catch (error) {
    // The crewmate's report may still say that this card went up, so whoever reads it must know better.
    if (
      !call.signal.aborted &&
      card.actions.some((action) => mergeEffectOf(action) ?? settleEffectOf(action))
    ) {
      // It is told by itself, whatever becomes of the card's own call.
      const { signal } = new AbortController();
      // Reached only for a card with a merge or settle action whose call was not aborted. The new
      // controller is never aborted, so the end of the card's call can't cancel this report.
      delegate.onCardRefused?.({ title: card.title, ...refusalOf(error) }, crewCall(signal));
    }
    throw error;
  }
}

/** The card as the app takes it: with a body that passes every check and names nothing of the working copy. */
async function readyCard(
  given: GivenCard,
  card: Omit<EmittedCardInput, 'body'>,
  delegate: Emitting,
): Promise<EmittedCardInput> {
  const { body, body_file: file, presentation, since_seen: sinceSeen, risk, answering } = given;
  const { allows, validationDecision } = given;
  // Counts what is defined, not what is filled: an empty body alone counts as one and passes here,
  // while an empty body beside presentation 3 counts as two and is refused.
  const bodies = [body, file, presentation].filter((each) => each !== undefined).length;
  if (bodies !== 1) throw cardRefused(BODY_REFUSAL);
  // A story card gets an empty body, which checkedCard insists on. A false answering is left out
  // instead of being passed on.
  const written: EmittedCardInput = {
    ...card,
    body: file === undefined ? (body ?? '') : await bodyIn(file, delegate.cardBodiesDir),
    ...givenFields({
      presentationRevision: presentation,
      sinceSeen,
      riskDeclaration: risk && { declared: risk },
      allows,
      validationDecision,
    }),
    ...(answering && { answering: true }),
  };
  return checkedCard(written, delegate);
}

/** What another computer may say of a crewmate's card: what the tool has there, and nothing that only the app's own cards do. */
const sentCard = z.object({
  title: required('title'),
  body: z.string(),
  actions: z.array(
    cardActionSchema
      .omit({ labelSaid: true, variant: true })
      .extend({ effect: agentEffectSchema.optional() }),
  ),
  id: optionalText,
  width: z.enum(['wide', 'full']).optional(),
  holdsPlace: z.literal(true).optional(),
  expectedRevision: z.string().optional(),
  presentationRevision: z.int().optional(),
  sinceSeen: z.string().optional(),
  riskDeclaration: riskDeclarationSchema.optional(),
  answering: z.literal(true).optional(),
  allows: cardSchema.shape.allows,
  validationDecision: cardSchema.shape.validationDecision,
});

/**
 * A card that a crewmate's tool has built on another computer, through the same checks once more: what comes from there can say
 * anything.
 */
export function cardFromElsewhere(
  card: unknown,
  delegate: Omit<CrewmateToolDelegate, 'onCard'>,
): Promise<EmittedCardInput> {
  // The parse throws on a wrong shape and drops keys that the schema doesn't name, such as browser
  // or an action's labelSaid. The id is taken out because it still has to pass parseStableCardId,
  // as in cardFrom.
  const { id, ...sent } = sentCard.parse(card);
  const stableId = parseStableCardId(id);
  const given = givenFields({ ...sent, id: stableId }) as EmittedCardInput;
  return checkedCard({ ...given, actions: sent.actions.map((action) => givenFields(action)) }, delegate);
}

/**
 * The cheap checks on the fields come first, and the files that the body names are read last, for
 * a card that passed all else.
 */
async function checkedCard(
  written: EmittedCardInput,
  {
    taskId,
    workingCopy,
    picturesDir,
    contributionNotes,
    mediaProbe: probe,
  }: Omit<CrewmateToolDelegate, 'onCard'>,
): Promise<EmittedCardInput> {
  const { actions, allows, validationDecision } = written;
  const isStory = written.presentationRevision !== undefined;
  // A story needs a merge action, or no actions at all where contributionNotes is set. With
  // presentationRevision 4 and a single action that merges nothing, the card is refused.
  const mayTellStory = actions.some(mergeEffectOf) || (contributionNotes && actions.length === 0);
  if (isStory && !(mayTellStory && written.body === '')) throw cardRefused(BODY_REFUSAL);
  // Both consents follow one rule: the named id must belong to an action of this card that saysYes
  // accepts. If allows names "later" and that action has an until, the card is refused.
  for (const [field, asks] of Object.entries({ allows, validationDecision })) {
    if (!asks || actions.some((action) => action.id === asks.action && saysYes(action))) continue;
    throw cardRefused(
      `${field} names "${asks.action}", which must be the action of this card that says yes, without a merge.`,
    );
  }
  const problem = lintCrewmateCard(written);
  if (problem !== undefined) throw cardRefused(problem);
  // A story has an empty body and so no pictures to verify. Without a task id, a working copy or a
  // pictures folder, the card goes on with its pictures unchecked.
  if (isStory || taskId === undefined || workingCopy === undefined || picturesDir === undefined)
    return written;
  try {
    return {
      ...written,
      ...(await verifyCardImages(written.body, { taskId, workingCopy, picturesDir, probe })),
    };
  } catch (error) {
    // The message is wrapped to read like the other refusals; a thrown value that is no Error
    // passes through as it is.
    throw error instanceof Error ? cardRefused(error.message) : error;
  }
}

/** A merge is approved for itself alone, and a put-off or a no allows nothing. */
function saysYes(action: EmittedAction): boolean {
  // An action with no effect and no marks counts as a yes; one that settles is ruled out just as a
  // merge is.
  return !action.declines && !action.until && !mergeEffectOf(action) && !settleEffectOf(action);
}

async function bodyIn(file: string, folder: string | undefined): Promise<string> {
  if (folder === undefined)
    throw cardRefused('this task has no folder for card bodies: give the body itself.');
  // Made before the lookup, so that the folder which the refusal below names is there to be
  // written to. Mode 0o700 keeps a newly made one to its owner.
  await mkdir(folder, { recursive: true, mode: 0o700 });
  // Undefined stands both for a missing file and for a path that leads out of the folder; both get
  // the same answer.
  const path = await unlessMissing(pathWithin(folder, file));
  if (path === undefined || !(await stat(path)).isFile())
    throw cardRefused(`body_file ${file} is no file in ${folder}: write it there.`);
  // The limit is the reader's, so a file over 5,000,000 bytes comes back as not whole and is
  // refused, never shown cut short.
  const { data, isWhole } = readNamedFile(path, { limitBytes: BODY_FILE_MAX_BYTES });
  if (!isWhole)
    throw cardRefused(`body_file ${file} is larger than ${BODY_FILE_MAX_BYTES.toLocaleString('en')} bytes.`);
  // Bytes that aren't valid UTF-8 become replacement characters and raise no error.
  return data.toString('utf8');
}

/**
 * Refusals made by cardRefused are plain errors, so they are told with the reason "refused"; only
 * a CardRefusedError brings a reason of its own.
 */
function refusalOf(error: unknown): Pick<CardRefusedError, 'reason' | 'why'> {
  if (error instanceof CardRefusedError) return { reason: error.reason, why: error.why };
  return { reason: 'refused', why: errorWords(error) };
}
