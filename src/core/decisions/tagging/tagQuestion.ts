/*
 * Asks the decision models about all tags of a task's project in one call, with a yes, no or
 * unsure question for each, and turns the answers into judgments. Writing them is left to the
 * caller, who also has to see whether the task changed meanwhile.
 */
import type { ProjectTag } from '../../../shared/records/projectTags.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { TagJudgment } from '../../tasks/tags.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { DecisionQuestion, Decisions } from '../decision.ts';

export interface TagQuestionHost {
  readonly decisions: Pick<Decisions, 'decide'>;
  readonly tasks: Pick<TaskService, 'get' | 'projects'>;
}

/** Asks once which of its project's tags a task qualifies for; nothing when no model answered. */
export async function askForTags(
  { title, projectId, parentId, id: taskId }: Pick<TaskRecord, 'id' | 'title' | 'projectId' | 'parentId'>,
  { decisions, tasks }: TagQuestionHost,
  signal: AbortSignal,
): Promise<readonly TagJudgment[] | undefined> {
  const tags = tasks.projects.tags(projectId);
  // Nothing is asked without tags, and the caller can't tell this from a call that got no answer.
  if (tags.length === 0) return undefined;
  const parent = parentId === null ? undefined : tasks.get(parentId);
  const facts = {
    project: tasks.projects.get(projectId)?.name ?? '',
    title,
    parent_title: parent?.title ?? null,
  };
  // Keyed by tag id, by which the answers are found again below.
  const questions = Object.fromEntries(tags.map((tag) => [tag.id, questionFor(tag)]));
  const answers = await decisions.decide(
    { purpose: 'tags', use: 'tags', taskId },
    { facts },
    questions,
    signal,
  );
  // One answer that did not fail is enough to go on; the failed ones then go along with the value
  // they carry.
  if (tags.every(({ id }) => answers[id]?.outcome === 'failed')) return undefined;
  // The revision is taken from the tags as they were read before the call.
  return tags.map(({ id: tagId, revision }) => ({ tagId, revision, answer: answers[tagId]?.value ?? '' }));
}

function questionFor({ name, description }: ProjectTag): DecisionQuestion {
  return {
    instruction: `Does the tag "${name}" fit this task?${description && ` It is for: ${description}`}`,
    options: [
      { value: 'yes', meaning: 'the task plainly qualifies' },
      { value: 'no', meaning: 'it plainly does not' },
      { value: 'unsure', meaning: 'its words leave that open' },
    ],
    abstention: 'unsure',
    contract: 1,
  };
}
