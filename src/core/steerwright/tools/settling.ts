/*
 * Gives the steerwright the crew tools that end a task, by settling it or by closing it as done.
 * Both go through one wrapper, which resolves the task, ties the message to it, runs the ending
 * and notes the work if it went well. A settle that takes too long is answered early and reported
 * later by a wake.
 */
import { settledWithin } from '../../common/settledWithin.ts';
import { closedTitle } from '../../settling/closing/closingNotes.ts';
import type { SettleOutcome, SettlingMembers } from '../../settling/settlingCore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { ToolResult } from '../../tools/boundTool.ts';
import { createCrewTools } from '../../tools/crewTools.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface SettlingToolOwners {
  readonly settling: Pick<SettlingMembers, 'closings' | 'doneCloses' | 'settles'>;
  readonly tasks: Pick<TaskService, 'get' | 'graph'>;
}

/** How long a call keeps the captain's next words waiting for what comes of a settle. */
const ANSWER_MS = 20_000;

/** Ends work whose outcome is decided. */
export function settlingTools({ settling, tasks }: SettlingToolOwners): readonly SteerwrightTool[] {
  const { settles, doneCloses, closings } = settling;
  /** The message is about the task even where the settle is refused, and the task its work only once that took effect. */
  const settled = async (
    reference: string,
    { tie, took }: SteerwrightCall,
    settle: (taskId: string) => Promise<SettleOutcome>,
  ): Promise<ToolResult> => {
    // The id is tied before anything is awaited, so the tie stands even if the settle fails. The
    // reference may be a key.
    const { id } = tasks.graph.mustResolve(reference);
    tie(id);
    const { ok, text, refusal } = await settle(id);
    // Read after the settle, so that the title is the closed task's. If the task is gone, the line
    // is undefined.
    const closed = tasks.get(id);
    if (ok) took({ kind: 'work', ref: id, work: [id], line: closed && closedTitle(closed) });
    return { text, ...(refusal && { refusal }) };
  };
  return createCrewTools<SteerwrightCall>({
    settleTask: (reference, { mode, closingSentence, ...flags }, call) =>
      settled(reference, call, async (taskId) => {
        // Kept as a promise, because both the timed wait and the later wake need the same outcome.
        const outcome = closings.withClosingSentence(taskId, closingSentence, () =>
          settles.settleTask(taskId, mode, { actor: 'steerwright', ...flags }),
        );
        const inTime = await settledWithin(outcome, ANSWER_MS);
        // Nothing here means the time ran out. The settle itself isn't stopped.
        if (inTime) return inTime;
        settles.wakeOnceSettled(taskId, mode, outcome, 'steerwright');
        // Counts as ok while the end is still open, so settled notes the task as work of this
        // turn.
        return {
          ok: true,
          text: `The ${mode} of task ${taskId} goes on, such as once its crewmate's turn has ended. You are told what came of it: don't ask for it again.`,
        };
      }),
    // Has no time limit of its own and waits for the close to finish. The closing sentence is
    // passed on as evidence, and left out if empty.
    closeDone: (reference, { closingSentence: evidence, ...done }, call) =>
      settled(reference, call, (taskId) =>
        doneCloses.close(taskId, { ...done, ...(evidence && { evidence }) }),
      ),
  });
}
