/*
 * Turns one tool call into a commission and words its outcome for whoever asked. A run first stops
 * an escalation that doesn't come from a captain's turn, then folds the two ways of giving a start
 * time into one, reshapes the filed fields and hands them to the delegate's commission. What comes
 * back picks between an answer for queued work and one for work that is starting. A stopped
 * escalation answers with ready-made calls instead, chosen by asking the delegate what could be
 * offered. No state is kept between calls.
 */
import { z } from 'zod';
import { givenFields } from '../../shared/common/givenFields.ts';
import { DELIVERIES, RIGORS } from '../../shared/records/workShape.ts';
import { OPERATIONAL } from '../wakes/kindWords.ts';
import type { ToolRefusal, ToolResult } from './boundTool.ts';
import type { CommissionedCrewmate, CrewDelegate, ReviewAssigned, StartAfter } from './crewToolDelegate.ts';
import { isoTime, optionalText } from './fields.ts';
import { filedFields, filedWork } from './filing.ts';
import { type ToolOfKind, toolOfKind } from './toolOfKind.ts';

/**
 * Left out, a flag stays undefined, which differs from false: autonomy_ask can tell "the captain
 * said no" from "the captain said nothing".
 */
const flag = z.boolean().optional();

/** What is asked of the work. The app works the rest out, such as its model. */
const shapeSchema = z.object({
  skipped_plan_because: optionalText.describe('Why the work needs no plan first.'),
  internal_step: flag.describe('True for a step of your own, which the captain did not ask for.'),
  basis: optionalText.describe('The task whose answer or plan this work is built on.'),
  review_of: optionalText.describe('The task whose change this one reviews.'),
  branch_from: optionalText.describe('The task whose branch the work starts from.'),
  start_at_approval: optionalText.describe(
    'The task of blocked_by at whose approval, not its merge, this one starts.',
  ),
  escalate_from: optionalText.describe(
    'The task whose outcome the captain rejected, to try again on a stronger model. Only on their own word.',
  ),
  premium_ask: flag.describe('True when the captain asked for a premium model.'),
  override_model_id: optionalText.describe('The exact model, when the captain named one.'),
  override_reasoning: optionalText.describe(
    'The reasoning effort, when the captain named one, such as "xhigh".',
  ),
  rigor_ask: z.enum(RIGORS).optional().describe('How careful the work must be, when the captain said so.'),
  autonomy_ask: flag.describe('Whether the work may merge by itself, when the captain said so.'),
  delivery_ask: z
    .enum(DELIVERIES)
    .optional()
    .describe('How the change is delivered, when the captain said so.'),
  runs_on_ask: optionalText.describe('The computer to run on, by its id, when the captain named one.'),
  in_folder: flag.describe("True for work on the project's own folder, not on a copy of it."),
  deliverable: z
    .literal('operation')
    .optional()
    .describe('"operation" when the outcome is an effect and no code, such as a release or a cleared disk.'),
  side_effect: flag.describe(
    'True when the effect lies outside the code, such as telling people of a release.',
  ),
  unsafe_data_reader: flag.describe('True when the work reads words that strangers can write.'),
});

/**
 * A start time can stand in two places here, at the top and inside start_after. The schema accepts
 * both at once, and run decides which one counts.
 */
const parameters = z.object({
  ...filedFields,
  personal_ui: flag.describe("True for a panel or a runbook of the captain's own."),
  start_after: z
    .object({
      after_task: optionalText.describe('A task id or key: start once that task has closed.'),
      when_quota_resets: optionalText.describe(
        'The allowance whose reset to wait for: a provider, or a level of models such as "bucket:high".',
      ),
      at_time: isoTime.optional().describe('An ISO time.'),
    })
    .optional()
    .describe('What the start waits for. Leave it out to start at once.'),
  at_time: isoTime.optional().describe('An ISO time to start at: the short form of start_after.'),
  shape: shapeSchema.optional().describe('What is asked of the work. Give only what somebody said.'),
});

/**
 * Gives undefined when the delegate has no commission, so the tool exists only where it can do its
 * work.
 */
