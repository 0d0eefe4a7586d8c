import { z } from 'zod';
import { costLimitSchema } from './costLimit.ts';
import type { ZwEventOf } from './event.ts';
import { DELIVERIES, type Delivery, RIGORS, type Rigor, type WorkShape } from './workShape.ts';

/** Where a project's finished changes land. The personal workspace has none: it is told apart by its kind. */
export const repoDeliverySchema = z.enum(DELIVERIES);

export const repoKindSchema = z.enum(['project', 'personal']);
export type RepoKind = z.infer<typeof repoKindSchema>;

/** This computer, where a task's ask or a move names the computer that the work runs on. */
export const RUNS_ON_THIS_MAC = 'this-mac';

/** A change of how a project's finished work is handled. */
export const repoPolicyPatchSchema = z.strictObject({
  delivery: repoDeliverySchema.optional(),
  /** False: the crew asks the captain first. */
  autonomy: z.boolean().optional(),
  rigor: z.enum(RIGORS).optional(),
  /** Null follows the app. */
  costLimit: costLimitSchema.nullable().optional(),
});
export type RepoPolicyPatch = z.infer<typeof repoPolicyPatchSchema>;

/** What a project says of its finished work, which its tasks follow where they ask for nothing else. */
export interface PolicyRepo {
  readonly delivery: Delivery;
  readonly autonomy: boolean;
  readonly rigor: Rigor;
  readonly kind: RepoKind;
}

interface Shaped {
  readonly shape: WorkShape | null;
}

export function deliveryForRecord(task: Shaped, ofProject?: Delivery): Delivery {
  return task.shape?.delivery_ask ?? ofProject ?? 'local-only';
}

/** An ask of false is the captain asking to be asked first, never "nothing was said". */
export function autonomyForRecord(task: Shaped, ofProject?: boolean): boolean {
  return task.shape?.autonomy_ask ?? ofProject ?? true;
}

/** Batched changes reach the project in a pull request as well. */
export function opensPullRequest(delivery: Delivery): boolean {
  return delivery !== 'local-only';
}

interface TaskPolicy<Value> {
  readonly value: Value;
  /** Whether the task asks for it itself or follows its project. */
  readonly source: 'task' | 'project';
}

export interface TaskPolicies {
  readonly delivery: TaskPolicy<Delivery>;
  readonly autonomy: TaskPolicy<boolean>;
  readonly rigor: TaskPolicy<Rigor>;
}

export function effectiveTaskPolicies(task: Shaped, repo?: PolicyRepo): TaskPolicies {
  const source = (ask: unknown) => (ask === undefined ? 'project' : 'task');
  const { delivery_ask, autonomy_ask, rigor_ask } = task.shape ?? {};
  return {
    delivery: { value: deliveryForRecord(task, repo?.delivery), source: source(delivery_ask) },
    autonomy: { value: autonomyForRecord(task, repo?.autonomy), source: source(autonomy_ask) },
    rigor: { value: rigor_ask ?? repo?.rigor ?? 'standard', source: source(rigor_ask) },
  };
}

/** What every writer of a project's policies tells the windows afterwards. */
export function repoConfiguredEvent(
  repo: { readonly id: string; readonly name: string } & Omit<PolicyRepo, 'kind'>,
): ZwEventOf<'repo_configured'> {
  const { id, name, delivery, autonomy, rigor } = repo;
  return { type: 'repo_configured', repoId: id, name, delivery, autonomy, rigor };
}
