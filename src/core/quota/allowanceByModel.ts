import { allowanceSpent } from '../../shared/allowance/bands.ts';
import { offeringKey, type ServedModel, servedModelKey } from '../../shared/modelNames.ts';
import type { ModelsCatalogView } from '../../shared/records/quota.ts';

/** What is left for each model, in percent. One that goes on with credits counts as unread: it isn't spent. */
export function allowanceByModel(
  catalog: ModelsCatalogView | undefined,
): (model: ServedModel) => number | undefined {
  const left = new Map(
    catalog?.models.map((model) => [
      servedModelKey(model),
      allowanceSpent(model) ? 0 : model.effectivePercentRemaining || undefined,
    ]),
  );
  return (model) => left.get(offeringKey(model));
}
