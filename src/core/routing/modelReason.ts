import { modelOfKey, offeringKey } from '../../shared/modelNames.ts';
import type { WorkShape } from '../../shared/records/workShape.ts';
import type { ModelReason } from '../../shared/words/modelReason.ts';
import type { ChosenModel, DecisionStore } from '../storage/decisionStore.ts';

/** A task as far as its model can be explained. */
export interface ReasonedTask {
  readonly id: string;
  /** The model that it runs on, by its key. */
  readonly model: string | null;
  readonly shape: WorkShape | null;
}

export interface ReasonReaders {
  readonly decisions: Pick<DecisionStore, 'chosenModel'>;
  /** The key of the task that a shape names as its basis; nothing for one that is gone. */
  readonly keyOf: (basis: string) => string | undefined;
}

/** A script chose the level, which says nothing of the kind of work. */
const PROGRAM_RULE = 'R11';
/** Their words need the kind. */
const RULES_BY_KIND: ReadonlySet<string> = new Set(['R2', 'R9']);

/** The newest decision that chose a model for a task, up to a time. */
export function chosen(
  decisions: ReasonReaders['decisions'],
  taskId: string,
  until?: number,
): ChosenModel | undefined {
  return decisions.chosenModel(taskId, until);
}

/** Why a task runs on its model; nothing rather than something that may not be so. */
export function modelReasonOf(
  { id, model, shape }: ReasonedTask,
  { decisions, keyOf }: ReasonReaders,
): ModelReason | undefined {
  const decision = chosen(decisions, id);
  const runsOn = model === null ? undefined : modelOfKey(model);
  if (!decision || !runsOn || offeringKey(decision.choice) !== offeringKey(runsOn)) return undefined;
  const { rule, bucket: asked, served, named } = decision;
  if (rule === PROGRAM_RULE) return undefined;
  const basis = rule === 'R6' && shape?.basis ? keyOf(shape.basis) : undefined;
  return {
    rule,
    asked,
    served,
    ...(RULES_BY_KIND.has(rule) && shape?.kind && { kind: shape.kind }),
    ...(basis !== undefined && { basis }),
    ...(rule === 'R0' && named && { named }),
  };
}
