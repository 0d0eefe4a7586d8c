/*
 * Reads the crew's models and pins together and offers the changes to them. Each change passes
 * through change, which sends the request and then reads everything again, so what is shown comes
 * from the home and not from a guess made here. Moves between levels are built from single
 * membership changes, and pins are rewritten as a whole.
 */
import { offeringKey, quotaModelOf, servedModelKey } from '../../../../../shared/modelNames.ts';
import { restoredPins } from '../../../../../shared/modelPins.ts';
import type { ModelPins } from '../../../../../shared/records/crewChoices.ts';
import type { ModelSlotsView, Slot, SlotModelView } from '../../../../../shared/records/modelSlotsView.ts';
import { useSettingSave } from '../../../settingRows/useSettingSave.ts';
import type { DropPlan } from './modelWords.ts';

export interface CrewModelFacts {
  readonly view: ModelSlotsView;
  readonly pins: ModelPins;
}

/** The crew's models as the home keeps them, and the changes that the person can make. Each answers whether it was saved. */
export function useCrewModels() {
  const { value, error, saving, save } = useSettingSave(readModels, {
    follow: ({ refresh }) => ambrovex.models.onChanged(() => void refresh()),
  });
  // The request must finish before the read, or the value that save receives could still show the
  // state before the change.
  const change = (request: () => Promise<unknown>) =>
    save(async () => {
      await request();
      return readModels();
    });
  const onSetSlotMembership = (key: string, level: Slot, isIn: boolean) =>
    change(() => ambrovex.models.slots.set(key, level, isIn));
  // Takes the pins from the home at the time of the change, not from the rendered value, which may
  // be older.
  const pin = (next: (pins: ModelPins) => ModelPins) =>
    change(async () => ambrovex.models.pins.set(next(await ambrovex.models.pins.get())));
  return {
    value,
    error,
    saving,
    change,
    onSetSlotMembership,
    /** A model joins its new level before it leaves the old one, so that a refusal never leaves it in none. */
    async apply(model: SlotModelView, plan: DropPlan): Promise<boolean> {
      const key = offeringKey(model);
      // False here means that nothing was changed, not that something failed; the board then
      // leaves what is open alone.
      if (plan.kind === 'none') return false;
      if (plan.kind === 'remove-all') {
        // Sends one request for each level without waiting between them. The answer is true only
        // if all were saved, so after false the model may have left some levels and not others.
        const left = await Promise.all(plan.from.map((level) => onSetSlotMembership(key, level, false)));
        return left.every(Boolean);
      }
      // For a move from low to high, high is set first and low is cleared second. If the second
      // step fails, the answer is false and the model stands in both.
      if (!(await onSetSlotMembership(key, plan.to, true))) return false;
      return plan.kind === 'add' || onSetSlotMembership(key, plan.from, false);
    },
    tryFirst(model: SlotModelView, isFirst: boolean): Promise<boolean> {
      const key = offeringKey(model);
      return pin(({ pins, saved }) => {
        // The model is taken out before it is added, so it can't be pinned twice. Pinning it again
        // moves it to the end of the list.
        const others = pins.filter((one) => servedModelKey(one) !== key);
        return { pins: isFirst ? [...others, quotaModelOf(model)] : others, saved };
      });
    },
    restorePins: () => pin(restoredPins),
  };
}

/**
 * Derived from the hook, so the type follows whatever the hook returns.
 */
export type CrewModels = ReturnType<typeof useCrewModels>;

async function readModels(): Promise<CrewModelFacts> {
  const [view, pins] = await Promise.all([ambrovex.models.slots.get(), ambrovex.models.pins.get()]);
  return { view, pins };
}
