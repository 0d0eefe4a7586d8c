import { excerpt } from '../../shared/common/cutText.ts';
import type { TaskEvent } from '../../shared/records/taskEvent.ts';
import { type RecoveryWay, type ReportFacts, reportFactsSchema } from '../../shared/records/taskReport.ts';

/** Keeps a long text in a file of its own and answers the words that point to it. */
export type KeepWhole = (text: string, kind: string) => string;

/** The most characters of one declared fact, and the most ways on, that a report's line holds. */
const FACT_LIMIT = 600;
const WAYS_LIMIT = 5;

/**
 * What the line of a report keeps of its declared facts. Where they run too long, the line has their beginnings and
 * points to the whole; where nobody keeps long texts, it has all of them.
 */
export function keptFacts(facts: ReportFacts, keepWhole: KeepWhole | undefined): ReportFacts {
  const { workWait, checkBack, recoveryWays, ...others } = facts;
  const declared = {
    ...(workWait && { workWait }),
    ...(checkBack && { checkBack }),
    ...(recoveryWays?.length && { recoveryWays }),
  };
  if (keepWhole === undefined) return { ...others, ...declared };
  const bounded = {
    ...(workWait && { workWait: cut(workWait) }),
    ...(checkBack && { checkBack: { ...checkBack, waitingFor: excerpt(checkBack.waitingFor, FACT_LIMIT) } }),
    ...(recoveryWays?.length && { recoveryWays: recoveryWays.slice(0, WAYS_LIMIT).map(cut<RecoveryWay>) }),
  };
  if (JSON.stringify(bounded) === JSON.stringify(declared)) return { ...others, ...declared };
  const whole = JSON.stringify(declared);
  return { ...others, ...bounded, overflow: keepWhole(whole, 'report-recovery') };
}

/** What the line of a report declares; nothing of it where the line can't be read. */
export function declaredIn({ data }: TaskEvent): ReportFacts {
  return reportFactsSchema.safeParse(data).data ?? {};
}

function cut<Facts extends object>(facts: Facts): Facts {
  const texts = Object.entries(facts).map(([field, value]) => [
    field,
    typeof value === 'string' ? excerpt(value, FACT_LIMIT) : value,
  ]);
  return Object.assign({}, facts, Object.fromEntries(texts));
}
