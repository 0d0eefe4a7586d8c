import { isAnswerTask } from '../../cards/answerTasks.ts';
import type { CrewToolPart } from '../../crew/crewCore.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

/** The tools with which a crewmate tells and publishes its change. A task that is there for an answer has none. */
export function storyTools({
  publishing,
  tasks,
}: Pick<SettleServiceHost, 'publishing' | 'tasks'>): CrewToolPart {
  return ({ id }) =>
    isAnswerTask(tasks, id)
      ? {}
      : {
          onPrepareChange: (story) => publishing.preparePresentation(id, story),
          onOpenChange: (change) => publishing.open(id, { ...change }),
        };
}
