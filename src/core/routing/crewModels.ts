/*
 * Holds together what the captain sets for the crew's models and shows it as one view. Slot
 * membership lives in the model slots, while levels, speeds and pins live in the settings. A
 * change is checked against what the model offers, written, and announced through changed; slot,
 * level and speed changes then answer with a freshly built view, pins with the stored pins.
 * Refused changes throw a worded message before anything is written.
 */
import {
  accountNoModel,
  modelCustomUnchecked,
  modelNoReasoning,
  modelNoSpeed,
} from '../../shared/i18n/messages.ts';
import { modelOfKey, offeringKey, servedModelKey } from '../../shared/modelNames.ts';
import { CODEX_PROVIDER_ID, isCustomApiProvider } from '../../shared/providers.ts';
import { CREW_SPEEDS, type CrewSpeed, type ModelPins } from '../../shared/records/crewChoices.ts';
import type { ModelSlotsView, Slot, SlotModelView } from '../../shared/records/modelSlotsView.ts';
import type { ModelSlots } from '../models/modelSlots.ts';
import type { ModelRef, ThinkingLevel } from '../session/contract.ts';
import type { Setting } from '../storage/settings/setting.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import { type ByModelAndLevel, CREW_REASONING, CREW_SPEED } from './crewChoices.ts';

export interface CrewModelsOptions {
  readonly slots: Pick<ModelSlots, 'view' | 'lists' | 'setSlotMembership' | 'reset'>;
  readonly settings: Pick<SettingsStore, 'get' | 'set' | 'getRoutingSettings' | 'setRoutingSettings'>;
  /** Answers how hard each model can think; nothing for one that no runtime knows. */
  readonly reasoning: () => Promise<(model: ModelRef) => readonly ThinkingLevel[] | undefined>;
  /** Whether a model of the captain's own endpoints passed its check, on a connection that is on. */
  readonly isCustomChecked: (model: ModelRef) => boolean;
  /** Called after each change. */
  readonly changed: () => void;
}

/** What the captain chose for the crew's models: where they stand, which go first, how hard and how fast they work. */
export class CrewModels {
  readonly #options: CrewModelsOptions;

  constructor(options: CrewModelsOptions) {
    this.#options = options;
  }

  async view(): Promise<ModelSlotsView> {
    const { slots, settings, reasoning } = this.#options;
    // The one wait comes first. Settings and slots are then read in one go, so no change can slip
    // in between them.
    const levelsOf = await reasoning();
    const pinned = new Set(settings.getRoutingSettings().pins.map(servedModelKey));
    const [thinking, speeds] = [settings.get(CREW_REASONING), settings.get(CREW_SPEED)];
    const withChoices = (model: SlotModelView): SlotModelView => {
      const key = offeringKey(model);
      // A model that no runtime knows gets no levels, and the view then leaves out its reasoning
      // part, even if a level was once chosen.
      const levels = levelsOf(model) ?? [];
      // Unlike reasoning, a saved speed is shown even where the model offers none, so that the
      // choice stays visible.
      const speed = { speeds: [...speedsOf(model)], chosen: chosenOf(speeds[key]) };
      return {
        ...model,
        pinned: pinned.has(key),
        ...(levels.length > 0 && { reasoning: { levels: [...levels], chosen: chosenOf(thinking[key]) } }),
        ...((speed.speeds.length > 0 || speed.chosen.length > 0) && { speed }),
      };
    };
    const { models, byName } = slots.view();
    return { models: models.map(withChoices), byName: byName.map(withChoices) };
  }

  /**
   * Checks apply to adding only; a model can be taken out of a slot even when it is no longer
   * listed. As this method isn't async, a refusal is thrown at once and not through the promise.
   */
  place(key: string, slot: Slot, isIn: boolean): Promise<ModelSlotsView> {
    const { slots, isCustomChecked } = this.#options;
    const model = modelOfKey(key);
    // Comes before the general check, so that an unchecked custom model gets the message that fits
    // it.
    if (isIn && model && isCustomApiProvider(model.provider) && !isCustomChecked(model)) {
      throw new Error(modelCustomUnchecked());
    }
    if (isIn && !slots.lists(key)) throw new Error(accountNoModel({ model: key }));
    slots.setSlotMembership(key, slot, isIn);
    return this.#changed();
  }

  reset(): Promise<ModelSlotsView> {
    this.#options.slots.reset();
    return this.#changed();
  }

  async think(key: string, slot: Slot, level: ThinkingLevel | null): Promise<ModelSlotsView> {
    const { reasoning } = this.#options;
    const model = modelOfKey(key);
    // Null clears the choice and needs no lookup. For a level, a key that can't be parsed or a
    // model without known levels counts as not offered.
    const isOffered = level === null || (model && (await reasoning())(model)?.includes(level));
    if (!isOffered) throw new Error(modelNoReasoning({ model: key }));
    this.#choose(CREW_REASONING, key, slot, level);
    return this.#changed();
  }

  hurry(key: string, slot: Slot, speed: CrewSpeed): Promise<ModelSlotsView> {
    const model = modelOfKey(key);
    // Standard passes for any key, so a saved speed can be undone even where the model offers none
    // now.
    const isOffered = speed === 'standard' || (model && speedsOf(model).includes(speed));
    if (!isOffered) throw new Error(modelNoSpeed({ model: key }));
    // Standard is stored as no choice at all, which reads back as the model's own speed.
    this.#choose(CREW_SPEED, key, slot, speed === 'standard' ? null : speed);
    return this.#changed();
  }

  pins(): ModelPins {
    const { pins, dormantPins } = this.#options.settings.getRoutingSettings();
    return { pins, saved: dormantPins };
  }

  pin({ pins, saved }: ModelPins): ModelPins {
    const { settings, changed } = this.#options;
    // Keeps one pin per served model. For pins A, B and again A, the map holds A and B: A stays in
    // first place but with the value of its last entry.
    const once = new Map(pins.map((pin) => [servedModelKey(pin), pin]));
    // The current settings are spread first, so routing settings other than the pins survive the
    // write.
    settings.setRoutingSettings({
      ...settings.getRoutingSettings(),
      pins: [...once.values()],
      dormantPins: saved,
    });
    changed();
    return this.pins();
  }

  #choose<Choice>(
    setting: Setting<ByModelAndLevel<Choice>>,
    key: string,
    slot: Slot,
    choice: Choice | null,
  ): void {
    const { settings } = this.#options;
    const all = settings.get(setting);
    // Takes the slot out of the model's choices without touching the stored object. With low and
    // high chosen, clearing low leaves high; clearing high too leaves an empty entry, which
    // chosenOf turns into an empty list.
    const { [slot]: _, ...others } = all[key] ?? {};
    const own = choice === null ? others : { ...others, [slot]: choice };
    settings.set(setting, { ...all, [key]: own });
  }

  #changed(): Promise<ModelSlotsView> {
    // Called before the view is built, so listeners hear of the change even if loading the levels
    // fails afterwards.
    this.#options.changed();
    return this.view();
  }
}

/** Codex sells a faster service of the same models. */
function speedsOf({ provider }: ModelRef): readonly CrewSpeed[] {
  return provider === CODEX_PROVIDER_ID ? CREW_SPEEDS : [];
}

function chosenOf(choices: Partial<Record<Slot, string>> = {}) {
  // Choices {low: 'medium'} become [{slot: 'low', value: 'medium'}]; a model without choices gives
  // an empty list.
  return (Object.entries(choices) as [Slot, string][]).map(([slot, value]) => ({ slot, value }));
}
