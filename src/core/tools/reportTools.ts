/*
 * Declares the tools with which a crewmate speaks of its work: reports, progress notes, replies
 * under its cards, and proposals for further work. In each, the schema checks the call, and the
 * bound function turns its snake_case fields into the delegate's own and fills in defaults. The
 * report does more: it fits its schema to what the delegate takes, and parts the words of the
 * report from what it declares. A tool has nothing to run when the delegate lacks its handler.
 */
import { z } from 'zod';
import { givenFields } from '../../shared/common/givenFields.ts';
import { ORDINARY_NOTE_READ_ACK } from '../wakes/ordinaryNote.ts';
import { boundTool } from './boundTool.ts';
import type { CrewCall } from './crewCall.ts';
import { crewmateTool } from './crewmateTool.ts';
import type { ReportDeclaration } from './crewmateToolDelegate.ts';
import { answeredMessage, optionalText, required, wholeValue } from './fields.ts';

/**
 * The validation field accepts any object, so its published schema says nothing of these keys, and
 * this text is where the model learns them. A change to the shape that its owner expects needs a
 * change here too.
 */
const VALIDATION_WORDS = `One addition to the proof of a change in the running product, by its kind.
"plan": previousRevision (0 for the first), reason, scenarios (each id, drives, adverse), checks (each id, words, resources, cost, account) for what needs the captain's yes.
"run": id, head, scenarioRevision, completion ("complete" or "partial"), verdict ("passed", "failed", or "no-surface" with its reason when nothing runs), observations (each scenario with its result, or with missingCapability and reason), evidence (each the path of a file in your evidence folder, and its scenario).
"request": request, of kind "gap" (id, head, scenario, missingCapability, reason, alternatives of attempted and result, remedies) or "effect" (id, check as planned, allowance).
"decision": request, card, action: which button of your card says yes to it.
"review", a reviewer's alone: verdict ("pass", "findings" or "inconclusive"), risk ("low", "medium" or "high"), coverage ("covered" or "missing"), omitted, findings (each what, and way: "as-planned" where the plan as written is the way to go, else "fix" or "ask").`;

/**
 * Only text is required, so a plain report stays short. The parts that are objects must be whole
 * once they are sent: a check_back needs both its fields, and its minutes may be 0.5 but not 0. An
 * empty files list is refused; leaving the field out is the way to send none. The result passes as
 * unknown, so its fit with the brief isn't judged here.
 */
const reportSchema = z.object({
  text: required('text').describe('What you did, found or need, for the steerwright.'),
  summary: optionalText.describe('The report in one line.'),
  finished: z
    .boolean()
    .optional()
    .describe(`True when the work is finished and nothing remains. ${ORDINARY_NOTE_READ_ACK}`),
  waiting_on_captain: z
    .object({
      reason: z.string().describe('What you wait for.'),
      card_id: optionalText.describe('The card of yours that asks for it.'),
    })
    .optional()
    .describe(`When the work goes on only with the captain. ${ORDINARY_NOTE_READ_ACK}`),
  needs_steerwright: z
    .string()
    .optional()
    .describe('Why the steerwright must act now. It is woken at once, once a turn.'),
  check_back: z
    .object({ minutes: z.number().positive(), waiting_for: required('waiting_for') })
    .optional()
    .describe('When you wait for something outside: you are woken then.'),
  work_wait: z
    .object({ observation: required('observation'), cheapest_way: required('cheapest_way') })
    .optional()
    .describe('When the work stands still: what you see, and the cheapest way on.'),
  recovery_ways: z
    .array(
      z.object({
        action: required('action'),
        approach: required('approach'),
        hold: optionalText.describe('What stands in its way.'),
        basis: optionalText.describe('Why that may be passed.'),
        evidence: required('evidence'),
        next_fact: required('next_fact').describe('What it would show.'),
      }),
    )
    .optional()
    .describe('Ways on for work that is stuck, the best first.'),
  responses: z
    .array(
      z.object({
        request_id: required('request_id'),
        response_id: required('response_id'),
        status: required('status').describe('Such as "answered" or "not-yet-answered".'),
      }),
    )
    .optional()
    .describe('Your answers to requests that you were sent, each by its ids.'),
  result: z.unknown().optional().describe('The typed result, when your brief gives its shape.'),
  validation: wholeValue.optional().describe(VALIDATION_WORDS),
  files: z
    .array(z.string())
    .min(1)
    .optional()
    .describe('Paths of files that another task may need. They are kept as they are now.'),
});

