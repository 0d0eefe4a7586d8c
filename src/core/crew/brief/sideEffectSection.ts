import type { Delivery, WorkShape } from '../../../shared/records/workShape.ts';
import { RESULT_WORDS } from '../../wakes/reports.ts';

/** A task that work with an effect outside the code waits for. */
export interface SideEffectWait {
  readonly key: string;
  readonly title: string;
  readonly isClosed: boolean;
  readonly closedReason?: string | null | undefined;
  readonly delivery: Delivery;
  readonly outcome?: string | null | undefined;
  readonly outcomeSummary?: string | null | undefined;
  readonly shape?: WorkShape | null | undefined;
  readonly result?: unknown;
}

/** What became of each task that the work waited for: it may tell people of nothing else. */
export function renderSideEffectSection(waits: readonly SideEffectWait[]): string {
  return [
    "This task's effect lies outside the code. It rests on what these tasks came to; tell of nothing that did not ship:",
    ...waits.map((wait) => `- ${wait.key} "${wait.title}": ${stateOf(wait)}`),
  ].join('\n');
}

function stateOf(wait: SideEffectWait): string {
  const { isClosed, closedReason, delivery, outcome, outcomeSummary, shape, result } = wait;
  if (!isClosed) return 'still open';
  const shipped = shape?.deliverable === 'answer' ? 'an answer, which ships nothing' : delivery;
  // The summary of what strangers could have worded is for the captain alone.
  const report = shape?.unsafe_data_reader ? outcome : (outcomeSummary ?? outcome);
  return [
    `${closedReason ?? 'closed'} (${shipped})`,
    report && `. Its report: ${report}`,
    result !== undefined && `. ${RESULT_WORDS} ${JSON.stringify(result)}`,
  ]
    .filter(Boolean)
    .join('');
}
