import type { SummaryPoint } from '../../shared/records/summaryPoint.ts';
import type { CompactionRule, SessionSpec } from './contract.ts';

/** The automatic rule: long conversations are shortened at this point, or earlier where input gets dearer. */
export const SESSION_COMPACTION: CompactionRule = { maxContextTokens: 300_000, belowPriceStep: true };

/** The rule that the captain's choice stands for. */
export function compactionRule(point: SummaryPoint): CompactionRule {
  if (point === 'automatic') return SESSION_COMPACTION;
  return point === 'model' ? {} : { maxContextTokens: point };
}

/** The shortening of a conversation, told as a call so that its time and spend show. */
export function compactionCall(taskId: string) {
  return { taskId, callId: `${taskId}:compaction`, toolName: 'compact_context' };
}

/** The rule as the spec's owner has it at this moment. */
export function compactionNow(spec: Pick<SessionSpec, 'compaction'>): CompactionRule {
  return spec.compaction?.() ?? {};
}
