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

/** Stands for the model where only the words before its name are wanted. */
const NAME = '\0';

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

/** The same line up to the model's name, for where the name is drawn apart. */
// Waits for its first caller.
export function modelAddedLead(provider: string): string {
  return upToName(modelAddedNote(provider, NAME));
}

// Waits for its first caller.
export function modelGoneLead(provider: string): string {
  return upToName(modelGoneNote(provider, NAME));
}

function upToName(note: string): string {
  return note.slice(0, note.indexOf(NAME));
}

function levelsOf(slots: readonly Slot[]): string {
  return formatList(slots.map((slot) => LEVELS[slot]()));
}
