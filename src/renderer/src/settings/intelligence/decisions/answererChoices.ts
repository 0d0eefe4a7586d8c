import {
  settingsDecisionsAuto,
  settingsDecisionsNative,
  settingsDecisionsOn,
  settingsDecisionsProvider,
  settingsDecisionsSpecific,
  settingsModelsDecisions,
  settingsModelsDecisionsAuto,
  settingsModelsDecisionsNone,
} from '../../../../../shared/i18n/messages.ts';
import { offeringKey } from '../../../../../shared/modelNames.ts';
import { type Answerer, decisionAnswererFor, egressOf } from '../../../../../shared/records/decisions.ts';
import type { DecisionsView } from '../../../../../shared/records/decisionsView.ts';
import type { SlotModelView } from '../../../../../shared/records/modelSlotsView.ts';

/** Somebody who can answer. */
export interface AnswererChoice {
  readonly value: string;
  readonly label: string;
  /** The model's own name. */
  readonly name: string;
  readonly answerer: Answerer;
  /** Whom what is asked goes to, for a model that the app reaches outside the captain's own. */
  readonly vendor?: string;
  /** The key that it lacks. */
  readonly wantsKey?: true;
}

export interface AnswererGroup {
  readonly label: string;
  readonly options: readonly AnswererChoice[];
}

const choice = (answerer: Answerer, label: string, name = label): AnswererChoice => ({
  value: JSON.stringify(answerer),
  label,
  name,
  answerer,
});

export function answererGroups(
  view: DecisionsView,
  models: readonly SlotModelView[],
): readonly AnswererGroup[] {
  const { offerings, natives } = view;
  /** Says of the model outside that answers now that it does. */
  const marked = (one: AnswererChoice): AnswererChoice => {
    const { name, vendor, value } = one;
    const isOn = value === JSON.stringify(view.settings.answerer) && !wantsConsent(one, view);
    return isOn && vendor ? { ...one, label: settingsDecisionsOn({ model: name, vendor }) } : one;
  };
  const own = models.map((model) =>
    choice({ kind: 'adapted', offering: offeringKey(model) }, `${model.providerLabel} · ${model.label}`),
  );
  return [
    { label: settingsDecisionsSpecific(), options: own },
    ...offerings.map(({ provider, name, models: listed }) => ({
      label: settingsDecisionsProvider({ provider: name }),
      options: listed.map((model) =>
        marked({ ...choice(decisionAnswererFor(provider, model.id), model.name), vendor: name }),
      ),
    })),
    ...natives.map(({ id, name, vendor, keyStored }) => ({
      label: vendor,
      options: [
        marked({
          ...choice({ kind: 'native', id }, settingsDecisionsNative({ model: name, vendor }), name),
          vendor,
          ...(!keyStored && ({ wantsKey: true } as const)),
        }),
      ],
    })),
  ];
}

export const autoChoice = (): AnswererChoice =>
  choice({ kind: 'adapted', offering: 'auto' }, settingsDecisionsAuto());

/** Who answers now, also one that nothing lists any more. */
export function chosenAnswerer(view: DecisionsView, groups: readonly AnswererGroup[]): AnswererChoice {
  const { answerer } = view.settings;
  const value = JSON.stringify(answerer);
  const listed = [autoChoice(), ...groups.flatMap(({ options }) => options)];
  return listed.find((one) => one.value === value) ?? choice(answerer, nameOf(answerer));
}

function nameOf(answerer: Answerer): string {
  switch (answerer.kind) {
    case 'adapted':
      return answerer.offering;
    case 'native':
      return answerer.id;
    default:
      return answerer.model;
  }
}

/** Whether the captain has to say yes before it is reached. */
export function wantsConsent({ answerer, wantsKey }: AnswererChoice, { settings }: DecisionsView): boolean {
  const outside = egressOf(answerer);
  if (outside === undefined) return false;
  const egress = settings.egress[outside];
  return wantsKey === true || !egress?.enabled || egress.consentedVersion === undefined;
}

/** Who answers now, in a few words: one that may not be reached leaves it to the captain's own models. */
export function answeringWords(view: DecisionsView, models: readonly SlotModelView[]): string {
  const groups = answererGroups(view, models);
  const chosen = chosenAnswerer(view, groups);
  const isListed = groups.some(({ options }) => options.some(({ value }) => value === chosen.value));
  if (isListed && !wantsConsent(chosen, view)) return settingsModelsDecisions({ model: chosen.name });
  const isPlaced = models.some(({ slots }) => slots.length > 0);
  return isPlaced ? settingsModelsDecisionsAuto() : settingsModelsDecisionsNone();
}
