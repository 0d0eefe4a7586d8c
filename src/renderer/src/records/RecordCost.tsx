/*
 * Draws a task's spend as one cell: the dollars stand as the cell's words, while the limit and the
 * count of unpriced work go into the text shown on rest.
 */
import { formatDollars } from '../../../shared/i18n/language.ts';
import {
  recordSpend,
  recordSpendLimitApp,
  recordSpendLimitProject,
  recordSpendLimitTask,
  recordSpendNoLimit,
  recordSpendUnpriced,
} from '../../../shared/i18n/messages.ts';
import type { TaskCost } from '../../../shared/records/costLimit.ts';
import { Cell } from '../taskFacts/Cell.tsx';
import { RestingWords } from '../taskFacts/RestingWords.tsx';

const LIMITS = {
  task: recordSpendLimitTask,
  project: recordSpendLimitProject,
  app: recordSpendLimitApp,
} as const satisfies Record<TaskCost['source'], unknown>;

/** What the task has cost; its limit and what isn't counted show on rest. */
export function RecordCost({ cost }: { readonly cost: TaskCost }) {
  return (
    <Cell label={recordSpend()} fact="cost">
      <RestingWords words={formatDollars(cost.usd)} rest={costDetail(cost)} focusable />
    </Cell>
  );
}

function costDetail({ limit, source, unpriced }: TaskCost): string {
  // A limit without a `usd` field gives the no-limit words, and `source` then plays no part;
  // otherwise `source` picks which limit message is filled in.
  const words = [
    'usd' in limit ? LIMITS[source]({ limit: formatDollars(limit.usd, 'short') }) : recordSpendNoLimit(),
  ];
  // With 0 unpriced the limit phrase stands alone; with 2 a second phrase follows it after ' · '.
  if (unpriced > 0) words.push(recordSpendUnpriced({ count: unpriced }));
  return words.join(' · ');
}
