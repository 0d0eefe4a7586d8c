import type { CoreServices } from '../../src/core/services.ts';

const MERGE = { id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'close' } } as const;

/** Puts the task's merge card up, at the version that its pull request has; answers its id. */
export function offerMerge({ cards, tasks }: CoreServices, taskId: string, headSha: string): string {
  const id = `card-${taskId}-merge`;
  const card = { taskId, author: 'crewmate', priority: 1, title: 'Merge it', meta: 'crewmate 1' } as const;
  cards.put({ ...card, id, body: '<p>Done.</p>', actions: [MERGE] });
  cards.closeOut({ actor: 'crewmate', taskId });
  tasks.delivery.recordCompletionOffer(taskId, { cardId: id, headSha });
  return id;
}
