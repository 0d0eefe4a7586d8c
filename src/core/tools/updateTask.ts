/*
 * Offers one tool that either edits a task's fields or does a single act with it, and passes both
 * on to a delegate. A call is first reduced to the fields that really ask for something. An act
 * that must go alone is then sent to its own operation, a merge withdrawal comes next, and what
 * remains is turned into edits, with a start after them if asked. Operations that the delegate
 * lacks take their fields out of the served schema, and a call that reaches one all the same fails
 * before that call writes anything.
 */
import { z } from 'zod';
import { fieldNames } from '../../shared/common/fieldNames.ts';
import { givenFields } from '../../shared/common/givenFields.ts';
import type { CostLimit } from '../../shared/records/costLimit.ts';
import { START_POLICIES } from '../../shared/records/task.ts';
import { DELIVERIES, RIGORS } from '../../shared/records/workShape.ts';
import { isoTime, optionalText, required, wholeValue } from './fields.ts';
import type { HoldAsk, OverrideAsk, TaskFieldEdits, TaskToolDelegate } from './taskToolDelegate.ts';
import { type ToolOfKind, toolOfKind } from './toolOfKind.ts';

/**
 * In autonomy, rigor, delivery and runs_on this word becomes null in the edits, which is how a
 * task is told to follow its project again.
 */
const PROJECT = 'project';
const NO_LIMIT = 'none';
/**
 * Left out and false stay apart, which matters for pinned: false there unpins, while a missing
 * value leaves the pin alone.
 */
const flag = z.boolean().optional();
/** Here an empty text says something: it takes the field's value away. */
const clearable = z.string().trim().optional();

/**
 * The reason and the time are needed even when an event may end the hold sooner. holdOf turns this
 * shape into the delegate's.
 */
const holdSchema = z.object({
  until: isoTime.describe('An ISO time.'),
  reason: required('reason').describe('What it waits for.'),
  on_event: z
    .object({
      integration: required('integration'),
      event: required('event'),
      filter: z.object({ task: optionalText.describe('A task key.') }).optional(),
    })
    .optional()
    .describe(
      'An outside event that ends the hold sooner, such as "workflow_run_finished" from "github"; app_state lists them in the area automation. Any in its project counts; with a task in filter, only those on that one\'s branch.',
    ),
});

/**
 * At least one hold has to be named. The names are plain text here, so the schema does not refuse
 * a word outside the four that its description lists.
 */
const overrideSchema = z.object({
  holds: z
    .array(required('a hold'))
    .min(1)
    .describe('What it passes: "checks", "waits", "asks-first", "decisions".'),
  until: z.enum(['task', 'version']).describe('For the rest of the task, or for its version now.'),
  from: optionalText.describe(
    'Where the captain\'s words stand: the id of a card about the task, or about the one that it is a part of, "crewmate-tab" for what they typed last in its Crewmate tab, or "standing" for those of the override that stands. Without it they are those of this turn.',
  ),
  direction: z
    .object({ id: required('id').describe('Such as "d:1a2b3c4d".'), revision: z.int() })
    .optional()
    .describe(
      'The standing direction, heard from the captain, that it rests on, at the revision that you read.',
    ),
});

/**
 * Three kinds of "no value" differ here: a missing field is left as it is, null resets or removes
 * where the field is nullable, and an empty text clears the clearable ones. Don't merge them. A
 * new field also needs a place in editsOf or in OPERATIONS with a branch that runs it, or the call
 * will not carry it out.
 */
