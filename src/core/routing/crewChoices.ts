import { z } from 'zod';
import { offeringKey } from '../../shared/modelNames.ts';
import { type Slot, slotSchema } from '../../shared/records/modelSlotsView.ts';
import type { ThinkingLevel } from '../session/contract.ts';
import type { Setting } from '../storage/settings/setting.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { ReasoningChoice } from './routing.ts';

const thinkingLevel = z.enum(['off', 'low', 'medium', 'high', 'xhigh']) satisfies z.ZodType<ThinkingLevel>;

/** By model and level, how hard it thinks there. What isn't here follows the level. */
export const CREW_REASONING: Setting<Readonly<Record<string, Partial<Record<Slot, ThinkingLevel>>>>> = {
  key: 'crew-reasoning',
  schema: z.record(z.string(), z.partialRecord(slotSchema, thinkingLevel)),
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
