import { offeringKey, type ServedModel } from './modelNames.ts';
import type { Slot } from './records/modelSlotsView.ts';

/** The recommended models of each provider, by its id and theirs, and the levels that they start out in. */
export const STARTER_SLOTS: Readonly<Record<string, Readonly<Record<string, readonly Slot[]>>>> = {
  'anthropic-claude': {
    'claude-haiku-5-5': ['low'],
    'claude-sonnet-5-5': ['medium'],
    'claude-opus-5-5': ['high'],
    'claude-fable-5-2': ['premium'],
  },
  'openai-codex': {
    'gpt-6-luna': ['low'],
    'gpt-6.1-terra': ['medium'],
    'gpt-6.1-sol': ['high'],
    'gpt-6-astra': ['premium'],
  },
  xai: { 'grok-4.7': ['medium'] },
};

/** Every recommended model, by its key, with the levels that it starts out in. */
export const STARTERS: ReadonlyMap<string, readonly Slot[]> = new Map(
  Object.entries(STARTER_SLOTS).flatMap(([provider, models]) =>
    Object.entries(models).map(([id, slots]) => [offeringKey({ provider, id }), slots] as const),
  ),
);

/** The levels that a model starts out in; none for one that isn't recommended. */
export function starterSlotsOf(model: ServedModel): readonly Slot[] {
  return STARTERS.get(offeringKey(model)) ?? [];
}
