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

/** Ends work whose outcome is decided. */
export function settlingTools({ settling, tasks }: SettlingToolOwners): readonly SteerwrightTool[] {
  const { settles, doneCloses, closings } = settling;
  /** The message is about the task even where the settle is refused, and the task its work only once that took effect. */
  const settled = async (
    reference: string,
    { tie, took }: SteerwrightCall,
    settle: (taskId: string) => Promise<SettleOutcome>,
  ): Promise<ToolResult> => {
    const { id } = tasks.graph.mustResolve(reference);
    tie(id);
    const { ok, text, refusal } = await settle(id);
    const closed = tasks.get(id);
    if (ok) took({ kind: 'work', ref: id, work: [id], line: closed && closedTitle(closed) });
    return { text, ...(refusal && { refusal }) };
  };
  return createCrewTools<SteerwrightCall>({
    settleTask: (reference, { mode, closingSentence, ...flags }, call) =>
      settled(reference, call, (taskId) =>
        closings.withClosingSentence(taskId, closingSentence, () =>
          settles.settleTask(taskId, mode, { actor: 'steerwright', ...flags }),
        ),
      ),
    closeDone: (reference, { closingSentence: evidence, ...done }, call) =>
      settled(reference, call, (taskId) =>
        doneCloses.close(taskId, { ...done, ...(evidence && { evidence }) }),
      ),
  });
}
