import type { PlacedRosterTask } from '../../shared/link/placedSession.ts';
import type { WorkOrderResponse } from '../../shared/link/workOrders.ts';
import type { HeldConversation } from './heldConversation.ts';
import type { PlacedTasks } from './placedTasks.ts';
import type { WorkFolder } from './workFolder.ts';

/** What this computer has of its home's tasks. The home asks it at each contact, so nothing is loaded for it. */
export function rosterOf(
  { tasks: tasksDir, worktreesDir }: Pick<WorkFolder, 'tasks' | 'worktreesDir'>,
  tasks: PlacedTasks,
  heldOf: (task: string) => Pick<HeldConversation, 'state' | 'turn'> | undefined = () => undefined,
): WorkOrderResponse<'amx:session:roster'> {
  const rows = tasks.all().map((task): PlacedRosterTask => {
    const held = heldOf(task.id);
    return {
      ...{
        task: task.id,
        open: held !== undefined,
        closed: task.state().closedAt !== null,
        seq: task.events.seq,
      },
      ...(held?.turn && { running: held.turn }),
      ...(held && { state: held.state() }),
    };
  });
  return { tasksDir, worktreesDir, tasks: rows };
}
