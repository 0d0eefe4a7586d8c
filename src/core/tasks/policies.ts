import { z } from 'zod';
import type { RepoView } from '../../shared/records/repo.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import {
  effectiveTaskPolicies,
  type PolicyRepo,
  repoDeliverySchema,
  type TaskPolicies,
} from '../../shared/records/taskPolicies.ts';
import { RIGORS } from '../../shared/records/workShape.ts';
import type { TaskWriter } from './taskWriter.ts';

/** What tasks read of a registered repository. */
export type TaskRepo = PolicyRepo & Pick<RepoView, 'id' | 'name' | 'projectId' | 'origin'>;

export interface TaskRepos {
  get(repoId: string): TaskRepo | undefined;
  ofProject(projectId: string): readonly TaskRepo[];
}

export interface PoliciesOfTask extends TaskPolicies {
  /** What was settled under another revision was settled under other policies. */
  readonly revision: number;
  /** A merge that was asked for under another generation was asked for before the captain wanted to be asked first. */
  readonly generation: number;
}

const source = z.enum(['task', 'project']);
const frozenPoliciesSchema = z.object({
  delivery: z.object({ value: repoDeliverySchema, source }),
  autonomy: z.object({ value: z.boolean(), source }),
  rigor: z.object({ value: z.enum(RIGORS), source }),
});

/** The policies that tasks work under: their own asks ahead of their project's settings. */
export class TaskPolicyReads {
  readonly #writer: TaskWriter;
  readonly #repos: TaskRepos;

  constructor(writer: TaskWriter, repos: TaskRepos) {
    this.#writer = writer;
    this.#repos = repos;
  }

  /** A closed task's policies are those it closed with. */
  of(task: TaskRecord): PoliciesOfTask {
    const frozen = isClosedTask(task)
      ? frozenPoliciesSchema.safeParse(task.delivery?.closedPolicies).data
      : undefined;
    const { policies } = this.#writer.tasks;
    const counts = { revision: policies.revision(task.id), generation: policies.generation(task.id) };
    return { ...(frozen ?? this.standing(task)), ...counts };
  }

  standing(task: Pick<TaskRecord, 'shape' | 'repoId'>): TaskPolicies {
    return effectiveTaskPolicies(task, this.repoOf(task));
  }

  repoOf({ repoId }: Pick<TaskRecord, 'repoId'>): TaskRepo | undefined {
    return repoId === null ? undefined : this.#repos.get(repoId);
  }
}
