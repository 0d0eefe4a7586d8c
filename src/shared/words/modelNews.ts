import { formatList } from '../i18n/language.ts';
import {
  modelNewsAdded,
  modelNewsAddedOff,
  modelNewsGone,
  modelNewsGoneFrom,
  modelNewsHigh,
  modelNewsLow,
  modelNewsMedium,
  modelNewsPremium,
} from '../i18n/messages.ts';
import type { Slot } from '../records/modelSlotsView.ts';

const LEVELS = {
  low: modelNewsLow,
  medium: modelNewsMedium,
  high: modelNewsHigh,
  premium: modelNewsPremium,
} as const satisfies Readonly<Record<Slot, () => string>>;

/** That a provider serves a model anew, and at which levels it was placed. */
export function modelAddedNote(provider: string, model: string, slots: readonly Slot[] = []): string {
  return slots.length > 0
    ? modelNewsAdded({ provider, model, levels: levelsOf(slots) })
    : modelNewsAddedOff({ provider, model });
}

export function modelGoneNote(provider: string, model: string, slots: readonly Slot[] = []): string {
  return slots.length > 0
    ? modelNewsGoneFrom({ provider, model, levels: levelsOf(slots) })
    : modelNewsGone({ provider, model });
}

function levelsOf(slots: readonly Slot[]): string {
  return formatList(slots.map((slot) => LEVELS[slot]()));
}
