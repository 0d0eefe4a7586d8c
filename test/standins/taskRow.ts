import type { TaskView } from '../../src/shared/records/taskBoard.ts';

/** A task as the board shows it, with a crewmate at work on it. */
export const taskRow = (id: string, more: Partial<TaskView> = {}): TaskView => ({
  ...{
    id,
    key: id.toUpperCase(),
    projectId: 'p',
    title: `Task ${id}`,
    kind: 'work',
    startPolicy: 'when-ready',
  },
  ...{ status: 'active', activity: 'running', closedReason: null, blockedBy: [], blocks: [], priority: 2 },
  flags: { blocked: false, held: false, needsYou: false, ready: false },
  children: { total: 0, closed: 0, closedIds: [] },
  ...{ createdAt: 0, updatedAt: 0, startedAt: 0, closedAt: null, pinnedAt: null, backlogSince: null },
  ...{ parentId: null, goal: null, assignee: null, model: 'maker/thinker-2', repo: null, delivery: null },
  ...{ outcomeSummary: null, waitingCardId: null, executionDeviceId: null },
  ...more,
});
