/*
 * Lists the automation rules and the kept jobs above a button that opens the automation settings.
 * Two reads feed it: nothing is listed before the rules are there, while kept jobs join whenever
 * their own read has a value. A rule's row words its standing with `standingOf` and takes its
 * button, if it has one, from `ruleAction`. Pressing that button either opens the settings or asks
 * for a new state; the row keeps no copy of that state, just the text of a refusal.
 */
import {
  automationDateWords,
  automationPanelBrought,
  automationPanelDraft,
  automationPanelFailing,
  automationPanelKept,
  automationPanelNext,
  automationPanelOpen,
  automationPanelPaused,
  automationPanelUnread,
  automationTitle,
  automationWhenWords,
  type PanelProps,
  type ReadResult,
  ruleAction,
  useRead,
} from '@ambrovex/contracts';
import { Button, Empty } from '@ambrovex/ui';
import { useState } from 'react';
import './panel.css';

type Rule = ReadResult<'automation.rules'>['rules'][number];

/** What wakes the steerwright by itself, and when that is next. */
export default function Automation({ reads, settings }: PanelProps) {
  const { value: list, error } = useRead(reads, 'automation.rules', {});
  const { value: kept } = useRead(reads, 'automation.kept', {});
  // With neither a list nor an error nothing is drawn. Once there is a list it is shown, even if
  // the read also carries an error.
  if (!list) return error && <Empty>{automationPanelUnread()}</Empty>;
  return (
    <>
      {list.state === 'unavailable' && <Empty>{automationPanelUnread()}</Empty>}
      <ul data-automations="">
        {list.rules.map((rule) => (
          <Row key={rule.id} rule={rule} settings={settings} />
        ))}
        {kept?.jobs.map(({ id, label, computerName }) => (
          <li key={id} data-kept-job={id}>
            <button type="button" onClick={() => void settings.open('automation', `kept:${id}`)}>
              <strong title={label}>{label}</strong>
              <span>{automationPanelKept({ computer: computerName })}</span>
            </button>
          </li>
        ))}
      </ul>
      <Button size="sm" variant="ghost" onClick={() => void settings.open('automation')}>
        {automationPanelOpen()}
      </Button>
    </>
  );
}

function Row({ rule, settings }: { readonly rule: Rule; readonly settings: PanelProps['settings'] }) {
  // The text of the last refused change. It takes the place of the standing and marks the row as
  // failing until a later change goes through.
  const [problem, setProblem] = useState<string>();
  const title = automationTitle(rule);
  const action = ruleAction(rule);
  const press = async () => {
    if (action?.id === 'review') {
      await settings.open('automation');
      return;
    }
    // Pause asks for 'paused', and any action other than pause or review asks for 'enabled'.
    // Pausing the rule `tides` thus sends { id: 'tides', state: 'paused' }.
    const state = action?.id === 'pause' ? 'paused' : 'enabled';
    const { ok, text } = await settings.change('automation-state', { id: rule.id, state });
    setProblem(ok ? undefined : text);
  };
  // The closing `|| undefined` removes data-failing from a healthy row. React would write `false`
  // out as text, and a `[data-failing]` selector would then match every row.
  return (
    <li
      data-automation={rule.id}
      data-failing={rule.failing !== undefined || problem !== undefined || undefined}
    >
      <div>
        <strong title={title}>{title}</strong>
        <span>{problem ?? standingOf(rule)}</span>
      </div>
      {action && (
        <Button size="sm" aria-label={`${action.label}: ${title}`} onClick={() => void press()}>
          {action.label}
        </Button>
      )}
    </li>
  );
}

/** What stands in the way of its next run, else when that is. */
function standingOf({ state, spec, when, nextFire, failing, brought }: Rule): string {
  // The first match wins, so the order ranks the causes: a paused rule that also has `failing` is
  // worded as failing, and a brought rule gets its own words even when it has a `nextFire`.
  if (failing) return automationPanelFailing({ reason: failing.reason });
  if (state === 'draft') return automationPanelDraft();
  if (state === 'paused') return automationPanelPaused();
  if (brought) return automationPanelBrought();
  // Compared with undefined rather than tested for truth, so a time of 0 would still be worded as
  // a date.
  return nextFire === undefined
    ? automationWhenWords(spec, when)
    : automationPanelNext({ date: automationDateWords(nextFire) });
}
