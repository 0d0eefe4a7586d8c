/*
 * Turns the callbacks of a delegate into the tools that steer, interrupt, move, settle and look up
 * crew tasks. Each factory takes the callbacks it needs out of the delegate and yields undefined
 * where one is absent, and createCrewTools filters those gaps out. When a tool runs, it checks
 * what its schema leaves optional, renames the snake_case arguments to the delegate's camelCase
 * ones and passes `call` on untouched. A missing argument that the run itself checks is answered
 * with a returned message before any callback is reached. The module holds no state of its own
 * between calls.
 */
import { z } from 'zod';
import { givenFields } from '../../shared/common/givenFields.ts';
import { closingSentenceMissing } from './closingSentence.ts';
import {
  type CrewDelegate,
  type CrewStatusEntry,
  DONE_REASONS,
  SETTLE_MODES,
  type SteerWord,
} from './crewToolDelegate.ts';
import { optionalText, required } from './fields.ts';
import { spawnCrewmateTool } from './spawnCrewmate.ts';
import { type ToolOfKind, toolOfKind } from './toolOfKind.ts';

const taskId = required('task_id').describe("The task's id or key.");
/**
 * Optional in the schema because some uses go without it: a plain interrupt, and closes whose
 * reason speaks for itself. Where it is needed, the run functions check for it, so a new tool that
 * takes this field has to make that check too.
 */
const closingSentence = optionalText.describe(
  'One sentence for the captain that says what became of the work.',
);

/** The tools for the crew whose operations are there. */
export function createCrewTools<Call>(delegate: CrewDelegate<Call>): readonly ToolOfKind<Call>[] {
  // Taken out here because createCrewStatusTool wants the bare function, not the delegate, and
  // must not be called with undefined. Like the callbacks that the other factories destructure, it
  // is later called without its delegate, so an implementation can't rely on `this`.
  const { crewStatus } = delegate;
  return [
    spawnCrewmateTool(delegate),
    steerTool(delegate),
    interruptTool(delegate),
    moveTool(delegate),
    settleTool(delegate),
    crewStatus && createCrewStatusTool(crewStatus),
  ].filter((tool) => tool !== undefined);
}

/**
 * Only steerCrewmate decides whether the tool exists; heldSteerText merely refines one answer and
 * may be absent.
 */
function steerTool<Call>({ steerCrewmate, heldSteerText }: CrewDelegate<Call>): ToolOfKind<Call> | undefined {
  return (
    steerCrewmate &&
    toolOfKind({
      kind: 'acts',
      name: 'steer_crewmate',
      label: 'Steer crewmate',
      description:
        "Hands words to a task's crewmate: into its running turn, else as its next one. A message is kept until it was read, so never send it twice.",
      parameters: z.object({
        task_id: taskId,
        message: required('message').describe('The words, as the crewmate reads them.'),
        response_mode: z
          .enum(['expected', 'guidance-only'])
          .optional()
          .describe('"expected", which is usual, asks for an answer; "guidance-only" asks for none.'),
        files_from: optionalText.describe('A task whose reported files go with the message.'),
      }),
      run: async ({ task_id, message, response_mode: mode = 'expected', files_from }, call: Call) => {
        const options = givenFields({ mode, filesFrom: files_from });
        const sent = await steerCrewmate(task_id, message, options, call);
        // Only a held message can get the delegate's own wording. If heldSteerText is absent or
        // gives nothing, including an empty string, the table answers: for task "T1", "Saved: the
        // crewmate of task T1 is held now, and reads it once it goes on."
        return (sent === 'recorded-held' && heldSteerText?.(task_id)) || STEERED[sent](task_id);
      },
    })
  );
}

/**
 * The Record type demands an entry for each SteerWord, so a word added to that type fails to
 * compile until it has a sentence here. Most sentences tell the model not to resend, because the
 * message is already kept and a second call would hand it over twice.
 */
const STEERED: Readonly<Record<SteerWord, (task: string) => string>> = {
  'mid-turn': (task) => `The crewmate of task ${task} has it in its running turn.`,
  'recorded-sending': (task) =>
    `Saved: the crewmate of task ${task} reads it in its running turn, else as its next turn. Do not resend it.`,
  'recorded-queued': (task) =>
    `Task ${task} has not started yet. Its crewmate reads your message right after its brief once it starts. Do not resend it.`,
  'recorded-held': (task) =>
    `Saved: the crewmate of task ${task} is held now, and reads it once it goes on. Do not resend it.`,
  'after-files': (task) =>
    `The crewmate of task ${task} reads it right after your earlier message with files. Do not resend it.`,
};

function interruptTool<Call>({ interruptCrewmate }: CrewDelegate<Call>): ToolOfKind<Call> | undefined {
  return (
    interruptCrewmate &&
    toolOfKind({
      kind: 'acts',
      name: 'interrupt_crewmate',
      label: 'Interrupt crewmate',
      description: "Stops a crewmate's turn, after which it can be steered on, or cancels its task for good.",
      parameters: z.object({
        task_id: taskId,
        mode: z.enum(['interrupt', 'cancel']).describe('"cancel" ends the task.'),
        closing_sentence: closingSentence,
      }),
      run: async ({ task_id, mode, closing_sentence }, call: Call) => {
        // An interrupt needs no closing sentence, and one that was sent is ignored, since the task
        // goes on.
        if (mode === 'interrupt') {
          await interruptCrewmate(task_id, { mode }, call);
          return `Interrupted task ${task_id}; it remains steerable.`;
        }
        // Checked before the delegate is called, so a cancel without a sentence, or with an empty
        // one, leaves the task as it was.
        if (!closing_sentence) return closingSentenceMissing(mode);
        // What the callback answers is added after a space: "Its branch stays." gives "Cancelled
        // task T1. Its branch stays." Undefined adds nothing.
        const left = await interruptCrewmate(task_id, { mode, closingSentence: closing_sentence }, call);
        return `Cancelled task ${task_id}.${left === undefined ? '' : ` ${left}`}`;
      },
    })
  );
}

