import { useState } from 'react';
import { formatNumber } from '../../../shared/i18n/language.ts';
import { factEarlier, factPlanDone, factPlanSkipped } from '../../../shared/i18n/messages.ts';
import type { TaskPlan } from '../../../shared/records/task.ts';

type PlanItem = TaskPlan['items'][number];

/** More labels than this crowd under their dots, and stand above and below in turn. */
const LABELS_IN_A_ROW = 5;

export function PlanCount({ plan: { items } }: { readonly plan: TaskPlan }) {
  const count = (state: string) => items.filter((item) => item.state === state).length;
  const skipped = count('skipped');
  return (
    <span className="fact-plan-count">
      {factPlanDone({ done: formatNumber(count('done')), total: formatNumber(items.length) })}
      {skipped > 0 && ` · ${factPlanSkipped({ count: skipped })}`}
    </span>
  );
}

/** The plan as one dot for each of its steps. */
export function PlanDots({ plan: { items } }: { readonly plan: TaskPlan }) {
  return (
    <ol className="fact-plan-dots" data-stagger={items.length > LABELS_IN_A_ROW || undefined}>
      {items.map((item, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a plan's steps are known by their places.
        <li key={place} data-plan-item={item.state}>
          <PlanMark item={item} />
          <span dir="auto">{item.short ?? item.label}</span>
        </li>
      ))}
    </ol>
  );
}

/** The whole plan. What was done before the last finished step is folded. */
export function PlanList({ plan: { items } }: { readonly plan: TaskPlan }) {
  const [isWhole, setWhole] = useState(false);
  const current = items.findIndex(({ state }) => state !== 'done' && state !== 'skipped');
  const earlier = isWhole ? 0 : Math.max(0, (current < 0 ? items.length : current) - 1);
  return (
    <>
      {earlier > 0 && (
        <button type="button" className="fact-link" onClick={() => setWhole(true)}>
          {factEarlier({ count: formatNumber(earlier) })}
        </button>
      )}
      <ol className="fact-plan-list">
        {items.slice(earlier).map((item, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a plan's steps are known by their places.
          <li key={place + earlier} data-plan-item={item.state}>
            <PlanMark item={item} />
            <span dir="auto">{item.label}</span>
          </li>
        ))}
      </ol>
    </>
  );
}

function PlanMark({ item: { state } }: { readonly item: PlanItem }) {
  return (
    <svg className="fact-plan-mark" width="12" height="12" viewBox="0 0 12 12" aria-hidden="true">
      <circle cx="6" cy="6" r="4.75" />
      {state === 'done' && <path d="M3.9 6.2 5.4 7.6 8.2 4.6" />}
      {state === 'current' && <circle cx="6" cy="6" r="2" />}
      {state === 'skipped' && <path d="M4 6h4" />}
    </svg>
  );
}
