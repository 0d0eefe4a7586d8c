import { formatList } from '../i18n/language.ts';
import {
  uiSlotHigh,
  uiSlotLow,
  uiSlotMedium,
  uiSlotNameHigh,
  uiSlotNameLow,
  uiSlotNameMedium,
  uiSlotNamePremium,
  uiSlotPremium,
} from '../i18n/messages.ts';
import type { IntelligenceLevel } from '../records/workShape.ts';

/**
 * A model level is named by how hard the tasks are that it takes, so that it can't be mistaken for how hard a model
 * thinks, which is "low", "medium" or "high".
 */
const WORDS = {
  low: uiSlotLow,
  medium: uiSlotMedium,
  high: uiSlotHigh,
  premium: uiSlotPremium,
} as const satisfies Readonly<Record<IntelligenceLevel, () => string>>;

const NAMES = {
  low: uiSlotNameLow,
  medium: uiSlotNameMedium,
  high: uiSlotNameHigh,
  premium: uiSlotNamePremium,
} as const satisfies Readonly<Record<IntelligenceLevel, () => string>>;

/** The level as a label: "Hard". */
export function levelWord(level: IntelligenceLevel): string {
  return WORDS[level]();
}

/** The level inside a sentence: "hard tasks". */
export function levelName(level: IntelligenceLevel): string {
  return NAMES[level]();
}

export function levelList(levels: readonly IntelligenceLevel[]): string {
  return formatList(levels.map(levelWord));
}
