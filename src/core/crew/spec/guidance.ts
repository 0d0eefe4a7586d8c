import type { RunbookWork } from '../../../shared/records/runbook.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import { type AppPaths, crewmateSkillsDir } from '../../common/paths.ts';
import type { Runbooks } from '../../runbooks/runbooks.ts';
import { stageRunbookSkills } from '../../runbooks/stageRunbookSkills.ts';
import type { CrewmateSpec, SessionBackend } from '../../session/contract.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { isPanelWork } from '../../tasks/workInPlace.ts';
import { deliverableOf } from '../starting/workShape.ts';

export interface GuidanceSources {
  readonly paths: Pick<AppPaths, 'crewmatesDir'>;
  readonly runbooks: Pick<Runbooks, 'crew'>;
  readonly tasks: Pick<TaskService, 'policiesOf' | 'projects'>;
}

export interface CrewmateGuidance extends Required<Pick<CrewmateSpec, 'skills'>> {
  /** The passages that are for its work; empty when there are none. */
  readonly text: string;
}

/** What the runbooks tell a crewmate of its work, and the skills that they give it each time it looks for them. */
export function runbookGuidance(
  task: TaskRecord,
  backend: SessionBackend,
  sources: GuidanceSources,
): CrewmateGuidance {
  const { paths, runbooks } = sources;
  const guidance = () => runbooks.crew(workOf(task, backend, sources));
  return {
    text: guidance().text,
    skills: () => stageRunbookSkills(guidance().skills, crewmateSkillsDir(paths, task.id)),
  };
}

/** Keeps which wakes a crewmate was told to expect with its pull request: others must not reach it. */
export function recordServedWakes(
  task: TaskRecord,
  {
    runbooks,
    tasks,
  }: {
    readonly runbooks: Pick<Runbooks, 'wakes'>;
    readonly tasks: Pick<TaskService, 'delivery' | 'policiesOf'>;
  },
): void {
  const isPull = deliverableOf(task) === 'change' && tasks.policiesOf(task).delivery.value === 'direct-pr';
  const servedWakes = isPull ? [...runbooks.wakes()] : [];
  if (servedWakes.length === 0 && task.delivery?.servedWakes === undefined) return;
  tasks.delivery.recordCourse(task.id, { servedWakes });
}

function workOf(
  task: TaskRecord,
  backend: SessionBackend,
  { tasks }: Pick<GuidanceSources, 'tasks'>,
): RunbookWork {
  const { delivery, rigor } = tasks.policiesOf(task);
  const isChange = deliverableOf(task) === 'change';
  return {
    backend,
    project: tasks.projects.get(task.projectId)?.name ?? '',
    kind: task.shape?.kind ?? 'unclear',
    place: isPanelWork(task) ? 'personal' : 'project',
    // An answer and an effect leave nothing that could be merged.
    delivery: isChange ? delivery.value : 'local-only',
    care: isChange ? rigor.value : 'none',
  };
}