/**
 * Used twice, for the declared tool and for the one that bind makes, so that both carry the same
 * name and description.
 */
const REPORT_WORDS = {
  name: 'report',
  label: 'Report',
  description:
    'Tells the steerwright how the work stands. The steerwright hears only an explicit report, or your final message when a turn ends with text. Report when you are done, stuck or need somebody; a note on the way goes into note_progress.',
};

/**
 * Carries the full schema; the one that a session gets may be narrower, as bind decides.
 */
export const REPORT_TOOL = crewmateTool({
  ...REPORT_WORDS,
  parameters: reportSchema,
  // Gives back a whole tool rather than a function, because the parameters depend on the delegate.
  // One with takesFiles but without keepsValidation omits validation and keeps files, so its model
  // never reads of a field that nobody would take. Spreading false adds no key, which leaves the
  // field in.
  bind: ({ onReport, takesFiles, keepsValidation }) =>
    onReport &&
    boundTool({
      ...REPORT_WORDS,
      parameters: reportSchema.omit({
        ...(!keepsValidation && { validation: true }),
        ...(!takesFiles && { files: true }),
      }),
      // Typed by the full schema even where fields were omitted. That holds because validation and
      // files are optional: an omitted one is simply undefined here. What remains after text,
      // summary and files is what the report declares.
      run: ({ text, summary, files, ...declared }: z.output<typeof reportSchema>, call: CrewCall) => {
        const declaration = declarationOf(declared);
        // A report with only a text declares nothing: declarationOf gives an object without keys,
        // and the delegate then gets no declaration. With finished: true there is one key, and it
        // goes along.
        const isDeclared = Object.keys(declaration).length > 0;
        return onReport(
          givenFields({ text, summary, declaration: isDeclared ? declaration : undefined, files }),
          call,
        );
      },
    }),
});

/**
 * Leaves out text, summary and files, which travel beside the declaration. The validation is put
 * back as a read-only record, since it is only passed on.
 */
type Declared = Omit<z.output<typeof reportSchema>, 'text' | 'summary' | 'validation' | 'files'> & {
  readonly validation?: Readonly<Record<string, unknown>> | undefined;
};

/**
 * Renames the fields of a report to those of the delegate's declaration. A field added to the
 * schema must be added here as well, or it is lost without an error.
 */
function declarationOf(declared: Declared): ReportDeclaration {
  const { finished, waiting_on_captain: wait, check_back: check, work_wait: stuck } = declared;
  // Each optional part is tested before its fields are read, so one left out stays undefined and
  // is dropped. An inner givenFields stands where an inner field may be missing, as card_id, hold
  // and basis may; check_back and work_wait need none, because their fields are required. Both
  // lists keep their order, which for the recovery ways means the best first.
  return givenFields({
    finished,
    wait: wait && givenFields({ reason: wait.reason, cardId: wait.card_id }),
    needsSteerwright: declared.needs_steerwright,
    checkBack: check && { minutes: check.minutes, waitingFor: check.waiting_for },
    workWait: stuck && { observation: stuck.observation, cheapestWay: stuck.cheapest_way },
    recoveryWays: declared.recovery_ways?.map(({ next_fact: nextFact, ...way }) => ({
      ...givenFields(way),
      nextFact,
    })),
    responses: declared.responses?.map(({ request_id, response_id, status }) => ({
      requestId: request_id,
      responseId: response_id,
      status,
    })),
    result: declared.result,
    validation: declared.validation,
  });
}

/**
 * The plan comes whole with each note and not as a change to the last one, so an item is known by
 * its place and label; the schema gives it no id.
 */