function moveTool<Call>({ moveTask }: CrewDelegate<Call>): ToolOfKind<Call> | undefined {
  return (
    moveTask &&
    toolOfKind({
      kind: 'acts',
      name: 'move_task',
      label: 'Move task',
      description:
        'Moves a task with its work to another computer, or withdraws such a move that has not happened yet.',
      parameters: z.object({
        task_id: taskId,
        computer: optionalText.describe("The computer's id or name."),
        cancel: z.boolean().optional().describe('True withdraws the move.'),
        keep: z.array(z.string()).optional().describe('What to keep on the computer that it leaves.'),
        leave_behind: z
          .boolean()
          .optional()
          .describe("True only on the captain's yes to leaving work behind on a computer out of reach."),
      }),
      run: async ({ task_id, computer, cancel, keep, leave_behind }, call: Call) => {
        // `cancel: false` counts as left out, so it still needs a computer.
        if (!cancel && !computer) return 'Name the computer to move it to, or pass cancel.';
        // An absent leave_behind becomes an explicit false, so work is left behind only on a
        // literal true.
        const options = givenFields({ keep, leaveBehind: leave_behind === true });
        // Null stands for withdrawing the move, and cancel wins when a computer is named as well.
        // The `?? null` satisfies the type checker only, as the check above has ensured a computer
        // whenever cancel is not set.
        const { text } = await moveTask(task_id, cancel ? null : (computer ?? null), options, call);
        return text;
      },
    })
  );
}

/** Closes as done that say by themselves what became of the work. */
const SPEAKS_FOR_ITSELF: readonly string[] = ['answered', 'carried_on'];

/**
 * Needs both callbacks, because the one tool serves both ways: "done" goes to closeDone, and the
 * modes of SETTLE_MODES go to settleTask.
 */
function settleTool<Call>({ settleTask, closeDone }: CrewDelegate<Call>): ToolOfKind<Call> | undefined {
  return (
    settleTask &&
    closeDone &&
    toolOfKind({
      kind: 'acts',
      name: 'settle_task',
      label: 'Settle task',
      description:
        'Settles finished work: merges its pull request, lands it in the project, discards it, or closes a task whose work is done. A refusal names the ways on.',
      parameters: z.object({
        task_id: taskId,
        mode: z.enum([...SETTLE_MODES, 'done']),
        closing_sentence: closingSentence,
        why: z.enum(DONE_REASONS).optional().describe('For "done": why the work is done.'),
        carried_by: optionalText.describe('For "carried_on": the task that carries the work on.'),
        delivered_in: optionalText.describe(
          'For "merged": the pull request that it went in with, such as "#65", where that isn\'t its own.',
        ),
        drop_waiting: z
          .array(z.int())
          .optional()
          .describe('For "done": the ids of waiting messages that its crewmate need not take in any more.'),
        confirm: z.boolean().optional().describe("True on the captain's yes to what a refusal asked about."),
        proceed_with_open: z.boolean().optional().describe('True settles it although parts of it are open.'),
      }),
      run: async (asked, call: Call) => {
        const {
          task_id,
          mode,
          closing_sentence: sentence,
          why,
          carried_by,
          delivered_in: deliveredIn,
          drop_waiting: dropWaiting,
          confirm,
          proceed_with_open,
        } = asked;
        if (mode === 'done') {
          // The schema can't demand `why`, as the other modes have no use for it, so its absence
          // is caught here.
          if (why === undefined) return 'The task was not closed: say in why how its work is done.';
          // With "answered" or "carried_on" a close passes without a sentence; any other reason
          // without one is turned back before closeDone is called.
          if (!sentence && !SPEAKS_FOR_ITSELF.includes(why)) return closingSentenceMissing(mode);
          const reading = { carriedBy: carried_by, deliveredIn, dropWaiting };
          const close = givenFields({ why, closingSentence: sentence, ...reading });
          return closeDone(task_id, close, call);
        }
        if (!sentence) return closingSentenceMissing(mode);
        // Left-out flags reach settleTask as false, never as undefined. They are read only here,
        // after the "done" branch has returned.
        const flags = { confirm: confirm === true, proceedWithOpen: proceed_with_open === true };
        return settleTask(task_id, { mode, closingSentence: sentence, ...flags }, call);
      },
    })
  );
}

/**
 * Takes the status function alone, so it can be built without a whole delegate.
 */
export function createCrewStatusTool<Call>(
  status: (taskId: string | undefined, call: Call) => Promise<readonly CrewStatusEntry[]>,
): ToolOfKind<Call> {
  return toolOfKind({
    kind: 'looks',
    name: 'crew_status',
    label: 'Crew status',
    description:
      'Fresh structured state of the crew - one task or all. Check here before steering or re-escalating.',
    parameters: z.object({
      task_id: optionalText.describe('One task id; omit for the whole crew'),
    }),
    run: async ({ task_id }, call: Call) => {
      // Takes `times` out of each entry by copying the rest, which leaves the callback's own
      // objects unchanged and the field out of the JSON.
      const entries = (await status(task_id, call)).map(({ times: _, ...entry }) => entry);
      return entries.length === 0 ? 'No crew right now.' : JSON.stringify(entries, null, 2);
    },
  });
}
