import { modelOfKey, offeringKey } from '../../../../shared/modelNames.ts';
import { providerServesRole } from '../../../../shared/providers.ts';
import type { ModelSlotsView, SlotModelView } from '../../../../shared/records/modelSlotsView.ts';
import type { SteerwrightSeatChoice } from '../../../../shared/records/steerwrightSeat.ts';

type Model = NonNullable<SteerwrightSeatChoice['model']>;

export interface ModelChoices {
  readonly provider: string;
  readonly models: readonly SlotModelView[];
}

/** The models that the steerwright can think with, by provider, in the order in which the home lists them. */
export function steerwrightModelChoices({ models }: ModelSlotsView): readonly ModelChoices[] {
  const byProvider = Map.groupBy(models.filter(servesSteerwright), ({ providerLabel }) => providerLabel);
  return [...byProvider].map(([provider, own]) => ({ provider, models: own }));
}

/** Whether the chosen model is one of those that are offered. */
export function steerwrightPinIsOffered(model: Model, view: ModelSlotsView): boolean {
  return view.models.some((one) => servesSteerwright(one) && offeringKey(one) === offeringKey(model));
}

/**
 * The model that the person typed, by its id, its name, or both with the provider before it; undefined where no account
 * serves one of that name.
 */
export function steerwrightModelByName(typed: string, { models, byName }: ModelSlotsView): Model | undefined {
  const wanted = typed.trim().toLowerCase();
  const found = [...models, ...byName].find(
    (model) =>
      servesSteerwright(model) &&
      [model.id, model.label, offeringKey(model)].some((name) => name.toLowerCase() === wanted),
  );
  return found && { provider: found.provider, id: found.id };
}

/** The model that a picked entry stands for; null leaves it to the app. */
export function nextSteerwrightModel(value: string): Model | null {
  const model = modelOfKey(value);
  return model ? { provider: model.provider, id: model.id } : null;
}

function servesSteerwright({ provider }: Model): boolean {
  return providerServesRole(provider, 'steerwright');
}
