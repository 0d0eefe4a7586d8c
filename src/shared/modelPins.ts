import { modelPinsNoneSaved } from './i18n/messages.ts';
import { servedModelKey } from './modelNames.ts';
import type { ModelPins } from './records/crewChoices.ts';

/** The pins with those of an earlier time behind them, each once. */
export function restoredPins({ pins, saved }: ModelPins): ModelPins {
  if (saved.length === 0) throw new Error(modelPinsNoneSaved());
  const all = new Map([...pins, ...saved].map((pin) => [servedModelKey(pin), pin]));
  return { pins: [...all.values()], saved: [] };
}
