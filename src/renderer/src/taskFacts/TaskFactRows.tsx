/*
 * Lays out a task's facts as full-width rows for the latest event, the plan and the browser, then
 * the caller's own rows, then a strip of small cells. Nothing is fetched or kept here: the facts
 * and the clock come in as props and go down to the components that word ages and checks. The
 * `plan` prop sets more than how the steps are drawn, because the list view also makes the resting
 * words reachable by keyboard. A fact that is absent leaves out its row or cell, and the strip
 * goes when it would have nothing to hold.
 */
import type { ReactNode } from 'react';
import {
  factBrowser,
  factBrowserOpen,
  factChecks,
  factModel,
  factNow,
  factProgress,
  factProject,
  factReview,
} from '../../../shared/i18n/messages.ts';
import type { TaskFacts } from '../../../shared/taskWords/taskFacts.ts';
import { Label } from '../design/index.ts';
import { Age } from './Age.tsx';
import { Cell } from './Cell.tsx';
import { ChecksWords } from './ChecksWords.tsx';
import { FactDot } from './FactDot.tsx';
import { NowWords, type NowWordsProps } from './NowWords.tsx';
import { PlanCount, PlanDots, PlanList } from './Plan.tsx';
import './taskFacts.css';

export interface TaskFactRowsProps extends Pick<NowWordsProps, 'words' | 'onOpen'> {
  readonly facts: TaskFacts;
  /**
   * The clock for every age below, not to be confused with `facts.now`, the latest event. No timer
   * runs here, so ages move on only when the caller renders again with a later value.
   */
  readonly now: number;
  /** A summary shows the plan as dots, the record whole. */
  readonly plan: 'dots' | 'list';
  readonly project?: string | undefined;
  /** Why the task runs on its model. */
  readonly modelNote?: string | undefined;
  /** Shows the task's browser; without it, its line leads nowhere. */
  readonly onBrowser?: () => void;
  /** More rows over the strip. */
  readonly rows?: ReactNode;
  /** More cells at the strip's end. */
  readonly cells?: ReactNode;
}

/** What is known of a task, drawn alike wherever it is shown: rows, and under them a strip of small facts. */
export function TaskFactRows({
  facts,
  now,
  plan,
  project,
  modelNote,
  rows,
  cells,
  words,
  onOpen,
  onBrowser,
}: TaskFactRowsProps) {
  const { change, checks, review, model, browser } = facts;
  // In the list view the ages and the checks' words take a tab stop. The current step is not
  // repeated beside the count there, as `PlanList` never folds it away; the dots may carry only
  // its short label, so that view spells it out.
  const isRecord = plan === 'list';
  // Looks for the exact state `current`, and a plan without such a step adds no label after its
  // count. `PlanList` folds by another rule, the first step neither done nor skipped.
  const current = facts.plan?.items.find(({ state }) => state === 'current');
  // A change with a url borrows `NowWords` for its link, with a range over the whole label: "#12
  // Fix" gives 0 to 7, so nothing is left before or after the link. `NowWords` never reads `at`,
  // which is why 0 will do. Without a url or `onOpen` the label stays plain text.
  return (
    <div className="task-facts" data-plan-view={plan}>
      {facts.now && (
        <FactRow label={factNow()} fact="now" age={<Age at={facts.now.at} now={now} focusable={isRecord} />}>
          <span className="fact-now" dir="auto">
            <NowWords now={facts.now} {...(words && { words })} {...(onOpen && { onOpen })} />
          </span>
        </FactRow>
      )}
      {facts.plan && facts.plan.items.length > 0 && (
        <FactRow
          label={factProgress()}
          fact="progress"
          age={<Age at={facts.plan.at} now={now} focusable={isRecord} />}
        >
          <span className="fact-progress">
            <PlanCount plan={facts.plan} />
            {!isRecord && current && (
              <span className="fact-current" dir="auto">
                {' · '}
                {current.label}
              </span>
            )}
          </span>
          {isRecord ? <PlanList plan={facts.plan} /> : <PlanDots plan={facts.plan} />}
        </FactRow>
      )}
      {browser && (
        <FactRow label={factBrowser()} fact="browser">
          <span dir="auto" data-browser-driver={browser.driver}>
            <span className="fact-site">{browser.site}</span> · {browser.words}
            {onBrowser && (
              <>
                {' · '}
                <button type="button" className="fact-link" onClick={onBrowser}>
                  {factBrowserOpen()}
                </button>
              </>
            )}
          </span>
        </FactRow>
      )}
      {rows}
      {(change || checks || review || model || project || cells) && (
        <div className="fact-strip">
          {change && (
            <Cell label={change.noun} fact="change" title={change.label}>
              {change.url !== undefined && onOpen ? (
                <NowWords
                  now={{
                    text: change.label,
                    at: 0,
                    change: { url: change.url, from: 0, to: change.label.length },
                  }}
                  onOpen={onOpen}
                />
              ) : (
                change.label
              )}
            </Cell>
          )}
          {checks && (
            <Cell label={factChecks()} fact="checks">
              <FactDot state={checks.dot} />
              <span className="fact-checks" data-check-read-problem={checks.dot === 'warn' || undefined}>
                <ChecksWords checks={checks} now={now} focusable={isRecord} />
              </span>
              {checks.span?.end !== undefined && (
                <>
                  {' · '}
                  <Age at={checks.span.end} now={now} ago focusable={isRecord} />
                </>
              )}
            </Cell>
          )}
          {review && (
            <Cell label={factReview()} fact="review">
              <FactDot state={review.dot} />
              <span>{review.words}</span>
            </Cell>
          )}
          {project !== undefined && (
            <Cell label={factProject()} fact="project" title={project}>
              {project}
            </Cell>
          )}
          {model !== undefined && (
            <Cell label={factModel()} fact="model" title={model}>
              {model}
              {modelNote !== undefined && <span className="fact-note">{modelNote}</span>}
            </Cell>
          )}
          {cells}
        </div>
      )}
    </div>
  );
}

interface FactRowProps {
  readonly label: string;
  /**
   * Ends up in `data-task-fact`, the same attribute that `Cell` sets, so rows and cells are looked
   * up in one way.
   */
  readonly fact: string;
  /**
   * Left out for facts without a time, such as the browser's row.
   */
  readonly age?: ReactNode;
  readonly children: ReactNode;
}

/** One fact on a line of its own: its label, its value and how old it is. */
export function FactRow({ label, fact, age, children }: FactRowProps) {
  return (
    <div className="fact-row" data-task-fact={fact}>
      <Label>{label}</Label>
      <div className="fact-row-value">{children}</div>
      {age}
    </div>
  );
}
