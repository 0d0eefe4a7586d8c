import type { PanelActions } from './panelActionsOf.ts';
import type { PanelPage } from './panelPage.ts';

const MOVE_NOT_ASKED = "a panel moves a task only on the captain's press in it";

/** Moves tasks in the captain's name, as their records do, for a panel that may. The task's record names the panel. */
export function moveActions({ panel, isPressed }: PanelPage): PanelActions {
  if (!panel.moves) return {};
  const asked = async () => {
    if (!(await isPressed())) throw new Error(MOVE_NOT_ASKED);
  };
  return {
    async 'tasks.run'({ taskId, move, review }) {
      await asked();
      return ambrovex.task.run(taskId, move, review, { panel: panel.title });
    },
    async 'tasks.pin'({ taskId, pinned }) {
      await asked();
      return ambrovex.task.pin(taskId, pinned);
    },
  };
}