const parameters = z.object({
  task: required('task').describe("The task's key or id."),
  title: optionalText,
  goal: optionalText,
  parent: clearable.describe('The task that this one is a part of; empty for none.'),
  project: optionalText.describe('The key of the project that it goes to.'),
  start_policy: z
    .enum(START_POLICIES)
    .optional()
    .describe('"when-ready" starts it once nothing it waits on is open; "on-request" keeps it for later.'),
  blocked_by: z.array(required('a key')).optional().describe('The keys of all tasks that must close first.'),
  priority: z.number().optional().describe('The lower, the sooner.'),
  reasoning: z
    .string()
    .trim()
    .nullable()
    .optional()
    .describe('A reasoning effort; null follows Models again.'),
  crew_speed: z
    .string()
    .trim()
    .nullable()
    .optional()
    .describe("A speed; null follows the model's own again."),
  autonomy: z
    .enum(['on', 'off', PROJECT])
    .optional()
    .describe('Whether it may merge by itself; "project" follows the project again.'),
  rigor: z.enum([...RIGORS, PROJECT]).optional(),
  delivery: z.enum([...DELIVERIES, PROJECT]).optional(),
  runs_on: optionalText.describe('A computer\'s id, "this-mac", or "project".'),
  verdict: optionalText.describe('What came of it, as its record shows it at once.'),
  result_schema: wholeValue.nullable().optional().describe('The JSON Schema of its result; null for none.'),
  branch_from: clearable.describe('The task whose branch its work starts from; empty for none.'),
  branch: clearable.describe('The branch of its work; empty for none.'),
  program_bound: z
    .int()
    .min(1)
    .optional()
    .describe("How many tasks a program may file at most. Only on the captain's word."),
  cost_limit: z
    .union([z.number().positive(), z.literal(NO_LIMIT)])
    .optional()
    .describe(
      'What it may cost in US dollars, with everything that it belongs to, before the captain is asked; "none" for as much as it takes. Only on the captain\'s word.',
    ),
  start_now: flag.describe('True starts it, after the edits of the same call.'),
  start_again: flag.describe('True starts a closed task again as a new one. Goes alone.'),
  captain_stop: flag.describe(
    'True when the captain wants work left alone that has not started, with its parts: nothing asks about its next move any more. A start_policy ends that. Goes alone.',
  ),
  pinned: flag.describe('Whether it stands at the top of Tasks. Goes alone.'),
  hold: holdSchema.nullable().optional().describe('Holds a started task; null lifts the hold. Goes alone.'),
  drop: flag.describe('True drops the task, for a reason.'),
  reason: optionalText.describe('Why it is dropped.'),
  confirm: flag.describe("True on the captain's yes to what a refused drop asked about."),
  carried_by: optionalText.describe(
    'With drop: the task that does this work, which has not started, instead.',
  ),
  withdraw_merge: flag.describe("True takes back the captain's kept merge approval."),
  withdraw_question: flag.describe(
    'True takes back what you asked its crewmate and have no answer to. Goes alone.',
  ),
  override: overrideSchema.optional().describe("Records the captain's word that passes holds."),
  withdraw_override: flag.describe('True takes that word back.'),
  withdraw_allowance: optionalText.describe("Takes back the captain's yes on a card, by the card's id."),
});
/**
 * The task is taken out because it says where to act, not what to do; counted among the fields, it
 * would make each call look like one that asks for more.
 */
type Asked = Omit<z.output<typeof parameters>, 'task'>;

/** Each is an act of its own: beside anything else the call does nothing at all. */
const ALONE = [
  'start_again',
  'captain_stop',
  'pinned',
  'hold',
  'drop',
  'override',
  'withdraw_override',
  'withdraw_allowance',
  'withdraw_question',
] as const satisfies readonly (keyof Asked)[];

/** The operation behind each field that does one thing. */
const OPERATIONS = {
  start_now: 'startNow',
  start_again: 'startAgain',
  captain_stop: 'captainStop',
  pinned: 'pin',
  hold: 'hold',
  drop: 'drop',
  override: 'override',
  withdraw_merge: 'withdrawMerge',
  withdraw_override: 'withdrawOverride',
  withdraw_allowance: 'withdrawAllowance',
  withdraw_question: 'withdrawQuestion',
} as const satisfies Partial<Record<keyof Asked, keyof TaskToolDelegate<unknown>>>;

