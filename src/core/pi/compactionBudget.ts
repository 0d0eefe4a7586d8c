import type { Api, Model } from '@earendil-works/pi-ai';
import type { CompactionRule } from '../session/contract.ts';
import { customCompaction } from './customCompaction.ts';

/** What the runtime keeps free for the summary and the answer. */
export const RESERVE_TOKENS = 16_384;
/** What stays whole of the recent conversation. */
const KEEP_RECENT_TOKENS = 20_000;
/** The point for a window that the reserve alone would fill. */
const SMALL_WINDOW_SHARE = 0.5;

export interface CompactionBudget {
  readonly reserveTokens: number;
  readonly keepRecentTokens: number;
}

export type BudgetedModel = Pick<Model<Api>, 'provider' | 'id' | 'contextWindow'> & {
  readonly cost?: Model<Api>['cost'];
};

/**
 * Where the next prompt's conversation is shortened, told as the runtime takes it: once more than the window
 * less the reserve is in use.
 */
export function compactionBudget(model: BudgetedModel, rule: CompactionRule = {}): CompactionBudget {
  const own = customCompaction(model.provider, model.id);
  const trigger = compactionTrigger(model, own?.reserveTokens ?? RESERVE_TOKENS, rule);
  return {
    reserveTokens: model.contextWindow - trigger,
    keepRecentTokens: Math.min(own?.keepRecentTokens ?? KEEP_RECENT_TOKENS, Math.floor(trigger / 2)),
  };
}

function compactionTrigger(model: BudgetedModel, reserve: number, rule: CompactionRule): number {
  const { contextWindow: window, cost } = model;
  const points = [window > reserve ? window - reserve : Math.floor(window * SMALL_WINDOW_SHARE)];
  if (rule.maxContextTokens !== undefined) points.push(rule.maxContextTokens);
  if (rule.belowPriceStep) points.push(...(cost?.tiers ?? []).map((tier) => tier.inputTokensAbove));
  return Math.min(...points);
}