export const NOTE_PROGRESS_TOOL = crewmateTool({
  name: 'note_progress',
  label: 'Note progress',
  description:
    "Notes on your task's timeline how the work goes; nobody is woken. Record your brief and your plan here before you begin, and a note as soon as a plan item finishes or the work moves on, mid-turn. Send the plan as the whole list with every later note, unchanged if nothing moved; the final report leaves every item done or skipped.",
  parameters: z.object({
    text: required('text').describe('What moved, in a sentence or two.'),
    plan: z
      .array(
        z.object({
          label: required('label').describe('What is to be done.'),
          short: optionalText.describe('The same in two or three words, where there is little room.'),
          state: z.enum(['next', 'current', 'done', 'skipped']),
        }),
      )
      .optional()
      .describe('All items of your plan, in order.'),
  }),
  bind: ({ onProgress }) =>
    onProgress &&
    (({ text, plan }, call) => {
      // Without a plan this stays undefined, and the note goes on with its text alone. An item
      // without a short name, such as label "Run the tests" with state "next", keeps just those
      // two fields.
      const items = plan?.map(({ label, short, state }) => givenFields({ label, short, state }));
      return onProgress(givenFields({ text, plan: items }), call);
    }),
});

export const FILE_FOLLOWUP_TOOL = crewmateTool({
  name: 'file_followup',
  label: 'File follow-up',
  description:
    'Files work that you found and that is not part of your task. The steerwright decides when it starts. For a host-record takeover, file Take over: my branch in a fresh task, then needs_steerwright to start it now; no merge prerequisite, never to bypass consent or repeat an unknown effect.',
  parameters: z.object({
    title: required('title').describe('A few words that name the work.'),
    goal: required('goal').describe('What it must achieve, for somebody who knows nothing of yours.'),
    why: required('why').describe('How you found it, and what it does harm to.'),
    blocks_me: z.boolean().optional().describe('True when your task can neither go on nor merge before it.'),
  }),
  // A call that doesn't say counts as not blocking, so the delegate gets false rather than
  // undefined. Title, goal and why pass under their own names.
  bind: ({ onFollowup }) =>
    onFollowup &&
    (({ blocks_me: blocksMe = false, ...work }, call) => onFollowup({ ...work, blocksMe }, call)),
});

/** What a reader of strangers' words finds is work for whoever the captain says, so it waits for their choice. */
export const KEEP_BUILD_ROW_TOOL = crewmateTool({
  name: 'keep_build_row',
  label: 'Propose work',
  description:
    "Proposes work from an open issue of your project. It becomes a line on the app's own card, and is filed only on the captain's choice there.",
  parameters: z.object({
    issue: z.int().min(1).describe('The number of the issue.'),
    title: required('title').describe('A few words that name the work.'),
    goal: required('goal').describe('What it must achieve.'),
    why: required('why').describe('Why it is worth doing.'),
    start: z
      .enum(['reproduce', 'plan'])
      .optional()
      .describe(
        'How the work begins: a fault is reproduced, an idea is planned. "reproduce" unless you say.',
      ),
  }),
  // The default is set here, so the delegate gets a start with each row: issue 12 without one is
  // handed on with "reproduce", which is also what the field's description promises the model.
  bind: ({ onBuildRow }) =>
    onBuildRow && (({ start = 'reproduce', ...row }, call) => onBuildRow({ ...row, start }, call)),
});

/**
 * Whether the card exists and is the crewmate's own isn't checked by the schema, which only asks
 * for a string.
 */
export const REPLY_TOOL = crewmateTool({
  name: 'reply_in_thread',
  label: 'Reply in thread',
  description:
    'Adds your line to the thread under one of your cards: what you answer the captain there. It changes nothing on the card.',
  parameters: z.object({
    card_id: z.string().describe('The card in whose thread you write.'),
    text: z.string().describe('Your line.'),
    answers_message: answeredMessage,
  }),
  // The line goes on as words, and answersMessage is dropped when the reply names no message.
  bind: ({ onReply }) =>
    onReply &&
    (({ card_id: cardId, text: words, answers_message: answersMessage }, call) =>
      onReply(givenFields({ cardId, words, answersMessage }), call)),
});