/** The tool with the fields that the home can answer. */
export function updateTaskTool<Call>(delegate: TaskToolDelegate<Call>): ToolOfKind<Call> | undefined {
  // Without an update operation there is no tool at all, even if the delegate has others.
  const tool = wholeTool(delegate);
  // A field goes missing when its operation does: without delegate.pin, "pinned" is not served.
  // Fields outside OPERATIONS, such as title, stay in any case, and so do reason, confirm and
  // carried_by.
  const missing = new Set<string>(fieldNames(OPERATIONS).filter((name) => !delegate[OPERATIONS[name]]));
  const served = Object.entries(parameters.shape).filter(([name]) => !missing.has(name));
  // Only the served parameters are replaced. The run function stays the one made with the whole
  // schema, which is why it still checks each operation through offered.
  return tool && { ...tool, parameters: z.object(Object.fromEntries(served)) };
}

function wholeTool<Call>(delegate: TaskToolDelegate<Call>): ToolOfKind<Call> | undefined {
  const { update, startNow, withdrawMerge } = delegate;
  return (
    update &&
    toolOfKind({
      kind: 'acts',
      name: 'update_task',
      label: 'Update task',
      description:
        'Edits a task, or does one thing with it: starts it, starts it again, holds, pins or drops it. Edits that come with start_now are made first, so its crewmate reads them.',
      parameters,
      run: async ({ task, ...asked }, call: Call) => {
        const given = givenTo(asked);
        // The first match in the order of ALONE is the one named, so pinned together with drop is
        // answered with "Pass only task and pinned".
        const alone = ALONE.find((name) => given.includes(name));
        // reason, confirm and carried_by are not in the list that givenTo returns, so a drop with
        // its reason counts as one field and passes.
        if (alone && given.length > 1) return `Pass only task and ${alone}. Nothing was done.`;
        if (alone) return actOn(task, asked, delegate, call);
        // The withdrawal comes before any edit and ends the call. With a title beside it, the
        // approval is taken back, the title is left alone, and the answer says so.
        if (asked.withdraw_merge) {
          const withdrawn = await offered(withdrawMerge, 'withdraw_merge')(task, call);
          return given.length === 1 ? withdrawn : `${withdrawn} Nothing else of this call was done.`;
        }
        const edits = editsOf(asked);
        const isEdited = Object.keys(edits).length > 0;
        // Reached, for example, with start_now false and nothing else, since a false flag is no
        // request.
        if (!isEdited && !asked.start_now) return 'Nothing was done: say what to change.';
        // Looked up before the update: if starting is not available, this throws while the task is
        // still unedited.
        const start = asked.start_now ? offered(startNow, 'start_now') : undefined;
        // A bare start_now skips the update; the empty text in its place is filtered out of the
        // answer below.
        const edited = isEdited ? await update(task, edits, call) : { ok: true, text: '' };
        // A refused edit also stops the start, so that no crewmate sets out on a task without the
        // changes meant for it.
        if (!edited.ok || start === undefined) return edited.text;
        return [edited.text, await start(task, call)].filter(Boolean).join('\n');
      },
    })
  );
}

/** The fields that ask for something. A flag that is false asks for nothing, but for the pin's. */
function givenTo({ reason, confirm, carried_by, ...asked }: Asked): readonly (keyof Asked)[] {
  // A false confirm is turned into undefined and so is harmless without drop, whereas a reason
  // alone throws.
  if (!asked.drop && (reason ?? carried_by ?? (confirm || undefined)) !== undefined) {
    throw new Error('reason, confirm and carried_by go with drop');
  }
  // Null counts as given, because a null hold lifts one. An empty text counts too, as it clears a
  // field.
  return fieldNames(asked).filter(
    (name) => asked[name] !== undefined && (asked[name] !== false || name === 'pinned'),
  );
}

