/*
 * Declares four tools through which a crewmate carries its own change from checks to merge. Each
 * tool pairs a zod schema, whose descriptions tell the model what to send, with a bind that takes
 * one operation from the delegate and gives a function only when that operation is there. The
 * story links three of them: prepare_change saves it and answers a revision, open_change takes
 * that revision as presentation, and show_merge_card accepts the same story to save on the way.
 * check_change stands beside them and either reads checks or records a judgement. The functions
 * only reshape fields; the operations do the work and their answers come back unchanged.
 */
import { z } from 'zod';
import { givenFields } from '../../shared/common/givenFields.ts';
import { crewmateTool } from './crewmateTool.ts';
import { answeredMessage, optionalText, required, wholeValue } from './fields.ts';

/**
 * Shared by every part of check_change that speaks of one commit, so the wording stays the same in
 * each. It is a plain string: the schema would let a shortened id through, and judging it is left
 * to the operation.
 */
const headSha = z.string().describe('The full id of the commit that you speak of.');
/**
 * Required in a diagnosis, a repair and a rerun, but optional in a declaration, which may speak of
 * something other than one named check.
 */
const check = z.string().describe("The check's name, as the reading gives it.");
/**
 * Required wherever it is used, though an empty string still passes this schema.
 */
const evidence = z.string().describe('What you saw that shows it.');
/**
 * Has no description of its own, because its two uses ask about different things: a conflict
 * repair, and the captain's newer words. In zod, describe returns a new schema, so the text added
 * at one use does not change the other.
 */
const impact = z.enum(['none', 'changed-work', 'unknown']);

/**
 * Promises the model that a call without any field reads. The bind of the tool below keeps that
 * promise, so the two have to change together.
 */
export const CHECK_CHANGE_TOOL_DESCRIPTION =
  'Reads the checks of your change, or records what you know of them; without any field it reads. While checks run, end your turn: you are woken once when they have finished, so never wait for them or ask again. A failed check is yours to judge. Read its log, say in a diagnosis whose fault it is, and mend what your change broke. Every declaration needs evidence, and none of them allows a merge.';

/** The values pass exactly as they were sent: the owner of the checks judges them. */
export const CHECK_CHANGE_TOOL = crewmateTool({
  name: 'check_change',
  label: 'Check change',
  description: CHECK_CHANGE_TOOL_DESCRIPTION,
  parameters: z.object({
    declaration: z
      .object({
        headSha,
        verdict: z.string().describe('Such as "flake"; "settled" says what became of a repair.'),
        check: check.optional(),
        evidence,
        repairId: z.string().optional().describe('For "settled": the repair.'),
        outcome: z.string().optional().describe('For "settled": what it came to.'),
      })
      .optional()
      .describe('What you judge of a check.'),
    diagnosis: z
      .object({
        headSha,
        check,
        classification: z
          .string()
          .describe('Whose fault it is, such as "own-regression" or "baseline-blocked".'),
        evidence,
        dependencyTask: z.string().optional().describe('For "baseline-blocked": the task that mends it.'),
      })
      .optional()
      .describe('Why a check failed.'),
    repair: z
      .object({ headSha, check, evidence })
      .optional()
      .describe('The version that mends a failed check.'),
    rerun: z.object({ headSha, check, evidence }).optional().describe('Runs one failed check again, once.'),
    conflictRepair: z
      .object({
        fromHead: z.string().describe('The approved version that you started from.'),
        newBase: z.string().describe('The base that you brought in.'),
        impact: impact.describe('What the repair changed of the approved work.'),
        changedPaths: z.array(z.string()).describe('What it changed beyond the approved change.'),
        evidence,
      })
      .optional()
      .describe('After a merge conflict in an approved change. Goes alone.'),
    captainGuidance: z
      .object({
        mark: z.int().describe("The number that the captain's words came with."),
        impact: impact.describe('What they change of the approved work.'),
        evidence,
      })
      .optional()
      .describe("After the captain's newer words to you on an approved change."),
    absentChecks: z
      .object({
        headSha,
        evidence,
        localGate: z.string().describe('What you ran in place of checks, and what it said.'),
        project: z.literal(true).optional().describe('When the whole project runs none.'),
      })
      .optional()
      .describe('When no checks run on this version.'),
    batch: z
      .object({
        fix: z.literal(true).optional().describe('When you mend it.'),
        passed: z.string().optional().describe('The version of the batch that passed.'),
        sendBack: z
          .array(z.object({ task: z.string(), reason: z.string() }))
          .optional()
          .describe('The changes to take out.'),
        evidence,
      })
      .optional()
      .describe('What becomes of a batch that is held. Goes alone.'),
    pull: z.int().optional().describe('The number of a pull request to review, in place of your own change.'),
    skipRules: z
      .object({ headSha, method: z.string() })
      .optional()
      .describe("Beside pull: a merge past the branch's rules."),
  }),
  // Turns an empty object into undefined, which is how the operation tells a read from a record.
  // It counts keys, not their content: {} becomes undefined, while { pull: 12 } has one key and is
  // handed on whole. Without this step a read would arrive as a declaration that declares nothing.
  bind: ({ onCheckChange }) =>
    onCheckChange &&
    ((declaration, call) =>
      onCheckChange(Object.keys(declaration).length === 0 ? undefined : declaration, call)),
});

