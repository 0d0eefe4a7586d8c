import { z } from 'zod';
import { offeringKey } from '../../shared/modelNames.ts';
import { type CrewSpeed, crewSpeedSchema, reasoningLevelSchema } from '../../shared/records/crewChoices.ts';
import { type Slot, slotSchema } from '../../shared/records/modelSlotsView.ts';
import type { ModelRef, ThinkingLevel } from '../session/contract.ts';
import type { Setting } from '../storage/settings/setting.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { ReasoningChoice } from './routing.ts';

/** What the captain chose by model and level. What isn't here follows the level, or the model. */
export type ByModelAndLevel<Choice> = Readonly<Record<string, Partial<Record<Slot, Choice>>>>;

export const CREW_REASONING: Setting<ByModelAndLevel<ThinkingLevel>> = {
  key: 'crew-reasoning',
  schema: z.record(z.string(), z.partialRecord(slotSchema, reasoningLevelSchema)),
  fallback: {},
};

export const CREW_SPEED: Setting<ByModelAndLevel<CrewSpeed>> = {
  key: 'crew-speed',
  schema: z.record(z.string(), z.partialRecord(slotSchema, crewSpeedSchema)),
  fallback: {},
};

/** How hard a model thinks on work of a level where the captain didn't choose. */
const LEVEL_DEFAULTS: Readonly<Record<Slot, ThinkingLevel>> = {
  low: 'low',
  medium: 'medium',
  high: 'high',
  premium: 'high',
};

export function reasoningChoiceIn(settings: Pick<SettingsStore, 'get'>): ReasoningChoice {
  return (model, servedBucket) =>
    settings.get(CREW_REASONING)[offeringKey(model)]?.[servedBucket] ?? LEVEL_DEFAULTS[servedBucket];
}

/** Nothing is the model's own speed. */
export function speedChoiceIn(settings: Pick<SettingsStore, 'get'>) {
  return (model: ModelRef, servedBucket: Slot): CrewSpeed | undefined =>
    settings.get(CREW_SPEED)[offeringKey(model)]?.[servedBucket];
}