/** Does the one thing that the call asks for. */
async function actOn<Call>(
  task: string,
  asked: Asked,
  delegate: TaskToolDelegate<Call>,
  call: Call,
): Promise<string> {
  // The operations are called apart from the delegate, without it as their "this", so they must
  // not rely on it.
  const { pinned, hold, override, withdraw_allowance: card } = asked;
  if (asked.start_again) return offered(delegate.startAgain, 'start_again')(task, call);
  if (asked.captain_stop) return offered(delegate.captainStop, 'captain_stop')(task, call);
  if (asked.withdraw_question) return offered(delegate.withdrawQuestion, 'withdraw_question')(task, call);
  // pinned and hold are compared with undefined, not tested for truth, because false unpins and
  // null lifts.
  if (pinned !== undefined) return offered(delegate.pin, 'pinned')(task, pinned, call);
  // A null hold skips holdOf and reaches the delegate as null.
  if (hold !== undefined) return offered(delegate.hold, 'hold')(task, hold && holdOf(hold), call);
  if (asked.drop) {
    // The schema leaves reason optional, since other calls have none, so a drop without one is
    // refused here before the delegate hears of it.
    if (asked.reason === undefined) throw new Error('reason is required');
    const { reason, confirm, carried_by: carriedBy } = asked;
    const drop = givenFields({ reason, confirm, carriedBy });
    return offered(delegate.drop, 'drop')(task, drop, call);
  }
  if (override) return offered(delegate.override, 'override')(task, overrideOf(override), call);
  if (card) return offered(delegate.withdrawAllowance, 'withdraw_allowance')(task, card, call);
  // This last return has no test of its own: a new member of ALONE needs its branch above it, or
  // it would withdraw the override.
  return offered(delegate.withdrawOverride, 'withdraw_override')(task, call);
}

/** What the home can't do yet fails the call before anything is written. */
function offered<Operation>(operation: Operation | undefined, field: keyof Asked): Operation {
  // The message uses the field's name as the caller wrote it, not the name of the operation behind
  // it.
  if (operation === undefined) throw new Error(`${field} is not available yet, so nothing was done.`);
  return operation;
}

function holdOf({ until, reason, on_event }: z.output<typeof holdSchema>): HoldAsk {
  // A hold without an event ends by its time alone and carries no onEvent key.
  if (on_event === undefined) return { until, reason };
  const { integration, event, filter } = on_event;
  const named = filter && givenFields(filter);
  return { until, reason, onEvent: givenFields({ integration, event, filter: named }) };
}

function overrideOf({ holds, until, from, direction }: z.output<typeof overrideSchema>): OverrideAsk {
  // The caller cites "d:1a2b3c4d" and the delegate gets "1a2b3c4d" with the same revision. An id
  // without the prefix passes unchanged.
  const cited = direction && { ...direction, id: direction.id.replace(/^d:/, '') };
  return givenFields({ holds, until, from, direction: cited });
}

function limitOf(asked: number | typeof NO_LIMIT): CostLimit {
  // "none" becomes { none: true } and 5 becomes { usd: 5 }, so no number has to stand for
  // "unlimited".
  return asked === NO_LIMIT ? { none: true } : { usd: asked };
}

function editsOf(asked: Asked): TaskFieldEdits {
  const { title, goal, parent, project, priority, reasoning, verdict, branch } = asked;
  const { autonomy, rigor, delivery, runs_on, cost_limit } = asked;
  // "on" gives true, "off" false and "project" null; a missing autonomy stays undefined. For rigor
  // and delivery the search finds each listed choice, and only "project" falls through to null.
  const policies = givenFields({
    autonomy: autonomy && (autonomy === PROJECT ? null : autonomy === 'on'),
    rigor: rigor && (RIGORS.find((choice) => choice === rigor) ?? null),
    delivery: delivery && (DELIVERIES.find((choice) => choice === delivery) ?? null),
  });
  // run counts the keys of this object to tell whether anything is edited. That is why policies is
  // undefined rather than an empty object when none was asked for: an empty one would make a bare
  // start look like an edit.
  return givenFields({
    ...{ title, goal, parent, project, priority, reasoning, verdict, branch },
    startPolicy: asked.start_policy,
    blockedBy: asked.blocked_by,
    crewSpeed: asked.crew_speed,
    policies: Object.keys(policies).length > 0 ? policies : undefined,
    runsOn: runs_on === PROJECT ? null : runs_on,
    resultSchema: asked.result_schema,
    branchFrom: asked.branch_from,
    programBound: asked.program_bound,
    costLimit: cost_limit === undefined ? undefined : limitOf(cost_limit),
  });
}