/**
 * An empty list passes, so a required field of this kind must be present but may hold no
 * paragraph.
 */
const paragraphs = z.array(z.string());

/**
 * Used by both prepare_change and show_merge_card, so a field added or renamed here changes what
 * both accept. Rules that span fields, such as the reason that is needed when views is empty,
 * stand only in the descriptions; this object does not compare one field with another. The same
 * goes for the parts of a view: the model learns file, caption and side from the text.
 */
const storySchema = z.object({
  title: required('title').describe("The change's title, also that of its pull request and its card."),
  why: paragraphs.describe('Why the change was made, in paragraphs.'),
  whatChanged: paragraphs.describe('What changed. It is also the text of the commit.'),
  before: paragraphs.describe('How it was.'),
  after: paragraphs.describe('How it is now.'),
  verification: paragraphs.optional().describe('How you know that it works.'),
  views: z
    .array(wholeValue)
    .describe(
      'The pictures and recordings, each { file, caption, side }: a file of your working copy, what is to be seen, and "before" or "after". A recording also names in poster a picture of one of its moments.',
    ),
  noPicture: optionalText.describe('Why there is nothing to show; needed when views is empty.'),
  afterMerge: z
    .array(wholeValue)
    .optional()
    .describe('What the captain does after the merge: steps, or tasks by their keys.'),
  projectText: optionalText.describe("The project's own words for the change, such as the issues it closes."),
});

/**
 * The revision in its answer is what links this tool to open_change, where the model passes it as
 * presentation.
 */
export const PREPARE_CHANGE_TOOL = crewmateTool({
  name: 'prepare_change',
  label: 'Prepare change',
  description:
    'Saves the story of your change for whoever approves it, at the version that you committed. The answer names its revision, which open_change publishes.',
  parameters: z.object({ story: storySchema }),
  // Takes the story out of its wrapper, so the operation receives title, why and the rest directly
  // and not an object with a story inside.
  bind: ({ onPrepareChange }) =>
    onPrepareChange && (({ story }, call) => onPrepareChange(givenFields(story), call)),
});

/**
 * Only the title is required. The schema accepts body and presentation together, or neither, so
 * the choice between them reaches the operation undecided.
 */
export const OPEN_CHANGE_TOOL = crewmateTool({
  name: 'open_change',
  label: 'Open change',
  description:
    "Opens your task's pull request, or gives the open one a new description. Push your branch first.",
  parameters: z.object({
    title: required('title'),
    body: z.string().optional().describe('The description. Leave it out when you give a presentation.'),
    presentation: z
      .int()
      .optional()
      .describe('The revision of the saved story that becomes the description.'),
    branch: optionalText.describe('The branch to merge into, when it is not the usual one.'),
    around: z
      .object({ from: z.string(), to: z.string() })
      .optional()
      .describe('Words to change outside the story of an open pull request.'),
    retryOpening: z
      .boolean()
      .optional()
      .describe('True to open again after an opening that was never answered, once you looked for it there.'),
    retryUploads: z
      .array(z.string())
      .optional()
      .describe('The digests of pictures to send again after an upload that was never answered.'),
  }),
  // The field names already match what the operation takes, so nothing is renamed here, unlike in
  // show_merge_card.
  bind: ({ onOpenChange }) => onOpenChange && ((change, call) => onOpenChange(givenFields(change), call)),
});

/**
 * Made to be called repeatedly for one card: the id ties the calls together, so a new id at a
 * later call would not speak of the same card.
 */
export const SHOW_MERGE_CARD_TOOL = crewmateTool({
  name: 'show_merge_card',
  label: 'Show merge card',
  description:
    'Takes your change to its merge card: publishes the story, checks what must hold and shows the card. The answer says what was done, or what is missing and who supplies it. Call it again with the same id to go on.',
  parameters: z.object({
    id: required('id').describe('A stable id of yours for the card, the same at every call.'),
    story: storySchema.optional().describe('A story to save first, as prepare_change takes it.'),
    reply: optionalText.describe("Your line in the card's thread."),
    answers_message: answeredMessage,
  }),
  // Renames answers_message to answersMessage, as tools speak in snake case and operations in
  // camel case. The story goes through givenFields by itself before the outer object does, and the
  // && leaves an absent story undefined instead of passing undefined to that helper.
  bind: ({ onShowMergeCard }) =>
    onShowMergeCard &&
    (({ id, story, reply, answers_message: answersMessage }, call) =>
      onShowMergeCard(givenFields({ id, story: story && givenFields(story), reply, answersMessage }), call)),
});
