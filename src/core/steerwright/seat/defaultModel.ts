import type { Slot } from '../../../shared/records/modelSlotsView.ts';
import type { OfferedModel } from '../../accounts/accountReader.ts';
import type { ModelRef } from '../../session/contract.ts';

/** The levels of work whose models are taken first. */
const LEVELS_IN_ORDER: readonly Slot[] = ['high', 'medium', 'premium', 'low'];

export interface ModelChoice {
  /** The models that can answer the steerwright now. */
  readonly models: readonly OfferedModel[];
  readonly levelsOf: (model: ModelRef) => readonly Slot[];
  /** What is left of the model's allowance, in percent; nothing without a reading. */
  readonly percentRemaining: (model: ModelRef) => number | undefined;
}

/**
 * The model that the steerwright thinks with when the captain picked none: of the best level that has one with
 * allowance left, and there one that reads pictures before one that doesn't.
 */
export function defaultModel({ models, levelsOf, percentRemaining }: ModelChoice): ModelRef | undefined {
  const unspent = models.filter((model) => percentRemaining(model) !== 0);
  for (const level of LEVELS_IN_ORDER) {
    const there = unspent.filter((model) => levelsOf(model).includes(level));
    const found = there.find(({ readsPictures }) => readsPictures) ?? there[0];
    if (found) return refOf(found);
  }
  const [first] = unspent.length > 0 ? unspent : models;
  return first && refOf(first);
}

function refOf({ provider, id }: ModelRef): ModelRef {
  return { provider, id };
}