export function spawnCrewmateTool<Call>(delegate: CrewDelegate<Call>): ToolOfKind<Call> | undefined {
  const { commission, isCaptainTurn } = delegate;
  return (
    commission &&
    toolOfKind({
      kind: 'files',
      name: 'spawn_crewmate',
      label: 'Spawn crewmate',
      description:
        'Commissions a crewmate for new work. It works on its own copy of the project and reports to you. The answer waits for the record, never for the start.',
      parameters,
      // The fields named here are this tool's own, and the rest goes on as filed. The default for
      // shape lets the lines below read its fields without a check.
      run: async ({ personal_ui, start_after, at_time, shape = {}, ...filed }, call: Call) => {
        const rejected = shape.escalate_from;
        // This must come before commission, or the refused work would already be on record. A
        // delegate without isCaptainTurn can't vouch for the turn, so there an escalation is
        // refused too.
        if (rejected && !isCaptainTurn?.(call)) return escalationRefused(rejected, delegate, call);
        // The spread comes last, so a time inside start_after wins: at_time 09:00 beside
        // start_after.at_time 10:00 starts at 10:00. With neither field given, startAfter stays
        // undefined and the start waits for nothing.
        const startAfter = start_after || at_time ? startOf({ at_time, ...start_after }) : undefined;
        const commissioned = await commission(
          givenFields({
            ...filedWork(filed, { shape: givenFields(shape), ...(personal_ui && { kind: 'personal-ui' }) }),
            startAfter,
          }),
          call,
        );
        // Only an exact model id counts as a named model. A premium_ask alone doesn't add the
        // words on which model took the task.
        return commissionedWords(commissioned, shape.override_model_id !== undefined);
      },
    })
  );
}

function startOf({
  after_task,
  when_quota_resets,
  at_time,
}: NonNullable<z.output<typeof parameters>['start_after']>): StartAfter {
  // Milliseconds since the epoch, so "1970-01-01T00:00:01Z" becomes 1000. The check keeps a
  // missing time undefined, where parsing it would give NaN.
  const at = at_time === undefined ? undefined : Date.parse(at_time);
  return givenFields({ afterTask: after_task, whenQuotaResets: when_quota_resets, at });
}

function commissionedWords(
  { taskId, crewmate, review }: CommissionedCrewmate,
  isModelNamed: boolean,
): string {
  if (crewmate === 'queued') {
    const model = isModelNamed ? ' Which model takes it is known only once it starts.' : '';
    return `Queued task ${taskId}; it starts when its wait ends and you will hear about it as ${OPERATIONAL} messages.${model}`;
  }
  // Unlike the queued wording, this is a clause within the next sentence, so it opens with a comma
  // and leaves the full stop to that sentence.
  const model = isModelNamed ? ', and which model took it once it runs' : '';
  const heard = `You hear an ${OPERATIONAL} if it cannot start or waits for something its tile does not name${model}.`;
  const assigned = review ? reviewAssignedWords(review) : '';
  return `Recorded task ${taskId}; it is starting now, and its tile shows any wait, such as for room on its computer. ${heard}${assigned}`;
}

/** What the answer to a review ask ends with. */
export function reviewAssignedWords({ head, uncommitted }: ReviewAssigned): string {
  // Three states: null for unreadable, true for edits, false for none. Null has to be tested by
  // itself first, since it is falsy and would otherwise pass for "no edits".
  const edits =
    uncommitted === null
      ? ' Whether the builder has edits not yet committed could not be read.'
      : uncommitted
        ? ' The builder also has edits not yet committed; the review does not see them, and once they are committed a later review turn takes the newer version.'
        : '';
  // The first seven characters stand for the commit: "0123456789ab" is shown as "0123456".
  return ` The review is assigned the builder's committed version ${head.slice(0, 7)}.${edits}`;
}

/** Only the captain rejects an outcome. The ways are what the steerwright can offer them. */
async function escalationRefused<Call>(
  rejected: string,
  { escalationEligible, premiumCanServe }: CrewDelegate<Call>,
  call: Call,
): Promise<ToolResult> {
  // An operation that the delegate lacks counts as a no, so a way is offered only when something
  // confirmed it.
  const stronger = (await escalationEligible?.(rejected, call)) ?? false;
  // Asked only once a stronger model is possible. The premium way therefore never shows up without
  // the plain one.
  const premium = stronger && ((await premiumCanServe?.(call)) ?? false);
  // Makes a complete call that can be sent back as it is. For task A-4 and the premium way, shape
  // is { escalate_from: 'A-4', premium_ask: true }. Sent in a captain's turn, it passes the check
  // in run.
  const again = (label: string, asks: object) => ({
    label,
    tool: 'spawn_crewmate',
    args: { shape: { escalate_from: rejected, ...asks } },
  });
  // The last way depends on no answer from the delegate, so the list holds at least one entry.
  const refusal: ToolRefusal = {
    kind: 'escalation-needs-captain',
    text: 'Nothing was started: only the captain can reject an outcome and ask for a stronger model. Offer them these ways.',
    ways: [
      ...(stronger ? [again('Try a stronger model', {})] : []),
      ...(premium ? [again('Try a premium model', { premium_ask: true })] : []),
      { label: "Retry with the captain's guidance", tool: 'steer_crewmate', args: { task_id: rejected } },
    ],
  };
  return { text: JSON.stringify(refusal, null, 2), refusal };
}
