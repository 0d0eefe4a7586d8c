import {
  riskBehavior,
  riskBehaviorHigh,
  riskBehaviorLow,
  riskBehaviorMedium,
  riskBlast,
  riskBlastHigh,
  riskBlastLow,
  riskBlastMedium,
  riskDeps,
  riskDepsHigh,
  riskDepsLow,
  riskDepsMedium,
  riskEvidence,
  riskEvidenceHigh,
  riskEvidenceLow,
  riskEvidenceMedium,
  riskLevelHigh,
  riskLevelLow,
  riskLevelMedium,
  riskNovelty,
  riskNoveltyHigh,
  riskNoveltyLow,
  riskNoveltyMedium,
  riskSensitivity,
  riskSensitivityHigh,
  riskSensitivityLow,
  riskSensitivityMedium,
  riskUndo,
  riskUndoHigh,
  riskUndoLow,
  riskUndoMedium,
} from '../i18n/messages.ts';

export const RISK_LEVELS = ['low', 'medium', 'high'] as const;
export type RiskLevel = (typeof RISK_LEVELS)[number];

/** What a change's risk is judged by. */
export const RISK_DIMENSIONS = [
  'blast',
  'behavior',
  'undo',
  'evidence',
  'sensitivity',
  'novelty',
  'deps',
] as const;
export type RiskDimension = (typeof RISK_DIMENSIONS)[number];

/** The most characters of the reason that goes with a level. */
export const RISK_WHY_MAX = 200;

type Words = () => string;

/** The word of each level. */
// Waits for the chart of a change's risk.
export const RISK_WORDS = {
  low: riskLevelLow,
  medium: riskLevelMedium,
  high: riskLevelHigh,
} as const satisfies Readonly<Record<RiskLevel, Words>>;

/** Each dimension's name, and what each level of it means. */
// Waits for the chart of a change's risk.
export const RISK_FACTORS = {
  blast: { name: riskBlast, low: riskBlastLow, medium: riskBlastMedium, high: riskBlastHigh },
  behavior: {
    name: riskBehavior,
    low: riskBehaviorLow,
    medium: riskBehaviorMedium,
    high: riskBehaviorHigh,
  },
  undo: { name: riskUndo, low: riskUndoLow, medium: riskUndoMedium, high: riskUndoHigh },
  evidence: {
    name: riskEvidence,
    low: riskEvidenceLow,
    medium: riskEvidenceMedium,
    high: riskEvidenceHigh,
  },
  sensitivity: {
    name: riskSensitivity,
    low: riskSensitivityLow,
    medium: riskSensitivityMedium,
    high: riskSensitivityHigh,
  },
  novelty: { name: riskNovelty, low: riskNoveltyLow, medium: riskNoveltyMedium, high: riskNoveltyHigh },
  deps: { name: riskDeps, low: riskDepsLow, medium: riskDepsMedium, high: riskDepsHigh },
} as const satisfies Readonly<Record<RiskDimension, Readonly<Record<RiskLevel | 'name', Words>>>>;

const TONES = { low: 'ok', medium: 'warn', high: 'danger' } as const;

/** A level's place on the scale, 1 to 3: how far out its dot sits on the risk chart. */
// Waits for the chart of a change's risk.
export function riskStep(level: RiskLevel): number {
  return RISK_LEVELS.indexOf(level) + 1;
}

// Waits for the chart of a change's risk.
export function riskTone(level: RiskLevel): 'ok' | 'warn' | 'danger' {
  return TONES[level];
}
