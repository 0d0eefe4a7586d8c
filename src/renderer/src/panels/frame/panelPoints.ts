/*
 * Gives a page the actions that move the window's view, chosen by what its panel reads. With
 * `tasks.board` it gets them all, with only `feed.recent` just the peek, and with neither none.
 * The actions look tasks and cards up in the shell store, then change that store; what can't be
 * done mostly answers `false` instead of throwing.
 */
import { isClosedTask } from '../../../../shared/records/task.ts';
import { shellStore } from '../../state/shell.ts';
import { panelCardEntryId } from '../../state/stack/heldEntry.ts';
import { shownProjects } from '../../state/stack/projectHold.ts';
import type { PanelActions } from './panelActionsOf.ts';
import type { PanelPage } from './panelPage.ts';

/**
 * Points the window at what a panel reads of. Each acts only on the captain's press in that panel, and answers whether it
 * did: a panel can't lead them anywhere by itself.
 */
export function pointActions(page: PanelPage): PanelActions {
  const { panel, card, isPressed } = page;
  const { reads } = panel.frame;
  const peek: PanelActions = {
    'point.peek'({ task, beside }) {
      const isList = card === undefined;
      // On the rail the place is stretched to run from 0 to its `width`; a card's page keeps it as
      // given. Without a box the peek is cleared.
      const box = beside && page.boxOf(isList ? { ...beside, left: 0, right: beside.width } : beside);
      shellStore.getState().peekTask(box ? { taskId: task, box, isList } : null);
      return true;
    },
  };
  if (!reads.includes('tasks.board')) return reads.includes('feed.recent') ? peek : {};
  const openedFrom = card === undefined ? undefined : panelCardEntryId(panel.id, card);
  const openRecord = (taskId: string): true => {
    const { peekTask, openRecord: open } = shellStore.getState();
    peekTask(null);
    open(taskId, openedFrom);
    return true;
  };
  return {
    ...peek,
    async 'point.openTask'({ task }) {
      if (!(await isPressed())) return false;
      const found = await readTask(task, reads);
      if (!found) return false;
      const { focusCard } = shellStore.getState();
      // A card that waits for the captain goes before the record, which opens when there is no
      // such card or `focusCard` doesn't take it.
      return (found.waitingCardId && focusCard(found.waitingCardId)) || openRecord(found.id);
    },
    async 'point.openRecord'({ task }) {
      const found = (await isPressed()) && (await readTask(task, reads));
      return found ? openRecord(found.id) : false;
    },
    async 'point.focusProject'({ project }) {
      const { board, focusProject } = shellStore.getState();
      // Null skips this check, since it names no project to look for.
      if (project !== null && !shownProjects(board).some(({ id }) => id === project)) return false;
      if (!(await isPressed())) return false;
      focusProject(project);
      return true;
    },
    async 'point.showCard'({ card: asked }) {
      if (!(await isPressed())) return false;
      const { board, bringBackCard, cards, focusCard } = shellStore.getState();
      const shown = cards.find(({ id }) => id === asked);
      // A card can be named if it is minimized and belongs to no task, or if a task on the board
      // has it as its waiting or minimized card.
      const isNamed =
        (shown?.minimized && shown.taskId === undefined) ||
        board?.tasks.some(({ waitingCardId, minimizedCardId }) =>
          [waitingCardId, minimizedCardId].includes(asked),
        );
      if (!isNamed) return false;
      if (!shown?.minimized) return focusCard(asked);
      await bringBackCard(asked);
      return true;
    },
    async 'point.aim'({ task }) {
      if (card === undefined) throw new Error('only a card view aims the turn');
      const isListed = () => shellStore.getState().board?.tasks.some(({ id }) => id === task);
      // A null task passes on without a listing or a press.
      if (task !== null && !(isListed() && (await isPressed()))) return false;
      shellStore.getState().aimPanelCard(panel.id, card, task);
      return true;
    },
  };
}

/** A task that a panel with these reads can know of. */
async function readTask(task: string, reads: readonly string[]) {
  const listed = shellStore.getState().board?.tasks.find(({ id }) => id === task);
  // Beyond the board, only a panel that reads `tasks.search` gets an answer, and only for a closed
  // task; a failed lookup counts as not found.
  if (listed || !reads.includes('tasks.search')) return listed;
  const detail = await ambrovex.tasks.detail(task).catch(() => null);
  return detail && isClosedTask(detail) ? detail : undefined;
}
