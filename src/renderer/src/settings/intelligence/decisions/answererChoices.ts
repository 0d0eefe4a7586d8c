import {
  settingsDecisionsAuto,
  settingsDecisionsNative,
  settingsDecisionsProvider,
  settingsDecisionsSpecific,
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
  { offerings, natives }: DecisionsView,
  models: readonly SlotModelView[],
): readonly AnswererGroup[] {
  const own = models.map((model) =>
    choice({ kind: 'adapted', offering: offeringKey(model) }, `${model.providerLabel} · ${model.label}`),
  );
  return [
    { label: settingsDecisionsSpecific(), options: own },
    ...offerings.map(({ provider, name, models: listed }) => ({
      label: settingsDecisionsProvider({ provider: name }),
      options: listed.map((model) => ({
        ...choice(decisionAnswererFor(provider, model.id), model.name),
        vendor: name,
      })),
    })),
    ...natives.map(({ id, name, vendor, keyStored }) => ({
      label: vendor,
      options: [
        {
          ...choice({ kind: 'native', id }, settingsDecisionsNative({ model: name, vendor }), name),
          vendor,
          ...(!keyStored && ({ wantsKey: true } as const)),
        },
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
