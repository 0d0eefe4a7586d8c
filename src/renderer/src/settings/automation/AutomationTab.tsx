/*
 * Shows the list of automation rules or, in its place, the page of a single rule, with the jobs
 * that were kept running below the list. The rules come from `useAutomations`, and the page looks
 * its rule up in the current list at each drawing instead of holding a copy. The rest of the app
 * can ask for a rule or a kept job by putting an id into `pendingAutomation`, which an effect here
 * takes up as soon as the list is there.
 */
import { useEffect, useState } from 'react';
import {
  settingsAutomation,
  settingsAutomationDetails,
  settingsAutomationEmpty,
  settingsAutomationEmptyLine,
  settingsAutomationNew,
  settingsAutomationNoMatch,
  settingsAutomationPauseAll,
  settingsAutomationSearch,
} from '../../../../shared/i18n/messages.ts';
import type { AutomationEvent, AutomationRule } from '../../../../shared/records/automation.ts';
import { automationSummary, automationTitle } from '../../../../shared/words/automations.ts';
import { foldForSearch } from '../../../../shared/words/searchText.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button, ChevronGlyph, PlusGlyph } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SettingSearch } from '../../settingRows/SettingSearch.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { KeptRunning } from './KeptRunning.tsx';
import { RulePage } from './RulePage.tsx';
import { RuleMarks, ruleLine } from './ruleFacts.tsx';
import { useAutomations } from './useAutomations.ts';
import { useRuleAction } from './useRuleAction.tsx';
import './automation.css';

/** From here on a list is searched, not read. */
const SEARCHED_FROM = 8;
/** Before the id of a kept job, where that is asked for in place of a rule. */
const KEPT_JOB = 'kept:';

