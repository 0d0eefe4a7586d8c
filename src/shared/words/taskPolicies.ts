import {
  feedCareQuick,
  feedCareReviewed,
  feedCareStandard,
  policyCareful,
  policyDefault,
  policyParentTask,
  policyProject,
  policyQuick,
  policyThisTask,
} from '../i18n/messages.ts';
import type { Rigor } from '../records/workShape.ts';

/** Where a task's policy was set. */
export const POLICY_SOURCES = {
  task: policyThisTask,
  parent: policyParentTask,
  project: policyProject,
} as const;
export type PolicySource = keyof typeof POLICY_SOURCES;

/** What a task may do on its own and how carefully it works, each with where that comes from. */
export interface EffectiveTaskPolicies {
  readonly autonomy: { readonly value: boolean; readonly source: PolicySource };
  readonly rigor: {
    readonly value: Rigor;
    readonly source: PolicySource;
    /** What was asked for, where the task is held to more. */
    readonly requested?: Rigor | undefined;
  };
}

/** How carefully a task works, in the person's words. */
export const RIGOR_WORDS = {
  quick: feedCareQuick,
  standard: feedCareStandard,
  reviewed: feedCareReviewed,
} as const satisfies Readonly<Record<Rigor, () => string>>;

/** What each way of working means for a task, in a sentence. */
export const RIGOR_CONSEQUENCES = {
  quick: policyQuick,
  standard: policyDefault,
  reviewed: policyCareful,
} as const satisfies Readonly<Record<Rigor, () => string>>;
