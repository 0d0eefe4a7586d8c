/*
 * Finds the lengths at which the models in the level view get dearer, by asking the runtimes of
 * the accounts for each model's price tiers.
 */
import { SUMMARY_POINT_TOKENS, type SummaryPointView } from '../../shared/records/summaryPoint.ts';
import type { AccountReader } from '../accounts/accountReader.ts';
import type { ModelSlots } from './modelSlots.ts';

interface PricedModel {
  readonly cost: { readonly tiers?: readonly { readonly inputTokensAbove: number }[] | undefined };
}

/** What a model's prices are read from. */
interface PricedModels {
  getModel(provider: string, id: string): PricedModel | undefined;
}

export interface PriceStepServices {
  readonly accounts: Pick<AccountReader<PricedModels>, 'list' | 'binding' | 'runtimeFor'>;
  readonly modelSlots: Pick<ModelSlots, 'view'>;
}

/**
 * A step at any other length is left out, since it couldn't be chosen as a summary point.
 */
const OFFERED: ReadonlySet<number> = new Set(SUMMARY_POINT_TOKENS);

/** The lengths past which a model on the person's accounts costs more, as far as conversations can be summarised there. */
export async function priceSteps({
  accounts,
  modelSlots,
}: PriceStepServices): Promise<SummaryPointView['steps']> {
  const priced = accounts.list().filter(({ id }) => accounts.binding(id)?.via === 'pi-runtime');
  // Settled rather than all, so that an account whose runtime fails is skipped and the others
  // still count.
  const read = await Promise.allSettled(priced.map(({ id }) => accounts.runtimeFor(id)));
  const runtimes = read.flatMap((runtime) => (runtime.status === 'fulfilled' ? runtime.value : []));
  return modelSlots.view().models.flatMap(({ provider, id, label }) => {
    const models = runtimes.flatMap((runtime) => runtime.getModel(provider, id) ?? []);
    // The first runtime that knows the model decides, so a model on two accounts doesn't give its
    // steps twice.
    const tiers = models[0]?.cost.tiers ?? [];
    return tiers
      .filter(({ inputTokensAbove }) => OFFERED.has(inputTokensAbove))
      .map(({ inputTokensAbove }) => ({ name: label, tokens: inputTokensAbove }));
  });
}