/** What wakes the steerwright by time, or when something happens outside. */
export function AutomationTab() {
  const { list, error, refresh } = useAutomations();
  // While the projects are missing, a rule's page gets an empty list and does not wait for them.
  const projects = useSettingSave(() => ambrovex.projects.list()).value ?? [];
  // Null shows the list, an object without `ruleId` the page for a new rule, and one with it the
  // page of that rule.
  const [page, setPage] = useState<{ readonly ruleId?: string } | null>(null);
  /** The rule whose page was left last: its row has the focus again. */
  const [left, setLeft] = useState<string | null>(null);
  // Held here and not in the list's markup, so a search is still in place after a visit to a
  // rule's page.
  const [query, setQuery] = useState('');
  const [problem, setProblem] = useState<string | null>(null);
  const [keptJob, setKeptJob] = useState<string>();
  const asked = useShellStore(({ pendingAutomation }) => pendingAutomation);
  useEffect(() => {
    // Until the list is loaded the request stays in the store; the effect runs again when `list`
    // arrives.
    if (list === null || asked === null) return;
    // Cleared before it is acted on, so it counts once. Otherwise the next refreshed list would
    // open the same page again over whatever the person had gone on to.
    shellStore.setState({ pendingAutomation: null });
    // "kept:42" hands the job "42" to `KeptRunning`; anything without the prefix is taken as the
    // id of a rule.
    if (asked.startsWith(KEPT_JOB)) setKeptJob(asked.slice(KEPT_JOB.length));
    else setPage({ ruleId: asked });
  }, [asked, list]);
  // This return must stay below the hooks, which React needs in the same order at each drawing.
  if (list === null) return <SettingError error={error} surface="automations" />;
  const { rules } = list;
  const shown = rules.find(({ id }) => id === page?.ruleId);
  // A rule that has vanished from the list leaves `shown` undefined while `ruleId` is set, and
  // then the list is drawn. Only a page without an id may open without a rule.
  if (page && (shown || page.ruleId === undefined)) {
    // The key gives each rule a fresh page, so nothing typed for one is carried into another.
    // Saving a new rule moves the key from "new" to its id. The refresh has to finish before the
    // page is set, or the id would not be found and the list would show instead.
    return (
      <RulePage
        key={page.ruleId ?? 'new'}
        rule={shown}
        events={list.events}
        projects={projects.filter(({ archived }) => !archived)}
        // It is in the list by then.
        onSaved={({ id }) => void refresh().then(() => setPage({ ruleId: id }))}
        onBack={() => {
          // A new rule has no row to return to, so "new" sends the focus to the button that opens
          // its page.
          setLeft(page.ruleId ?? 'new');
          setPage(null);
        }}
      />
    );
  }
  // The query and the rules go through the same folding, so both sides are compared in the same
  // form.
  const wanted = foldForSearch(query.trim());
  // Title and prompt are searched as one text, so words from the prompt find a rule whose title
  // lacks them.
  const found = rules.filter((rule) =>
    foldForSearch(`${automationTitle(rule)} ${rule.prompt}`).includes(wanted),
  );
  // An earlier problem is wiped before the new try. A failure ends here as words, and is shown
  // ahead of the list's own reason.
  const pauseAll = async () => {
    setProblem(null);
    try {
      await ambrovex.automation.pauseAll();
    } catch (failure) {
      setProblem(failureWords(failure));
    }
  };
  // The button for pausing appears only if some rule is enabled and not held; rules that are
  // enabled but held do not bring it up. The search field depends on the number of all rules and
  // not of those found, so with 8 rules it stays while typing narrows them down to one.
  return (
    <>
      <SettingGroup
        title={settingsAutomation()}
        line={rules.length > 0 && automationSummary(rules, list.state === 'unavailable')}
        aside={
          <div className="automation-buttons">
            {rules.some(({ state, holds }) => state === 'enabled' && holds === undefined) && (
              <Button size="sm" variant="ghost" onClick={() => void pauseAll()}>
                {settingsAutomationPauseAll()}
              </Button>
            )}
            <Button size="sm" autoFocus={left === 'new'} onClick={() => setPage({})}>
              <PlusGlyph size={12} />
              {settingsAutomationNew()}
            </Button>
          </div>
        }
      >
        {(problem ?? list.reason) && (
          <div className="automation-problem">
            <SettingError error={problem ?? list.reason} surface="automations" />
          </div>
        )}
        {rules.length === 0 && (
          <SettingRow
            name="no-automations"
            title={settingsAutomationEmpty()}
            line={settingsAutomationEmptyLine()}
          />
        )}
        {rules.length >= SEARCHED_FROM && (
          <SettingSearch label={settingsAutomationSearch()} value={query} onChange={setQuery} />
        )}
        {rules.length > 0 && found.length === 0 && (
          <SettingRow name="no-match" title={settingsAutomationNoMatch()} />
        )}
        {found.map((rule) => (
          <RuleRow
            key={rule.id}
            rule={rule}
            events={list.events}
            autoFocus={rule.id === left}
            onOpen={() => setPage({ ruleId: rule.id })}
          />
        ))}
      </SettingGroup>
      <KeptRunning asked={keptJob} />
    </>
  );
}

interface RuleRowProps {
  readonly rule: AutomationRule;
  readonly events: readonly AutomationEvent[];
  readonly autoFocus: boolean;
  readonly onOpen: () => void;
}

function RuleRow({ rule, events, autoFocus, onOpen }: RuleRowProps) {
  // The hook brings the action's button, its review and its error ready made; this row only gives
  // them their places.
  const { button, review, error } = useRuleAction(rule, events);
  // Used for the row and again in the label of the details button, which would otherwise sound the
  // same in each row.
  const title = automationTitle(rule);
  return (
    <SettingRow
      name={`automation-${rule.id}`}
      title={
        <>
          {title} <RuleMarks rule={rule} />
        </>
      }
      line={ruleLine(rule)}
      error={error}
    >
      {button}
      {review}
      <Button
        size="sm"
        variant="ghost"
        autoFocus={autoFocus}
        aria-label={`${settingsAutomationDetails()}: ${title}`}
        onClick={onOpen}
      >
        {settingsAutomationDetails()}
        <ChevronGlyph size={12} />
      </Button>
    </SettingRow>
  );
}
