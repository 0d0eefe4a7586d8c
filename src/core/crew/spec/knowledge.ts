import type { TaskRecord } from '../../../shared/records/task.ts';
import { answerCall } from '../../knowledge/answerCall.ts';
import type { KnowledgeActor } from '../../knowledge/knowledgeActor.ts';
import type { KnowledgeService } from '../../knowledge/knowledgeService.ts';
import { copyFolderOf } from '../../tasks/taskCopies.ts';
import type { CrewmateToolDelegate } from '../../tools/crewmateToolDelegate.ts';
import type { CaptainOverrides } from '../holds/overrides.ts';

/** What a crewmate reads and keeps beyond its task. */
export function knowledgeTools(task: TaskRecord, knowledge: KnowledgeService): CrewmateToolDelegate {
  return { onKnowledge: async (asked) => (await answerCall(knowledge, crewmateOn(task), asked)).text };
}

/** It cites files of the folder that it works in. */
function crewmateOn(task: TaskRecord): KnowledgeActor {
  const { id: taskId, repoId } = task;
  return {
    ...{ kind: 'crewmate', taskId },
    workingCopy: () => copyFolderOf(task),
    ...(repoId !== null && { project: repoId }),
  };
}

/** An override can rest on a direction that was heard from the captain, and ends when that changes. */
export function restOnDirections(
  overrides: Pick<CaptainOverrides, 'directionChanged' | 'readsDirections'>,
  { directions }: Pick<KnowledgeService, 'directions'>,
): void {
  overrides.readsDirections({
    revisionOf: (id) => directions.standing().find((direction) => direction.id === id)?.revision,
  });
  directions.onChange((id) => overrides.directionChanged(id));
}
