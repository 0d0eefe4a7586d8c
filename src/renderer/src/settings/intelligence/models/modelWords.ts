import { formatList } from '../../../../../shared/i18n/language.ts';
import {
  settingsModelsAlready,
  settingsModelsAlsoUse,
  settingsModelsMoveTo,
  settingsModelsNewTakes,
  settingsModelsNotIn,
  settingsModelsStop,
  settingsModelsTakes,
  settingsModelsUse,
} from '../../../../../shared/i18n/messages.ts';
import type { Slot, SlotModelView } from '../../../../../shared/records/modelSlotsView.ts';
import { levelName } from '../../../../../shared/words/levelWords.ts';

/** What a model's face shows, in this order. */
export interface ChipParts {
  readonly provider: string;
  readonly label: string;
  readonly place?: string | undefined;
  readonly isNew: boolean;
}

export function chipDisplayParts(model: SlotModelView): ChipParts {
  const { label, pinned, place, isNew = false } = model;
  return { provider: providerPrefix(model), label: `${label}${pinned ? ' ✱' : ''}`, place, isNew };
}

/** Nothing for a model whose own name begins with its provider's. */
export function providerPrefix({ providerLabel, label }: SlotModelView): string {
  return label.toLowerCase().startsWith(providerLabel.toLowerCase()) ? '' : providerLabel;
}

/** The levels inside a sentence: "hard tasks and normal tasks". */
export function levelNames(levels: readonly Slot[]): string {
  return formatList(levels.map(levelName));
}

/** Where a model stands, in a sentence. */
export function newModelNote({ slots, isNew }: SlotModelView): string {
  if (slots.length === 0) return settingsModelsNotIn();
  const levels = levelNames(slots);
  return isNew ? settingsModelsNewTakes({ levels }) : settingsModelsTakes({ levels });
}

/** What becomes of a model that is taken from a level, or from nowhere, to another place; null takes it out of use. */
export type DropPlan =
  | { readonly kind: 'add'; readonly to: Slot }
  | { readonly kind: 'move'; readonly from: Slot; readonly to: Slot }
  | { readonly kind: 'remove-all'; readonly from: readonly Slot[] }
  | { readonly kind: 'none' };

export function dropPlan({ slots }: SlotModelView, from: Slot | null, to: Slot | null): DropPlan {
  if (to === null) return slots.length > 0 ? { kind: 'remove-all', from: slots } : { kind: 'none' };
  if (slots.includes(to)) return { kind: 'none' };
  return from === null ? { kind: 'add', to } : { kind: 'move', from, to };
}

export function dropWords(plan: DropPlan, model: SlotModelView, to: Slot | null): string | undefined {
  switch (plan.kind) {
    case 'add': {
      const level = levelName(plan.to);
      return model.slots.length > 0 ? settingsModelsAlsoUse({ level }) : settingsModelsUse({ level });
    }
    case 'move':
      return settingsModelsMoveTo({ level: levelName(plan.to) });
    case 'remove-all':
      return settingsModelsStop({ levels: levelNames(plan.from) });
    case 'none':
      return to === null ? undefined : settingsModelsAlready({ level: levelName(to) });
  }
}
