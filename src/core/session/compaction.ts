import type { CompactionRule, SessionSpec } from './contract.ts';

/** The automatic rule: long conversations are shortened at this point, or earlier where input gets dearer. */
export const SESSION_COMPACTION: CompactionRule = { maxContextTokens: 300_000, belowPriceStep: true };

/** The rule as the spec's owner has it at this moment. */
export function compactionNow(spec: Pick<SessionSpec, 'compaction'>): CompactionRule {
  return spec.compaction?.() ?? {};
}
